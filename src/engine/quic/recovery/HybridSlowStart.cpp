/*
 * Compares the shortest of a round's first eight RTT samples with the connection's minimum. A
 * round lasts until a packet sent after its start is acknowledged, and the next query opens
 * another.
 */
#include "engine/quic/recovery/HybridSlowStart.h"

#include <algorithm>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {
constexpr std::uint32_t samplesPerRound = 8;
constexpr ByteCount lowestWindow = 16; // packets
} // namespace

void HybridSlowStart::startReceiveRound() {
    endPacketNumber_ = lastSentPacketNumber_;
    currentMinRTT_ = {};
    rttSampleCount_ = 0;
    started_ = true;
}

bool HybridSlowStart::ShouldExitSlowStart(Duration latestRTT, Duration minRTT, ByteCount congestionWindow) {
    if (!started_) startReceiveRound();
    if (hystartFound_) return true;

    ++rttSampleCount_;
    if (rttSampleCount_ <= samplesPerRound && (currentMinRTT_ == 0ns || currentMinRTT_ > latestRTT)) {
        currentMinRTT_ = latestRTT;
    }
    // Only the first samples of a round count: later ones suffer from the round's own burst.
    if (rttSampleCount_ == samplesPerRound) {
        // The tolerated growth is an eighth of the minimum: at 80 ms it is 10 ms, so a shortest
        // sample above 90 ms ends slow start. The clamp keeps it between 4 and 16 ms.
        Duration threshold = std::clamp<Duration>(std::chrono::microseconds(minRTT / 1us >> 3), 4ms, 16ms);
        if (currentMinRTT_ > minRTT + threshold) hystartFound_ = true;
    }
    return congestionWindow >= lowestWindow && hystartFound_;
}

} // namespace engine::quic
