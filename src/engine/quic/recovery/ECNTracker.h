#pragma once
// Finds out whether ECN works on the path (RFC 9000, section 13.4.2): marks a few packets, compares the
// peer's counts with what was sent, and gives up for good when they don't add up. The sent-packet handler
// tells it of 1-RTT packets only; packets with a long header are never marked.

#include "engine/quic/recovery/Packet.h"
#include "engine/quic/wire/Logger.h"
#include "engine/quic/wire/Trace.h"

#include <span>

namespace engine::quic {

class ECNTracker {
public:
    explicit ECNTracker(Logger logger, Recorder* recorder = nullptr)
        : logger_(std::move(logger)), recorder_(recorder) {}

    /// The mark for the next 1-RTT packet.
    ECN Mode();

    void SentPacket(PacketNumber number, ECN ecn);
    void LostPacket(PacketNumber number);

    /// Compares the counts of an ACK frame with the packets that it newly acknowledges. True when a mark of
    /// congestion arrived on a path that is known to handle them.
    bool HandleNewlyAcked(std::span<const NumberedPacket> packets, std::int64_t ect0, std::int64_t ect1,
                          std::int64_t ecnce);

private:
    enum class State : std::uint8_t { Initial, Testing, Unknown, Capable, Failed };

    bool isTestingPacket(PacketNumber number) const;
    bool sentWithECT0(PacketNumber number) const;
    /// Every mark so far was lost or turned into "congestion experienced": something on the path mangles them.
    void failIfMangled();
    bool fail(const char* message);
    void setState(State state);

    State state_ = State::Initial;
    int numSentTesting_ = 0;
    int numLostTesting_ = 0;
    PacketNumber firstTestingPacket_ = noPacketNumber;
    PacketNumber lastTestingPacket_ = noPacketNumber;
    PacketNumber firstCapablePacket_ = noPacketNumber;
    std::int64_t numSentECT0_ = 0;
    std::int64_t numSentECT1_ = 0;
    std::int64_t numAckedECT0_ = 0;
    std::int64_t numAckedECT1_ = 0;
    std::int64_t numAckedECNCE_ = 0;
    Logger logger_;
    Recorder* const recorder_;
};

} // namespace engine::quic
