#pragma once
// Dates and lengths of time as the user reads them.

#include "platform/Clock.h"

#include <optional>
#include <string>
#include <vector>

namespace kestovane::DateFormatters {

// MARK: lengths of time, in seconds

enum class TimeUnit { week, day, hour, minute, second };

/// "2 hours, 5 minutes", in the system's language: of the allowed units, those that are not 0.
std::string fullStyle(double seconds, const std::vector<TimeUnit>& allowedUnits);
std::string minutes(double seconds);      // "5 minutes"
std::string minutesShort(double seconds); // "5"

std::string hourMinuteSecond(double seconds); // "01:02:03"
std::string minuteSecond(double seconds);     // "62:03"
inline std::string longTimer(double seconds) { return hourMinuteSecond(seconds); }
/// With hours from the first hour on.
std::string vpnDuration(double from);

// MARK: dates, in the device's time zone

std::string mediumDateOnly(platform::Date, const std::string& locale);
/// "Yesterday at 14:05", "1 May 2024 at 14:05"
std::string relativeLongDateAndShortTime(platform::Date, const std::string& locale);

/// "Today at 14:05", "May 1, 2024 at 2:05 PM", with the clock that the locale has; the system's when there is none.
std::string formattedRelativeDateTime(platform::Date, const std::optional<std::string>& locale = {},
                                      const platform::Clock& clock = platform::Clock::system());
/// Always with the date.
std::string formattedDateTime(platform::Date);

/// A time of the day, as the system's locale writes it.
std::string formatTime(int hours, int minutes);

/// How the locale arranges the fields of a template: "MMMd" is "d. MMM" in German.
std::string dateFormatFromTemplate(const std::string& fields, const std::optional<std::string>& locale);

} // namespace kestovane::DateFormatters
