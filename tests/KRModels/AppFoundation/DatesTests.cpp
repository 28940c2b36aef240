/*
 * Checks the date helpers: searches for weekdays and times of day, parsing of service timestamps,
 * and texts for lengths of time, relative dates and test results. Dates come from local(), which
 * fixes the time zone on first use, and "now" is a virtual clock built from such a date. Many
 * cases lie around 10 March 2024, a day of 23 hours, where adding fixed numbers of seconds goes
 * wrong.
 */
#include "KRModels/AppFoundation/ConnectivityTestResult.h"
#include "KRModels/AppFoundation/DateFormatters.h"
#include "KRModels/AppFoundation/Dates.h"
#include "KRModels/AppFoundation/Timestamp.h"
#include "KRModels/OnlyTexts.h"
#include "clock/VirtualClock.h"

#include <gtest/gtest.h>
#include <iostream>

using namespace kestovane;
using namespace kestovane::DateFormatters;
using platform::Date;

namespace {

/// In the zone where the tests are: New York, when daylight saving time begins on 10 March 2024.
Date local(int year, int month, int day, int hour = 0, int minute = 0, int second = 0) {
    static const bool isSet = [] {
        ::setenv("TZ", "America/New_York", 1);
        ::tzset();
        return true;
    }();
    // The -1 lets mktime() find out by itself whether daylight saving time applies; a 0 would put
    // summer dates an hour off.
    std::tm parts{second, minute, hour, day, month - 1, year - 1900, 0, 0, isSet ? -1 : 0, 0, nullptr};
    return {double(std::mktime(&parts))};
}

} // namespace

TEST(DatesTest, WeekDays) {
    using enum SearchDirection;
    // 8 March 2024 is a Friday, day 6 when Sunday is 1. If today counts and fits, it comes back
    // with its time, 17:30; other days found begin at midnight. Day 8 doesn't exist and returns
    // the date unchanged.
    const Date friday = local(2024, 3, 8, 17, 30);
    const struct {
        SearchDirection direction;
        int day;
        bool considerToday;
        Date found;
    } cases[] = {
        {next, 6, true, friday},
        {next, 6, false, local(2024, 3, 15)}, // over the change of the clocks
        {previous, 6, false, local(2024, 3, 1)},
        {next, 1, false, local(2024, 3, 10)},
        {previous, 7, true, local(2024, 3, 2)},
        {next, 8, false, friday},
    };
    for (const auto& [direction, day, considerToday, found] : cases)
        EXPECT_EQ(get(friday, direction, day, considerToday), found) << day;
}

TEST(DatesTest, TimesOfDay) {
    EXPECT_EQ(nearestPastQuarterHourDate(local(2024, 5, 1, 10, 37, 42)), local(2024, 5, 1, 10, 30, 42));
    // A time already on a quarter goes back a full one, from 10:30 to 10:15, and the seconds are
    // kept.
    EXPECT_EQ(nearestPastQuarterHourDate(local(2024, 5, 1, 10, 30, 5)), local(2024, 5, 1, 10, 15, 5));
    const platform::VirtualClock clock(local(2024, 3, 10, 12));
    // Midnight plus 23 hours 59 minutes would be 00:59 on the next day here, so the time has to be
    // set by calendar fields.
    EXPECT_EQ(createTodayDate(23, 59, clock), local(2024, 3, 10, 23, 59));
}

TEST(DatesTest, TimestampsOfServices) {
    // A time zone is required, and a fraction may stand only behind the seconds and needs digits.
    // 30 February is refused rather than turned into March, and so is a trailing space.
    const struct {
        const char* text;
        std::optional<double> date;
    } cases[] = {
        {"2024-05-01T10:20:30Z", 1714558830},
        {"2024-05-01T10:20:30.125Z", 1714558830.125},
        {"2024-05-01T12:20:30+02:00", 1714558830},
        {"2024-05-01T12:20:30.5+02:00", 1714558830.5},
        {"2024-05-01", {}},
        {"2024-05-01T10:20:30", {}},
        {"2024-05-01T10:20:30.Z", {}},
        {"2024-05.5-01T10:20:30Z", {}},
        {"2024-02-30T10:20:30Z", {}},
        {"2024-05-01T10:20:30Z ", {}},
        {"", {}},
    };
    for (const auto& [text, seconds] : cases) {
        auto date = getDateFromTimestamp(text);
        EXPECT_EQ(date ? std::optional(date->secondsSince1970) : std::nullopt, seconds) << text;
    }
}

