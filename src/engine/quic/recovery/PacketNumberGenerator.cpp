/*
 * Counts upwards and, for a generator made by skipping, passes over one drawn number at a time;
 * each skip draws the next.
 */
#include "engine/quic/recovery/PacketNumberGenerator.h"

#include <algorithm>

namespace engine::quic {

PacketNumberGenerator PacketNumberGenerator::sequential(PacketNumber first) {
    PacketNumberGenerator generator;
    generator.next_ = first;
    return generator;
}

PacketNumberGenerator PacketNumberGenerator::skipping(PacketNumber first, PacketNumber period, PacketNumber maxPeriod) {
    PacketNumberGenerator generator = sequential(first);
    generator.period_ = period;
    generator.maxPeriod_ = maxPeriod;
    generator.drawNextSkip();
    return generator;
}

PacketNumberGenerator::Popped PacketNumberGenerator::Pop() {
    if (next_ != nextToSkip_) return {false, next_++};
    // If 10 is both next and to be skipped, this returns 11 and goes on with 12. The new draw
    // starts from next_, so it must follow the increment.
    PacketNumber number = next_ + 1;
    next_ += 2;
    drawNextSkip();
    return {true, number};
}

void PacketNumberGenerator::drawNextSkip() {
    // At least four numbers between two that are left out.
    nextToSkip_ = next_ + 3 + rng_.Int31n(static_cast<std::int32_t>(2 * period_));
    period_ = std::min(2 * period_, maxPeriod_);
}

} // namespace engine::quic
