#pragma once

#include "engine/http-client/HTTPClient.h"

namespace engine::selfhealing {

using platform::Context;
using platform::Result;
/// The host's hook: keeps a socket out of the tunnel.
using SocketHook = std::function<bool(int descriptor)>;

/// Asks the self-healing service where a server can be reached now. Every call blocks.
class Client {
public:
    static Result<std::unique_ptr<Client>> NewClient(const std::string& serviceHostname,
                                                     const std::string& serviceAddress, int port, int timeoutSeconds,
                                                     SocketHook hook);

    /// An address of the host `target`. The service does not ask who wants to know.
    Result<std::string> RequestNewTarget(const std::string& target, const Context& context) const;

private:
    Client() = default;
    http_client::HTTPClient client_;
    http_client::Options opts_;
};

} // namespace engine::selfhealing
