#pragma once
// The server's end of the tunnel, as small as it can be: what a client sends comes back to it.

#include "engine/vpn-engine/crypto/Receive.h"
#include "engine/vpn-engine/crypto/Send.h"
#include "peer/Sessions.h"
#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <list>

namespace peer {

/// One socket for each port; all share one counter and one replay window per key, as the client does.
class DataPlane {
public:
    /// Takes `count` free ports of the address.
    static platform::Result<std::unique_ptr<DataPlane>> start(const std::string& address, unsigned count);

    const std::vector<std::uint32_t>& ports() const { return ports_; }
    /// For Sessions. The old key of a rekeyed session stays good until the next change of that session.
    void sessionChanged(const Session&, SessionChange);

private:
    struct Keys {
        std::string client; // its address inside the tunnel
        std::shared_ptr<engine::crypto::Send> send;
        std::shared_ptr<engine::crypto::Receive> receive;
    };
    void serve(const platform::Context&);
    void answer(int socket);

    std::vector<platform::Descriptor> sockets_;
    std::vector<std::uint32_t> ports_;
    std::mutex mutex_;
    std::list<Keys> keys_; // newest first
    platform::Task<> serving_;
};

} // namespace peer
