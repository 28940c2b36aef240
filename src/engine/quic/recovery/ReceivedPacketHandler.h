#pragma once
// The receiving half of acknowledgement: which packets have arrived, in each packet-number space, and when to
// say so. The connection feeds it every packet that it could open and asks it for ACK frames; no threads, no
// clock of its own.

#include "engine/quic/recovery/ReceivedPacketTracker.h"

namespace engine::quic {

class ReceivedPacketHandler {
public:
    explicit ReceivedPacketHandler(Logger logger) : appDataPackets_(std::move(logger)) {}

    /// Fails for a 0-RTT packet that was numbered after a 1-RTT packet, and for duplicates.
    Result<> ReceivedPacket(PacketNumber number, ECN ecn, EncryptionLevel level, Time rcvTime, bool ackEliciting);

    /// To be asked before the frames of a packet are handled; only for a space that still exists.
    bool IsPotentiallyDuplicate(PacketNumber number, EncryptionLevel level) const;

    /// Null when there is nothing to say; at 1-RTT with `onlyIfQueued` also while an ACK may still wait. The
    /// frame counts as sent, and stays valid until the next call for its space.
    const AckFrame* GetAckFrame(EncryptionLevel level, Time now, bool onlyIfQueued);

    /// When a waiting ACK must leave; `noTime` without one.
    Time GetAlarmTimeout() const { return appDataPackets_.GetAlarmTimeout(); }

    /// For 1-RTT packets: the peer has seen them acknowledged.
    void IgnorePacketsBelow(PacketNumber number) { appDataPackets_.IgnoreBelow(number); }

    /// Forgets the space of keys that were dropped.
    void DropPackets(EncryptionLevel level);

private:
    std::optional<ReceivedPacketTracker> initialPackets_{std::in_place};
    std::optional<ReceivedPacketTracker> handshakePackets_{std::in_place};
    AppDataReceivedPacketTracker appDataPackets_;
    PacketNumber lowest1RTTPacket_ = noPacketNumber;
};

} // namespace engine::quic
