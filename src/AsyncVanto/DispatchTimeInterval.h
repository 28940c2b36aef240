#pragma once
// A length of time that may also be "never", with arithmetic that stays within its range.

#include "platform/Clock.h"

#include <cstdint>
#include <optional>
#include <ratio>

namespace kestovane {

/// Made from any whole number of seconds, milliseconds and so on. Never stays never; results that do not fit
/// are the nearest that do.
class DispatchTimeInterval {
public:
    template <class Period>
    DispatchTimeInterval(std::chrono::duration<std::int64_t, Period> length)
        : nanoseconds_(multiplied(length.count(), std::ratio_divide<Period, std::nano>::num)) {}
    static const DispatchTimeInterval never;

    std::optional<std::int64_t> nanoseconds() const { return nanoseconds_; }
    /// For waiting: never is the longest duration there is, which no clock reaches.
    platform::Duration duration() const {
        return nanoseconds_ ? platform::Duration(*nanoseconds_) : platform::Duration::max();
    }

    friend DispatchTimeInterval operator+(DispatchTimeInterval, DispatchTimeInterval);
    friend DispatchTimeInterval operator-(DispatchTimeInterval, DispatchTimeInterval);
    friend DispatchTimeInterval operator*(DispatchTimeInterval, std::int64_t);
    /// Truncated toward zero; division by zero gives never.
    friend DispatchTimeInterval operator/(DispatchTimeInterval, std::int64_t);
    friend bool operator==(const DispatchTimeInterval&, const DispatchTimeInterval&) = default;

private:
    explicit DispatchTimeInterval(std::optional<std::int64_t> nanoseconds) : nanoseconds_(nanoseconds) {}
    static std::int64_t multiplied(std::int64_t, std::int64_t);
    std::optional<std::int64_t> nanoseconds_;
};

} // namespace kestovane
