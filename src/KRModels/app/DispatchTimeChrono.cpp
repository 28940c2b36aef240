/*
 * Measures consecutive laps against a clock and sums them up on request.
 */
#include "KRModels/app/DispatchTimeChrono.h"

#include <algorithm>
#include <numeric>

namespace kestovane {

std::uint64_t DispatchTimeChrono::lap() {
    return laps_.modify([&](Laps& laps) {
        // Read inside `modify`, together with `lastEnd`: a time taken before it could be older
        // than the `lastEnd` that another thread has just set, and the negative difference would
        // become a huge unsigned number.
        const platform::Instant now = clock_.now();
        laps.durations.push_back(static_cast<std::uint64_t>((now - laps.lastEnd).count()));
        laps.lastEnd = now;
        return laps.durations.back();
    });
}

std::uint64_t DispatchTimeChrono::avgLapTime() const {
    return laps_.withValue([](const Laps& laps) {
        const auto& all = laps.durations;
        // Whole-number division cuts off: laps of 30 and 45 average 37. The check for no laps also
        // keeps it from dividing by zero.
        return all.empty() ? 0 : std::accumulate(all.begin(), all.end(), std::uint64_t(0)) / all.size();
    });
}

std::optional<std::uint64_t> DispatchTimeChrono::minLapTime() const {
    return laps_.withValue([](const Laps& laps) {
        const auto& all = laps.durations;
        return all.empty() ? std::nullopt : std::optional(std::ranges::min(all));
    });
}

std::optional<std::uint64_t> DispatchTimeChrono::maxLapTime() const {
    return laps_.withValue([](const Laps& laps) {
        const auto& all = laps.durations;
        return all.empty() ? std::nullopt : std::optional(std::ranges::max(all));
    });
}

std::uint64_t DispatchTimeChrono::stop() const {
    return static_cast<std::uint64_t>((clock_.now() - startTime_).count());
}

} // namespace kestovane
