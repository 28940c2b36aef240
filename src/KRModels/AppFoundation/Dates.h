#pragma once
// Reckoning with days and times of day, in the device's time zone.

#include "coding/Enum.h"
#include "platform/Clock.h"

#include <cstdint>

namespace kestovane {

CODING_ENUM(WeekDay, std::int64_t, (sunday, 1), (monday, 2), (tuesday, 3), (wednesday, 4), (thursday, 5), (friday, 6),
            (saturday, 7))
enum class SearchDirection { next, previous };

/// The beginning of the nearest other day with that number of `WeekDay`; with `considerToday`, the date itself when it
/// is on one. For any other number, the date itself.
platform::Date get(platform::Date, SearchDirection, std::int64_t dayIndex, bool considerToday = false);

/// Both ends belong to it, whichever comes first.
bool isBetween(platform::Date, platform::Date one, platform::Date other);

/// Back to the last quarter hour before, with the same seconds; from a quarter hour to the one before it.
platform::Date nearestPastQuarterHourDate(platform::Date);

platform::Date createTodayDate(int hour, int minute, const platform::Clock& clock = platform::Clock::system());

/// The first day of the year 1, which stands for "never yet" in stored data.
constexpr platform::Date distantPast() { return {platform::Date::referenceOffset - 63'114'076'800}; }

/// Days since 1970: equal for two dates of the same day.
std::int64_t dayNumber(platform::Date);

constexpr std::uint64_t uptimeSeconds(platform::Instant uptime) {
    return static_cast<std::uint64_t>(uptime.time_since_epoch().count()) / 1'000'000'000;
}

} // namespace kestovane