TEST(DateFormattersTest, LengthsOfTime) {
    // 93784 is 86400 + 2 * 3600 + 3 * 60 + 4. The short form carries days over into 26 hours; the
    // long one drops the 4 seconds without rounding. Negative lengths count as zero.
    const struct {
        double seconds;
        const char *duration, *full;
    } cases[] = {{59, "00:59", "0 minutes"},
                 {3599, "59:59", "59 minutes"},
                 {3600, "01:00:00", "1 hour"},
                 {93784, "26:03:04", "1 day, 2 hours, 3 minutes"},
                 {-1, "00:00", "0 minutes"}};
    for (const auto& [seconds, duration, full] : cases) {
        EXPECT_EQ(vpnDuration(seconds), duration);
        EXPECT_EQ(fullStyle(seconds, {TimeUnit::minute, TimeUnit::hour, TimeUnit::day}), full);
    }
}

TEST(DateFormattersTest, RelativeDatesInBothClocks) {
    // Calendar days decide, not hours: 00:05 is "Today" while 23:59, six minutes before it, is
    // "Yesterday". Tomorrow has no word and gets a full date.
    const platform::VirtualClock clock(local(2024, 3, 10, 15));
    const struct {
        Date date;
        const char *locale, *text;
    } cases[] = {
        {local(2024, 3, 10, 0, 5), "en_GB", "Today at 00:05"},
        {local(2024, 3, 10, 14, 5), "en_US", "Today at 2:05 PM"},
        {local(2024, 3, 9, 23, 59), "en_GB", "Yesterday at 23:59"},
        {local(2024, 3, 8, 23, 59), "en_GB", "Mar 8, 2024 at 23:59"},
        {local(2024, 3, 11, 1), "en_US", "Mar 11, 2024 at 1:00 AM"},
    };
    for (const auto& [date, locale, text] : cases) EXPECT_EQ(formattedRelativeDateTime(date, locale, clock), text);
}

TEST(DateFormattersTest, WordsAreNoDateFields) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // in a process that has read no texts yet
    auto run = [] {
        // The text has letters and quotes that would mean something in a date pattern. They must
        // come out as they stand, doubled quotes included.
        const OnlyTexts texts("en", "Antivirus", R"({"antivirusHistoryTodayDateFormat":"Aujourd'hui ''à''"})");
        const platform::VirtualClock clock(local(2024, 3, 10, 14, 5));
        // Goes to the error stream because EXPECT_EXIT matches its pattern against that.
        std::cerr << formattedRelativeDateTime(clock.date(), "fr_FR", clock);
    };
    EXPECT_EXIT((run(), std::exit(0)), testing::ExitedWithCode(0), "^Aujourd'hui ''à'' 14:05$");
}

TEST(ConnectivityTestResultTest, AfternoonsKeepTheirHour) {
    const platform::VirtualClock clock(local(2024, 5, 1, 14, 5, 9));
    ConnectivityTestResult result("d", "5", "l", "Tellun", KRVPNProtocol::tellun, clock);
    // A 12-hour pattern would write 02:05:09 here, and reading it back would give a time in the
    // night.
    EXPECT_EQ(result.testStartTime, "2024-05-01 14:05:09");
    EXPECT_EQ(result.getTestStartDate(), clock.date());
    // Fields out of range must yield no date, not be carried over into a later one.
    result.testStartTime = "2024-13-45 99:99:99";
    EXPECT_FALSE(result.getTestStartDate());
}
