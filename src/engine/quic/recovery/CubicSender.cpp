/*
 * Turns reports of sent, acknowledged and lost packets into a congestion window in bytes and a
 * pacing rate. The window grows with acknowledgements while it is really used and is cut on a
 * loss; comparing it with slowStartThreshold_ tells slow start from congestion avoidance. Each cut
 * remembers the latest packet sent, and recovery lasts until a later one is acknowledged. The
 * pacer derives its rate from the window and the round-trip time through a callback.
 */
#include "engine/quic/recovery/CubicSender.h"

#include <algorithm>
#include <chrono>
#include <fmt/format.h>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {
constexpr ByteCount initialWindowPackets = 32;
constexpr ByteCount cwndLimitedSlack = 3; // packets
constexpr double renoBeta = 0.7;
} // namespace

// The pacer gets bytes per second, a quarter above the estimate: 40960 bytes per 100 ms are
// 3276800 bit/s, or 409600 bytes/s, which makes 512000.
CubicSender::CubicSender(const RTTStats& rttStats, ConnectionStats& connStats, Growth growth,
                         ByteCount initialMaxDatagramSize, Recorder* recorder)
    : rttStats_(rttStats), connStats_(connStats), growth_(growth), maxDatagramSize_(initialMaxDatagramSize),
      congestionWindow_(initialWindowPackets * initialMaxDatagramSize),
      pacer_([this] { return BandwidthEstimate() / 8 * 5 / 4; }), recorder_(recorder) {
    recordState("slow_start");
}

void CubicSender::recordState(std::string_view state) {
    if (!recorder_ || state == recordedState_) return;
    // Only the view is kept, so callers must pass literals or other text that lives as long as
    // this object.
    recordedState_ = state;
    recorder_->RecordEvent(trace::CongestionStateUpdated{state});
}

std::uint64_t CubicSender::BandwidthEstimate() const {
    // A smoothed round trip of 0 would divide by zero below, so 1 ms takes its place.
    Duration rtt = rttStats_.SmoothedRTT() == 0ns ? Duration(1ms) : rttStats_.SmoothedRTT();
    return static_cast<std::uint64_t>(congestionWindow_) * 1'000'000'000 / static_cast<std::uint64_t>(rtt.count()) * 8;
}

bool CubicSender::InRecovery() const {
    return largestAckedPacketNumber_ != noPacketNumber && largestAckedPacketNumber_ <= largestSentAtLastCutback_;
}

void CubicSender::OnPacketSent(Time sentTime, PacketNumber number, ByteCount size, bool isRetransmittable) {
    pacer_.SentPacket(sentTime, size);
    if (!isRetransmittable) return;
    largestSentPacketNumber_ = number;
    hybridSlowStart_.OnPacketSent(number);
}

void CubicSender::OnPacketAcked(PacketNumber number, ByteCount ackedBytes, ByteCount priorInFlight, Time eventTime) {
    // Goes first, as InRecovery reads it: after a cut with 50 as the latest sent, the
    // acknowledgement of 51 ends recovery and may itself grow the window.
    largestAckedPacketNumber_ = std::max(number, largestAckedPacketNumber_);
    if (InRecovery()) return;
    maybeIncreaseCwnd(ackedBytes, priorInFlight, eventTime);
    if (InSlowStart()) hybridSlowStart_.OnPacketAcked(number);
}

bool CubicSender::isCwndLimited(ByteCount bytesInFlight) const {
    // With a window of 40960 bytes and datagrams of 1280, slow start needs more than 20480 in
    // flight, congestion avoidance at least 37120.
    return bytesInFlight >= congestionWindow_ || (InSlowStart() && bytesInFlight > congestionWindow_ / 2) ||
           congestionWindow_ - bytesInFlight <= cwndLimitedSlack * maxDatagramSize_;
}

void CubicSender::maybeIncreaseCwnd(ByteCount ackedBytes, ByteCount priorInFlight, Time eventTime) {
    // A window that isn't used up has not been tested, so it must not grow.
    if (!isCwndLimited(priorInFlight)) {
        cubic_.OnApplicationLimited();
        recordState("application_limited");
        return;
    }
    if (congestionWindow_ >= maxCongestionWindow()) return;
    recordState(InSlowStart() ? "slow_start" : "congestion_avoidance");
    if (InSlowStart()) {
        // One datagram for each acknowledged packet doubles a full window per round trip.
        congestionWindow_ += maxDatagramSize_;
    } else if (growth_ == Growth::Cubic) {
        ByteCount target =
            cubic_.CongestionWindowAfterAck(ackedBytes, congestionWindow_, rttStats_.MinRTT(), eventTime);
        congestionWindow_ = std::min(maxCongestionWindow(), target);
    } else if (++numAckedPackets_ >= static_cast<std::uint64_t>(congestionWindow_ / maxDatagramSize_)) {
        congestionWindow_ += maxDatagramSize_; // one packet per round trip
        numAckedPackets_ = 0;
    }
}

void CubicSender::MaybeExitSlowStart() {
    if (InSlowStart() && hybridSlowStart_.ShouldExitSlowStart(rttStats_.LatestRTT(), rttStats_.MinRTT(),
                                                              congestionWindow_ / maxDatagramSize_)) {
        // InSlowStart asks for a window below the threshold, so making them equal ends slow start
        // without a cut.
        slowStartThreshold_ = congestionWindow_;
    }
}

void CubicSender::OnCongestionEvent(PacketNumber number, ByteCount lostBytes) {
    ++connStats_.PacketsLost;
    connStats_.BytesLost += static_cast<std::uint64_t>(lostBytes);

    // Packets sent before the last cut say nothing about the window since: one cut per round trip.
    if (number <= largestSentAtLastCutback_) return;
    congestionWindow_ = growth_ == Growth::Cubic
                            ? cubic_.CongestionWindowAfterPacketLoss(congestionWindow_)
                            : static_cast<ByteCount>(static_cast<double>(congestionWindow_) * renoBeta);
    // The floor is applied before the threshold is set, so both end up equal and growth goes on in
    // congestion avoidance.
    congestionWindow_ = std::max(congestionWindow_, minCongestionWindow());
    slowStartThreshold_ = congestionWindow_;
    largestSentAtLastCutback_ = largestSentPacketNumber_;
    numAckedPackets_ = 0;
    recordState("recovery");
}

void CubicSender::SetMaxDatagramSize(ByteCount size) {
    if (size < maxDatagramSize_) {
        bug(fmt::format("congestion BUG: decreased max datagram size from {} to {}", maxDatagramSize_, size));
    }
    // Must be asked before the size changes, since the minimum depends on it: from 1280 to 1452, a
    // window of 2560 becomes 2904. Other windows keep their bytes.
    bool atMinimum = congestionWindow_ == minCongestionWindow();
    maxDatagramSize_ = size;
    if (atMinimum) congestionWindow_ = minCongestionWindow();
    pacer_.SetMaxDatagramSize(size);
}

} // namespace engine::quic
