/*
 * Turns RTT samples into the minimum, smoothed value and deviation from which PTO derives the
 * probe timeout.
 */
#include "engine/quic/recovery/RTTStats.h"

#include <algorithm>
#include <cmath>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {

/// Moves `average` towards `sample` by `weight`, in whole microseconds and single precision.
Duration blend(Duration average, Duration sample, float weight) {
    auto micros = [](Duration d) { return static_cast<float>(d / 1us); };
    float blended = (1 - weight) * micros(average) + weight * micros(sample);
    return std::chrono::microseconds(static_cast<std::int64_t>(blended));
}

} // namespace

void RTTStats::UpdateRTT(Duration sendDelta, Duration ackDelay) {
    if (sendDelta <= 0ns) return;
    if (!hasMeasurement_ || sendDelta < minRTT_) minRTT_ = sendDelta;

    // The delay is the peer's word: believed only as far as the result stays plausible.
    Duration sample = sendDelta;
    // The minimum is taken from the raw time. With a minimum of 100 ms, a raw 140 ms and a delay
    // of 20 ms give 120 ms; a delay of 50 ms would go below the minimum and is ignored.
    if (sample - minRTT_ >= ackDelay) sample -= ackDelay;
    latestRTT_ = sample;

    if (!hasMeasurement_) {
        hasMeasurement_ = true;
        smoothedRTT_ = sample;
        meanDeviation_ = sample / 2;
        return;
    }
    // Must come before the smoothed value is updated, as it measures the distance to the old one.
    // From 100 ms smoothed and 50 ms deviation, a sample of 120 ms gives 42.5 ms here and 102.5 ms
    // below.
    meanDeviation_ = blend(meanDeviation_, std::chrono::abs(smoothedRTT_ - sample), 0.25F);
    smoothedRTT_ = blend(smoothedRTT_, sample, 0.125F);
}

void RTTStats::SetInitialRTT(Duration rtt) {
    if (hasMeasurement_) return;
    latestRTT_ = rtt;
    smoothedRTT_ = rtt;
}

Duration RTTStats::PTO(bool includeMaxAckDelay) const {
    if (!hasMeasurement_) return 200ms;
    Duration pto = smoothedRTT_ + std::max<Duration>(4 * meanDeviation_, 1ms);
    return includeMaxAckDelay ? pto + maxAckDelay_ : pto;
}

void RTTStats::ResetForPathMigration() {
    Duration maxAckDelay = maxAckDelay_;
    *this = RTTStats();
    maxAckDelay_ = maxAckDelay;
}

} // namespace engine::quic
