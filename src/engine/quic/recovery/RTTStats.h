#pragma once
// The connection's estimate of its round-trip time (RFC 9002, section 5). The sent-packet handler feeds it;
// loss detection, pacing, key updates and flow control read it. Used under the connection's lock.

#include "engine/quic/wire/Types.h"

namespace engine::quic {

class RTTStats {
public:
    /// A sample: the time from sending a packet to its acknowledgement, and what the peer says it waited.
    /// Ignored unless `sendDelta` is positive.
    void UpdateRTT(Duration sendDelta, Duration ackDelay);

    bool HasMeasurement() const { return hasMeasurement_; }
    Duration MinRTT() const { return minRTT_; }
    Duration LatestRTT() const { return latestRTT_; }
    Duration SmoothedRTT() const { return smoothedRTT_; }
    Duration MeanDeviation() const { return meanDeviation_; }

    /// The peer's max_ack_delay; 0 until its transport parameters are known.
    Duration MaxAckDelay() const { return maxAckDelay_; }
    void SetMaxAckDelay(Duration delay) { maxAckDelay_ = delay; }

    /// A guess to start from, such as the estimate of an earlier connection. A measurement replaces it.
    void SetInitialRTT(Duration rtt);

    /// The probe timeout, before any backoff.
    Duration PTO(bool includeMaxAckDelay) const;

    /// Forgets the measurements of the old path; the peer's max_ack_delay stays.
    void ResetForPathMigration();

private:
    static constexpr Duration defaultRTT = std::chrono::milliseconds(100);

    bool hasMeasurement_ = false;
    Duration minRTT_ = defaultRTT;
    Duration latestRTT_ = defaultRTT;
    Duration smoothedRTT_ = defaultRTT;
    Duration meanDeviation_{};
    Duration maxAckDelay_{};
};

} // namespace engine::quic
