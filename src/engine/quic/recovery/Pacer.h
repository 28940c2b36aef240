#pragma once
// Spreads packets over the round trip: a token bucket that refills at the pacing rate. One budget and one
// time stamp, no timer per packet. Belongs to the congestion controller.

#include "engine/quic/wire/Types.h"

#include <functional>

namespace engine::quic {

class Pacer {
public:
    /// `adjustedBandwidth` gives the pacing rate of the moment, in bytes per second.
    explicit Pacer(std::function<std::uint64_t()> adjustedBandwidth);

    void SentPacket(Time sendTime, ByteCount size);

    /// Bytes that may leave at `now`.
    ByteCount Budget(Time now) const;

    /// When the next full packet may leave; unset when it may at once.
    Time TimeUntilSend() const;

    void SetMaxDatagramSize(ByteCount size) { maxDatagramSize_ = size; }

private:
    ByteCount bytesFor(Duration) const;
    ByteCount maxBurstSize() const;

    std::function<std::uint64_t()> adjustedBandwidth_;
    ByteCount maxDatagramSize_;
    ByteCount budgetAtLastSent_;
    Time lastSentTime_ = noTime;
};

} // namespace engine::quic
