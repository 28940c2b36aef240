#pragma once

#include "AsyncVanto/Atomic.h"
#include "platform/Clock.h"

#include <optional>
#include <vector>

namespace kestovane {

/// A stopwatch for work in several steps. Its times are nanoseconds of the machine's uptime. Safe from any thread.
class DispatchTimeChrono {
public:
    static DispatchTimeChrono start(platform::Clock& clock = platform::Clock::system()) {
        return DispatchTimeChrono(clock);
    }

    platform::Instant startTime() const { return startTime_; }

    /// Ends a step, which began where the last one ended, and returns how long it took.
    std::uint64_t lap();
    /// 0 before the first lap.
    std::uint64_t avgLapTime() const;
    std::optional<std::uint64_t> minLapTime() const;
    std::optional<std::uint64_t> maxLapTime() const;

    /// The time since the start. It goes on all the same.
    std::uint64_t stop() const;

    // Its times in larger units, cut off.
    static constexpr std::uint64_t micros(std::uint64_t nanoseconds) { return nanoseconds / 1'000; }
    static constexpr std::uint64_t milis(std::uint64_t nanoseconds) { return nanoseconds / 1'000'000; }
    static constexpr std::uint64_t seconds(std::uint64_t nanoseconds) { return nanoseconds / 1'000'000'000; }

private:
    explicit DispatchTimeChrono(platform::Clock& clock) : clock_(clock), startTime_(clock.now()) {}

    struct Laps {
        platform::Instant lastEnd;
        std::vector<std::uint64_t> durations;
    };
    platform::Clock& clock_;
    const platform::Instant startTime_;
    Atomic<Laps> laps_{Laps{startTime_, {}}};
};

} // namespace kestovane
