#pragma once
// HTTP/1.1 and HTTP/2 on TCP: the one client of the engine, the web filter and the REST API.

#include "platform/http/ClientIdentity.h"
#include "platform/http/Request.h"

#include <functional>
#include <memory>
#include <optional>

namespace platform::http {

/// Sees each new socket before it connects or binds: network ("tcp4", "udp4"), address with port, descriptor.
/// An error ends the dial. Called on the thread that sends the request.
using SocketControl = std::function<Result<>(const std::string& network, const std::string& address, int descriptor)>;

struct TransportOptions {
    TlsSettings tls;
    SocketControl control;
    /// Has the last word on the server, after the handshake and before a request is written. An error ends the request.
    std::function<Result<>(const TlsState&)> acceptServer;
    /// A local stream socket through which every connection goes, in place of TCP; "" for none.
    std::string forwardSocket;
    std::size_t maxConnections = 100; // further requests wait for one to end
    std::size_t maxIdleConnections = 100;
    std::optional<ClientIdentity> identity = {}; // for servers that ask for one
};

/// Keeps connections for reuse. Ignores proxy settings of the environment; follows no redirect.
class Transport final : public RoundTripper {
public:
    explicit Transport(TransportOptions options);
    ~Transport() override;

    Result<Response> roundTrip(const Request& request) override;
    void closeIdleConnections() override;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform::http
