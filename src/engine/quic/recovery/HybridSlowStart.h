#pragma once
// Leaves slow start before the first loss: when the shortest round trip of a round grows, a queue is
// building up. Belongs to the congestion controller.

#include "engine/quic/wire/Types.h"

namespace engine::quic {

class HybridSlowStart {
public:
    void OnPacketSent(PacketNumber number) { lastSentPacketNumber_ = number; }
    void OnPacketAcked(PacketNumber number) {
        if (number > endPacketNumber_) started_ = false; // the round has ended; the next question starts another
    }

    /// Counts one RTT sample and tells whether slow start should end; `congestionWindow` in packets.
    bool ShouldExitSlowStart(Duration latestRTT, Duration minRTT, ByteCount congestionWindow);

private:
    void startReceiveRound();

    PacketNumber endPacketNumber_ = 0;
    PacketNumber lastSentPacketNumber_ = 0;
    bool started_ = false;
    Duration currentMinRTT_{};
    std::uint32_t rttSampleCount_ = 0;
    bool hystartFound_ = false;
};

} // namespace engine::quic
