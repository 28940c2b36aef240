#pragma once
// The connection IDs that the server gave us: one of them goes into every packet we send. They change now and
// then, so that an observer of several networks can't connect them. Used under the connection's lock.

#include "engine/quic/conn/ConnIDRegistry.h"
#include "engine/quic/wire/Frames.h"
#include "engine/quic/wire/Random.h"

#include <functional>
#include <map>
#include <memory>

namespace engine::quic {

class ConnIDManager {
public:
    /// A way through the network beside the connection's own.
    using PathID = std::int64_t;

    ConnIDManager(ConnectionID initialDestConnID, std::shared_ptr<ConnIDRegistry> registry,
                  std::function<void(Frame)> queueControlFrame)
        : active_{.ConnectionID = initialDestConnID}, registry_(std::move(registry)),
          queueControlFrame_(std::move(queueControlFrame)) {}

    /// Failures end the connection.
    Result<> Add(const NewConnectionIDFrame&);
    /// The ID of a server's preferred address, whose sequence number is 1.
    Result<> AddPreferredAddress(const ConnectionID&, const StatelessResetToken&);

    /// The destination of the next packet.
    const ConnectionID& Get();
    void SentPacket() { ++packetsSinceLastChange_; }

    /// After a Retry, or the server's first packet.
    void ChangeInitialConnID(const ConnectionID&);
    /// From the server's transport parameters, for the first ID.
    void SetStatelessResetToken(const StatelessResetToken&);
    void SetHandshakeComplete() { handshakeComplete_ = true; }

    /// An ID for that path alone, always the same; nothing while the server has none left for it.
    std::optional<ConnectionID> GetConnIDForPath(PathID);
    void RetireConnIDForPath(PathID);

    /// Does this token prove that the server has forgotten the connection?
    bool IsActiveResetToken(ByteView token) const;

    /// At the connection's end. Nothing but `Add` may be called afterwards.
    void Close();

private:
    struct Entry {
        std::uint64_t SequenceNumber = 0;
        quic::ConnectionID ConnectionID;
        std::optional<quic::StatelessResetToken> StatelessResetToken{};
    };
    Result<> add(Entry);
    void retire(std::uint64_t sequenceNumber) { queueControlFrame_(RetireConnectionIDFrame{sequenceNumber}); }
    void updateConnectionID();
    Entry takeFirst();
    void forgetToken(const Entry&);
    void expectOpen() const;

    std::vector<Entry> queue_; // not yet in use, ascending
    Entry active_;
    std::map<PathID, Entry> pathProbing_;
    std::uint64_t highestProbing_ = 0; // given to a path
    std::uint64_t highestRetired_ = 0; // all below are retired
    bool handshakeComplete_ = false;
    bool closed_ = false;
    Rand rand_;
    std::uint32_t packetsSinceLastChange_ = 0;
    std::uint32_t packetsPerConnectionID_ = 0;
    const std::shared_ptr<ConnIDRegistry> registry_; // learns which tokens are in use
    std::function<void(Frame)> queueControlFrame_;
};

} // namespace engine::quic
