#include "KRModels/AppFoundation/Dates.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace kestovane {

using platform::Date;

namespace {

std::tm parts(Date date) {
    auto seconds = static_cast<std::time_t>(std::floor(date.secondsSince1970));
    std::tm parts{};
    ::localtime_r(&seconds, &parts);
    return parts;
}

/// `days` after that date, at the given time of day.
Date moved(std::tm date, int days, int hour, int minute) {
    std::tm moved{};
    moved.tm_year = date.tm_year;
    moved.tm_mon = date.tm_mon;
    moved.tm_mday = date.tm_mday + days;
    moved.tm_hour = hour;
    moved.tm_min = minute;
    moved.tm_isdst = -1; // as it is on that day
    return {static_cast<double>(std::mktime(&moved))};
}

} // namespace

Date get(Date date, SearchDirection direction, std::int64_t dayIndex, bool considerToday) {
    const std::tm today = parts(date);
    if (!coding::fromRaw<WeekDay>(dayIndex)) return date;
    int days = static_cast<int>(dayIndex - 1 - today.tm_wday + 7) % 7;
    if (days == 0 && considerToday) return date;
    if (days == 0) days = 7;
    return moved(today, direction == SearchDirection::next ? days : days == 7 ? -7 : days - 7, 0, 0);
}

bool isBetween(Date date, Date one, Date other) { return std::min(one, other) <= date && date <= std::max(one, other); }

Date nearestPastQuarterHourDate(Date date) {
    const int minutes = parts(date).tm_min % 15;
    return date + -60.0 * (minutes == 0 ? 15 : minutes);
}

Date createTodayDate(int hour, int minute, const platform::Clock& clock) {
    return moved(parts(clock.date()), 0, hour, minute);
}

std::int64_t dayNumber(Date date) {
    std::tm day = parts(date);
    return static_cast<std::int64_t>(std::floor(static_cast<double>(::timegm(&day)) / 86400));
}

} // namespace kestovane
