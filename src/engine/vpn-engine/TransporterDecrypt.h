#pragma once

#include "engine/vpn-engine/ConnClient.h"
#include "engine/vpn-engine/OrderedWorkers.h"
#include "engine/vpn-engine/Tunnel.h"
#include "engine/vpn-engine/crypto/Receive.h"
#include "platform/packets/Datagrams.h"

#include <poll.h>

namespace engine::vpn_engine {

/// The way in: from the server to the tunnel interface. Works as TransporterEncrypt does.
class TransporterDecrypt {
public:
    using Connections = std::vector<std::unique_ptr<ConnClient>>;

    /// The references outlive it.
    TransporterDecrypt(const Tunnel&, const Connections&, const platform::Published<crypto::Receive>&);

    void start(int workers) {
        workers_.start("tunnel in", workers, [this] { work(); });
    }
    /// Returns when all workers have ended.
    void stop() { workers_.stop(); }
    /// To be called after a connection got another socket.
    void connectionsChanged();

private:
    void work();
    bool read(platform::DatagramReceiver&);
    void watchSockets();

    const Tunnel& tunnel_;
    const Connections& connections_;
    const platform::Published<crypto::Receive>& encryption_;
    std::atomic<bool> isChanged_ = true; // the sockets are others than those that are watched
    platform::Descriptor wakeUp_;        // readable after a change

    // Guarded by `workers_.reading`:
    std::vector<std::shared_ptr<const platform::Descriptor>> sockets_;
    std::vector<pollfd> watched_; // the sockets, then the wake-up and the end
    std::size_t next_ = 0;        // the socket whose turn it is
    int failures_ = 0;            // one after the other
    std::chrono::steady_clock::time_point lastArrival_;

    OrderedWorkers workers_; // last, as they use the others
};

} // namespace engine::vpn_engine
