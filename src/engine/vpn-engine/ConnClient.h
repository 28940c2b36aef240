#pragma once

#include "platform/Descriptor.h"
#include "platform/Error.h"
#include "platform/Published.h"

#include <functional>
#include <optional>
#include <string>

namespace engine::vpn_engine {

/// The host's chance to keep a server socket out of the tunnel; false when that failed.
using SocketCallback = std::function<bool(int)>;

/// One UDP port of the server, and the socket that is connected to it. The socket may be replaced while others
/// use it: whoever loaded it keeps it open for as long as that takes.
class ConnClient {
public:
    /// "invalid port", "dial: %w"
    static platform::Result<std::unique_ptr<ConnClient>> dial(const std::string& address, std::uint32_t port,
                                                              SocketCallback callback);

    std::shared_ptr<const platform::Descriptor> socket() const { return socket_.load(); }

    /// A new socket, connected to `peer` or, without one, to the same port again. It is not in use yet.
    struct Redialled {
        std::string peer;
        std::shared_ptr<const platform::Descriptor> socket;
    };
    platform::Result<Redialled> redial(const std::optional<std::string>& peer) const;
    void use(Redialled);

private:
    ConnClient(std::string peer, SocketCallback callback)
        : peerAddr_(std::move(peer)), callback_(std::move(callback)) {}

    std::string peerAddr_; // "address:port"
    const SocketCallback callback_;
    platform::Published<const platform::Descriptor> socket_;
};

/// "address:port", as `redial` takes it; fails with "invalid port".
platform::Result<std::string> peerText(const std::string& address, std::uint32_t port);

} // namespace engine::vpn_engine
