#pragma once
// Opens the connections of a transport that was given no dialler: all of them over one UDP socket, for IPv4 and IPv6.
// Safe from any thread.

#include "engine/quic/http3/Message.h"
#include "engine/quic/net/Transport.h"

namespace engine::http3 {

class SharedSocketDialer {
public:
    static Result<std::unique_ptr<SharedSocketDialer>> create();
    ~SharedSocketDialer() { transport_->Close(); }

    Result<std::shared_ptr<quic::SharedConnection>> Dial(const platform::Context& context, const std::string& authority,
                                                         const platform::http::TlsSettings& tls,
                                                         const quic::Config& config, const ClientTrace& trace) const;

private:
    explicit SharedSocketDialer(std::shared_ptr<quic::Transport> transport) : transport_(std::move(transport)) {}
    const std::shared_ptr<quic::Transport> transport_;
};

/// The address for "host:port", where the port may be a service's name. Of a host with several, an IPv4 address counts
/// unless `address` has brackets.
Result<platform::SocketAddress> resolveUDPAddr(const platform::Context& context, const std::string& address);

} // namespace engine::http3
