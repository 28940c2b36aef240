#pragma once
// One packet-number space as the receiver sees it: what has arrived, with which ECN marks, and the ACK frame
// that says so. Belongs to the received-packet handler.

#include "engine/quic/recovery/ReceivedPacketHistory.h"
#include "engine/quic/wire/Errors.h"
#include "engine/quic/wire/Frames.h"
#include "engine/quic/wire/Logger.h"

#include <optional>

namespace engine::quic {

/// The Initial and the Handshake space: everything new is acknowledged with the next packet.
class ReceivedPacketTracker {
public:
    /// Fails for a number that is not new; ask `IsPotentiallyDuplicate` first.
    Result<> ReceivedPacket(PacketNumber number, ECN ecn, bool ackEliciting);

    bool IsPotentiallyDuplicate(PacketNumber number) const { return history_.IsPotentiallyDuplicate(number); }

    /// Null unless an ack-eliciting packet has arrived since the last frame. Valid until the next call.
    const AckFrame* GetAckFrame();

protected:
    ReceivedPacketHistory history_;
    std::optional<AckFrame> lastAck_;

private:
    std::uint64_t ect0_ = 0;
    std::uint64_t ect1_ = 0;
    std::uint64_t ecnce_ = 0;
    bool hasNewAck_ = false;
};

/// The application-data space: an ACK may wait, for a second packet or for 25 ms.
class AppDataReceivedPacketTracker : private ReceivedPacketTracker {
public:
    explicit AppDataReceivedPacketTracker(Logger logger) : logger_(std::move(logger)) {}

    Result<> ReceivedPacket(PacketNumber number, ECN ecn, Time rcvTime, bool ackEliciting);
    using ReceivedPacketTracker::IsPotentiallyDuplicate;

    /// The peer knows by now that these arrived: never acknowledge them again.
    void IgnoreBelow(PacketNumber number);

    const AckFrame* GetAckFrame(Time now, bool onlyIfQueued);
    Time GetAlarmTimeout() const { return ackAlarm_; }

private:
    bool wasMissing(PacketNumber number) const;
    bool hasNewMissingPackets() const;
    bool shouldQueueAck(PacketNumber number, ECN ecn) const;

    Time largestObservedRcvdTime_ = noTime;
    PacketNumber largestObserved_ = 0;
    PacketNumber ignoreBelow_ = 0;
    bool ackQueued_ = false;
    int ackElicitingPacketsReceivedSinceLastAck_ = 0;
    Time ackAlarm_ = noTime;
    Logger logger_;
};

} // namespace engine::quic
