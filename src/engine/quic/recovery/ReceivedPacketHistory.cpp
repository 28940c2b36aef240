/*
 * Stores received packet numbers as closed ranges in ascending order that neither overlap nor
 * touch. ReceivedPacket keeps this so by merging, and the other methods rely on it.
 */
#include "engine/quic/recovery/ReceivedPacketHistory.h"

#include <algorithm>

namespace engine::quic {

namespace {
constexpr std::size_t maxRanges = 64;
}

bool ReceivedPacketHistory::ReceivedPacket(PacketNumber number) {
    if (number < deletedBelow_) return false;

    // From the top: a new packet is nearly always the highest.
    auto above = ranges_.end(); // the lowest range that lies above the number
    while (above != ranges_.begin() && std::prev(above)->Start > number) --above;
    bool hasBelow = above != ranges_.begin();
    // The range below starts at or before the number, so an end at or past it means that the
    // number is already in there.
    if (hasBelow && std::prev(above)->End >= number) return false;

    bool extendsBelow = hasBelow && std::prev(above)->End == number - 1;
    bool extendsAbove = above != ranges_.end() && above->Start == number + 1;
    if (extendsBelow && extendsAbove) {
        // Number 4 between 1-3 and 5-7 closes the gap and leaves 1-7. The end must be copied
        // before the upper range is erased.
        std::prev(above)->End = above->End;
        ranges_.erase(above);
    } else if (extendsBelow) {
        std::prev(above)->End = number;
    } else if (extendsAbove) {
        above->Start = number;
    } else {
        ranges_.insert(above, {number, number});
        if (ranges_.size() > maxRanges) ranges_.erase(ranges_.begin());
    }
    return true;
}

void ReceivedPacketHistory::DeleteBelow(PacketNumber number) {
    if (number < deletedBelow_) return;
    deletedBelow_ = number;
    std::erase_if(ranges_, [&](const Interval& range) { return range.End < number; });
    // Cuts a range that straddles the bound: DeleteBelow(4) turns 2-5 into 4-5.
    if (!ranges_.empty()) ranges_.front().Start = std::max(ranges_.front().Start, number);
}

bool ReceivedPacketHistory::IsPotentiallyDuplicate(PacketNumber number) const {
    return number < deletedBelow_ ||
           std::any_of(
               ranges_.rbegin(), ranges_.rend(),
               [&](const Interval& range) { return range.Start <= number && number <= range.End; });
}

PacketNumber ReceivedPacketHistory::HighestMissingUpTo(PacketNumber limit) const {
    if (ranges_.empty() || limit < deletedBelow_) return noPacketNumber;
    limit = std::min(limit, ranges_.back().End);
    for (auto range = ranges_.rbegin(); range != ranges_.rend() && range->End >= limit; ++range) {
        // With 1-3 and 6-9, a limit of 8 lies in the upper range and gives 5. A limit of 5 passes
        // that range, stops at 1-3 and is itself the missing number.
        if (range->Start > limit) continue;
        PacketNumber missing = range->Start - 1;
        return missing < deletedBelow_ ? noPacketNumber : missing;
    }
    return limit;
}

} // namespace engine::quic
