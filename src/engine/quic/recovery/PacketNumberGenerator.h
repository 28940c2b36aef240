#pragma once
// Hands out the packet numbers of one space. In the application-data space it leaves out single numbers at
// random: a peer that acknowledges one of them has not seen the packets it acknowledges.

#include "engine/quic/wire/Random.h"
#include "engine/quic/wire/Types.h"

namespace engine::quic {

class PacketNumberGenerator {
public:
    static PacketNumberGenerator sequential(PacketNumber first);
    /// The gaps grow from some `period` packets to `maxPeriod`.
    static PacketNumberGenerator skipping(PacketNumber first, PacketNumber period = 256,
                                          PacketNumber maxPeriod = 128 * 1024);

    /// The number that `Pop` will return.
    PacketNumber Peek() const { return next_ == nextToSkip_ ? next_ + 1 : next_; }

    struct Popped {
        bool skippedOne; // the number before this one stays unused
        PacketNumber number;
    };
    Popped Pop();

private:
    void drawNextSkip();

    PacketNumber next_ = 0;
    PacketNumber nextToSkip_ = noPacketNumber;
    PacketNumber period_ = 0;
    PacketNumber maxPeriod_ = 0;
    Rand rng_;
};

} // namespace engine::quic
