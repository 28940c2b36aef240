/*
 * Computes the send budget on demand from the bytes left after the last packet and the time since
 * then. SentPacket stores both, while Budget and TimeUntilSend only derive values from them.
 */
#include "engine/quic/recovery/Pacer.h"

#include <algorithm>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {
constexpr ByteCount initialMaxDatagramSize = 1280;
constexpr ByteCount burstPackets = 10;
constexpr Duration burstTime = 2ms;
constexpr Duration minPacingDelay = 1ms;
} // namespace

Pacer::Pacer(std::function<std::uint64_t()> adjustedBandwidth)
    : adjustedBandwidth_(std::move(adjustedBandwidth)), maxDatagramSize_(initialMaxDatagramSize),
      budgetAtLastSent_(maxBurstSize()) {}

ByteCount Pacer::bytesFor(Duration duration) const {
    std::uint64_t product;
    if (__builtin_mul_overflow(adjustedBandwidth_(), static_cast<std::uint64_t>(duration.count()), &product)) {
        return burstPackets * maxDatagramSize_;
    }
    return static_cast<ByteCount>(product / 1'000'000'000);
}

ByteCount Pacer::maxBurstSize() const { return std::max(bytesFor(burstTime), burstPackets * maxDatagramSize_); }

ByteCount Pacer::Budget(Time now) const {
    if (lastSentTime_ == noTime) return maxBurstSize();
    ByteCount budget = budgetAtLastSent_;
    // Both terms are far below 2^62, so the sum can't overflow.
    if (now > lastSentTime_) budget += bytesFor(now - lastSentTime_);
    return std::min(budget, maxBurstSize());
}

void Pacer::SentPacket(Time sendTime, ByteCount size) {
    // A packet larger than the budget leaves 0, not a debt.
    budgetAtLastSent_ = std::max<ByteCount>(Budget(sendTime) - size, 0);
    lastSentTime_ = sendTime;
}

Time Pacer::TimeUntilSend() const {
    if (budgetAtLastSent_ >= maxDatagramSize_) return {};
    auto missing = static_cast<std::uint64_t>(maxDatagramSize_ - budgetAtLastSent_) * 1'000'000'000;
    std::uint64_t rate = std::max<std::uint64_t>(adjustedBandwidth_(), 1);
    // Rounded up, so that the budget suffices when the time comes: 1280 missing bytes at 1,000,000
    // bytes per second take 1.28 ms. A rate of 0 counts as 1 to avoid dividing by it.
    Duration delay(static_cast<std::int64_t>((missing + rate - 1) / rate));
    return lastSentTime_ + std::max(delay, minPacingDelay);
}

} // namespace engine::quic
