#pragma once
// Which packet numbers of one space have arrived, as ranges. Belongs to the received-packet handler.

#include "engine/quic/wire/Types.h"

#include <vector>

namespace engine::quic {

class ReceivedPacketHistory {
public:
    struct Interval {
        PacketNumber Start;
        PacketNumber End; // inclusive
        friend bool operator==(const Interval&, const Interval&) = default;
    };

    /// False when the number is not new.
    bool ReceivedPacket(PacketNumber number);

    /// Forgets all numbers below `number`; they count as received from now on.
    void DeleteBelow(PacketNumber number);

    bool IsPotentiallyDuplicate(PacketNumber number) const;

    /// The highest number up to `limit` that has not arrived; -1 when there is none to report.
    PacketNumber HighestMissingUpTo(PacketNumber limit) const;

    /// In ascending order, disjoint and not adjacent. The lowest are forgotten when there are too many.
    const std::vector<Interval>& Ranges() const { return ranges_; }

private:
    std::vector<Interval> ranges_;
    PacketNumber deletedBelow_ = noPacketNumber;
};

} // namespace engine::quic
