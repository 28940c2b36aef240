#pragma once
// Our own connection IDs: the server puts one of them into every packet, so that a socket that several connections
// share can tell them apart. A connection with a socket of its own has the empty ID, and no other. Used under the
// connection's lock.

#include "engine/quic/conn/ConnIDRegistry.h"
#include "engine/quic/wire/Frames.h"

#include <functional>
#include <map>
#include <memory>

namespace engine::quic {

class ConnIDGenerator {
public:
    /// `initial` is already registered.
    ConnIDGenerator(const ConnectionID& initial, std::shared_ptr<ConnIDRegistry> registry,
                    std::function<void(Frame)> queueControlFrame)
        : registry_(std::move(registry)), issuesIDs_(initial.Len() > 0), active_{{0, initial}},
          queueControlFrame_(std::move(queueControlFrame)) {}

    /// Gives the server as many IDs as it wants to hold, 6 at the most.
    Result<> SetMaxActiveConnIDs(std::uint64_t limit);
    /// The server won't use an ID any more; packets on their way may until `expiry`. `sentWith` is the ID of the
    /// packet that said so. Failures end the connection.
    Result<> Retire(std::uint64_t sequenceNumber, const ConnectionID& sentWith, Time expiry);
    void RemoveRetiredConnIDs(Time now);

    // One of these at the connection's end; see ConnIDRegistry.
    void RemoveAll();
    void ReplaceWithClosed(ByteView closePacket, Duration expiry) {
        registry_->ReplaceWithClosed(all(), closePacket, expiry);
    }

private:
    Result<> issueNewConnID();
    std::vector<ConnectionID> all() const;

    const std::shared_ptr<ConnIDRegistry> registry_;
    const bool issuesIDs_;
    std::map<std::uint64_t, ConnectionID> active_; // by sequence number
    std::uint64_t highestSeq_ = 0;
    std::multimap<Time, ConnectionID> retired_; // by the end of their time
    std::function<void(Frame)> queueControlFrame_;
};

} // namespace engine::quic
