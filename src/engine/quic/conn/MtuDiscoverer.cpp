/*
 * Halves the range between min_, which works, and the largest entry of lost_. The caller asks
 * ShouldSendProbe and sends what GetPing gives; the ping's handler then reports to probeAnswered,
 * which narrows the range and makes room for the next probe.
 */
#include "engine/quic/conn/MtuDiscoverer.h"

#include <fmt/format.h>

namespace engine::quic {

namespace {

constexpr ByteCount goodEnough = 21; // what a longer search could still gain
constexpr int probeDelayInRTTs = 5;

} // namespace

void MtuDiscoverer::restart(ByteCount start, ByteCount max) {
    inFlight_ = noByteCount;
    lastProbeWasLost_ = false;
    min_ = start;
    lost_ = {max, noByteCount, noByteCount};
    // The list keeps older handlers at their addresses, since frames sent earlier may still point
    // to them.
    handlers_.emplace_back(*this);
}

void MtuDiscoverer::Reset(Time now, ByteCount start, ByteCount max) {
    restart(start, max);
    lastProbeTime_ = now;
}

ByteCount MtuDiscoverer::upperBound() const { return *std::max_element(lost_.begin(), lost_.end()); }

bool MtuDiscoverer::isDone() const { return upperBound() - min_ <= goodEnough; }

bool MtuDiscoverer::ShouldSendProbe(Time now) const {
    if (!isSet(lastProbeTime_) || inFlight_ != noByteCount || isDone()) return false;
    return now >= lastProbeTime_ + probeDelayInRTTs * rttStats_.SmoothedRTT();
}

MtuDiscoverer::Probe MtuDiscoverer::GetPing(Time now) {
    // Between 1200 and 1452, the first probe has 1326 bytes. If it is lost, 1263 follows; if that
    // arrives, the next aims at the whole range again, with 1357.
    inFlight_ = (min_ + (lastProbeWasLost_ ? lost_[0] : upperBound())) / 2;
    lastProbeTime_ = now;
    return {SentFrame{PingFrame{}, &handlers_.back()}, inFlight_};
}

void MtuDiscoverer::probeAnswered(const AckHandler& handler, bool arrived) {
    if (&handler != &handlers_.back()) return;
    if (inFlight_ == noByteCount)
        bug(fmt::format("{} callback called although there's no MTU probe packet in flight",
                        arrived ? "OnAcked" : "OnLost"));
    const ByteCount size = std::exchange(inFlight_, noByteCount);
    lastProbeWasLost_ = !arrived;
    auto larger = std::find_if(lost_.begin(), lost_.end(), [&](ByteCount lost) { return lost > size; });
    if (arrived) {
        min_ = size;
        if (larger != lost_.end()) std::fill(std::move(larger, lost_.end(), lost_.begin()), lost_.end(), noByteCount);
        if (recorder_) recorder_->RecordEvent(trace::MTUUpdated{size, isDone()});
    } else if (larger != lost_.end()) {
        // The last entry falls out: after losses at 1326, 1263 and 1231, the 1452 is gone and the
        // bound is 1326.
        std::move_backward(larger, lost_.end() - 1, lost_.end());
        *larger = size;
    }
}

} // namespace engine::quic
