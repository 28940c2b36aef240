#pragma once

#include "engine/vpn-engine/ConnClient.h"
#include "engine/vpn-engine/DNSPacketHandler.h"
#include "engine/vpn-engine/OrderedWorkers.h"
#include "engine/vpn-engine/TunQueue.h"
#include "engine/vpn-engine/Tunnel.h"
#include "engine/vpn-engine/crypto/Send.h"

namespace engine::vpn_engine {

/// Which of `connections` ports a packet takes: one and the same for all packets of a flow, both ways.
std::size_t connectionOf(platform::ByteView packet, std::size_t connections);

/// The way out: from the tunnel interface to the server. Each worker takes packets all the way, from reading to
/// sending. Packets keep their order, also with several workers.
class TransporterEncrypt {
public:
    using Connections = std::vector<std::unique_ptr<ConnClient>>;

    /// The references outlive it.
    TransporterEncrypt(const Tunnel&, const Connections&, const platform::Published<crypto::Send>&,
                       const platform::Published<DNSPacketHandler>&);

    void start(int workers) {
        workers_.start("tunnel out", workers, [this] { work(); });
    }
    /// Returns when all workers have ended.
    void stop() { workers_.stop(); }

    /// Sends one packet, from any thread; waits for room, as the workers do.
    void send(platform::ByteView packet) const;
    /// Sends one packet over every connection, from any thread.
    void sendOverAll(platform::ByteView packet) const;

private:
    void work();
    bool read(platform::TunReader&);
    void send(platform::ByteView packet, const ConnClient&) const;
    bool isTaken(platform::ByteView packet, DNSPacketHandler*) const;

    const Tunnel& tunnel_;
    const Connections& connections_;
    const platform::Published<crypto::Send>& encryption_;
    const platform::Published<DNSPacketHandler>& dnsHandler_;
    TunQueue queue_; // for the worker whose turn it is
    OrderedWorkers workers_; // last, as they use the others
};

} // namespace engine::vpn_engine
