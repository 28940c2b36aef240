/*
 * Runs each measurement in a scheduled closure, judges it against the value in use and the one
 * that waits in `candidate_`, and reports the outcome from that same closure.
 */
#include "KRVPNTellunShared/TellunLinkMTUReprober.h"

#include <utility>

namespace kestovane {

TellunLinkMTUReprober::TellunLinkMTUReprober(std::function<std::optional<std::int32_t>(const std::string&)> probe,
                                             std::function<void(std::function<void()>)> schedule,
                                             std::function<void(const Outcome&)> report)
    : probe_(std::move(probe)), schedule_(std::move(schedule)), report_(std::move(report)) {}

void TellunLinkMTUReprober::reprobe(const std::string& serverIP, std::int32_t current) {
    // The weak pointer lets the object go while closures wait; they then do nothing and report
    // nothing.
    schedule_([weak = weak_from_this(), serverIP, current] {
        if (auto self = weak.lock()) self->report_(self->evaluate(self->probe_(serverIP), current));
    });
}

void TellunLinkMTUReprober::reset() {
    // Goes through the schedule as well, so it takes effect after the measurements queued before
    // it and never touches `candidate_` from the caller's thread.
    schedule_([weak = weak_from_this()] {
        if (auto self = weak.lock()) self->candidate_.reset();
    });
}

TellunLinkMTUReprober::Outcome TellunLinkMTUReprober::evaluate(std::optional<std::int32_t> measured,
                                                               std::int32_t current) {
    // Emptied first, so any other result breaks the row. With 1420 in use, 1380 then 1380 is
    // confirmed, but 1380, 1420, 1380 ends as a candidate again.
    const std::optional<std::int32_t> waiting = std::exchange(candidate_, std::nullopt);
    if (!measured) return {Outcome::failed};
    if (*measured == current) return {Outcome::matchesCurrent, *measured};
    if (measured == waiting) return {Outcome::confirmed, *measured};
    candidate_ = measured;
    return {Outcome::candidate, *measured};
}

} // namespace kestovane
