#include "KRModels/AppFoundation/DateFormatters.h"

#include "KRModels/AppFoundation/Dates.h"
#include "Localizations/Antivirus.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <map>
#include <memory>
#include <unicode/dtptngen.h>
#include <unicode/measfmt.h>
#include <unicode/measunit.h>
#include <unicode/smpdtfmt.h>

namespace kestovane::DateFormatters {

using icu::UnicodeString;
using platform::Date;

namespace {

std::string utf8(const UnicodeString& text) {
    std::string result;
    return text.toUTF8String(result);
}

icu::Locale locale(const std::optional<std::string>& identifier) {
    return identifier ? icu::Locale::createCanonical(identifier->c_str()) : icu::Locale::getDefault();
}

/// Makes it when the calling thread first needs it: they are costly, and no two threads may share one.
template <class Make>
const icu::DateFormat* cached(const std::string& key, const Make& make) {
    thread_local std::map<std::string, std::unique_ptr<icu::DateFormat>> formats;
    std::unique_ptr<icu::DateFormat>& format = formats[key];
    if (!format) format.reset(make());
    return format.get();
}

std::string text(const icu::DateFormat* format, Date date) {
    UnicodeString result;
    return format ? utf8(format->format(date.secondsSince1970 * 1000, result)) : "";
}

std::string text(const std::string& pattern, const icu::Locale& locale, Date date) {
    UErrorCode status = U_ZERO_ERROR;
    const icu::SimpleDateFormat format(UnicodeString::fromUTF8(pattern), locale, status);
    return U_SUCCESS(status) ? text(&format, date) : "";
}

/// Whole seconds, none for what is no length of time.
std::int64_t wholeSeconds(double seconds) { return seconds > 0 && seconds < 1e15 ? std::int64_t(seconds) : 0; }

} // namespace

// MARK: lengths of time

std::string fullStyle(double seconds, const std::vector<TimeUnit>& allowedUnits) {
    const struct {
        TimeUnit unit;
        std::int64_t seconds;
        icu::MeasureUnit* (*make)(UErrorCode&);
    } units[] = {
        {TimeUnit::week, 604800, icu::MeasureUnit::createWeek}, {TimeUnit::day, 86400, icu::MeasureUnit::createDay},
        {TimeUnit::hour, 3600, icu::MeasureUnit::createHour},   {TimeUnit::minute, 60, icu::MeasureUnit::createMinute},
        {TimeUnit::second, 1, icu::MeasureUnit::createSecond},
    };
    UErrorCode status = U_ZERO_ERROR;
    std::vector<icu::Measure> measures;
    std::int64_t rest = wholeSeconds(seconds);
    for (const auto& [unit, length, make] : units) {
        if (std::ranges::find(allowedUnits, unit) == allowedUnits.end()) continue;
        const bool isLast = unit == std::ranges::max(allowedUnits);
        if (rest >= length || (isLast && measures.empty()))
            measures.emplace_back(icu::Formattable(rest / length), make(status), status);
        rest %= length;
    }
    const icu::MeasureFormat format(icu::Locale::getDefault(), UMEASFMT_WIDTH_WIDE, status);
    UnicodeString result;
    icu::FieldPosition position;
    if (U_FAILURE(status) || measures.empty()) return "";
    return utf8(format.formatMeasures(measures.data(), std::int32_t(measures.size()), result, position, status));
}

std::string minutes(double seconds) { return fullStyle(seconds, {TimeUnit::minute}); }
std::string minutesShort(double seconds) { return std::to_string(wholeSeconds(seconds) / 60); }

std::string hourMinuteSecond(double seconds) {
    const std::int64_t whole = wholeSeconds(seconds);
    return fmt::format("{:02}:{:02}:{:02}", whole / 3600, whole / 60 % 60, whole % 60);
}
std::string minuteSecond(double seconds) {
    const std::int64_t whole = wholeSeconds(seconds);
    return fmt::format("{:02}:{:02}", whole / 60, whole % 60);
}
std::string vpnDuration(double from) { return from >= 3600 ? hourMinuteSecond(from) : minuteSecond(from); }

// MARK: dates

std::string mediumDateOnly(Date date, const std::string& identifier) {
    return text(
        cached("mediumDateOnly." + identifier,
               [&] { return icu::DateFormat::createDateInstance(icu::DateFormat::kMedium, locale(identifier)); }),
        date);
}

std::string relativeLongDateAndShortTime(Date date, const std::string& identifier) {
    auto make = [&] {
        auto* format = icu::DateFormat::createDateTimeInstance(icu::DateFormat::kLongRelative, icu::DateFormat::kShort,
                                                               locale(identifier));
        UErrorCode status = U_ZERO_ERROR;
        if (format) format->setContext(UDISPCTX_CAPITALIZATION_FOR_BEGINNING_OF_SENTENCE, status);
        return format;
    };
    return text(cached("relativeLongDateAndShortTime." + identifier, make), date);
}

namespace {

/// In a pattern, as it stands.
std::string quoted(std::string words) {
    for (std::size_t at = 0; (at = words.find('\'', at)) != words.npos; at += 2) words.insert(at, 1, '\'');
    return "'" + words + "' ";
}

std::string timePattern(const icu::Locale& locale) {
    const std::unique_ptr<icu::DateFormat> format(icu::DateFormat::createTimeInstance(icu::DateFormat::kShort, locale));
    const auto* simple = dynamic_cast<const icu::SimpleDateFormat*>(format.get());
    UnicodeString pattern;
    if (simple) simple->toPattern(pattern);
    return pattern.indexOf(u'a') >= 0 ? "h:mm a" : "HH:mm";
}

std::string datePattern() { return "MMM d, yyyy " + quoted(L10n::Antivirus::antivirusHistoryDateFormatConnection()); }

} // namespace

std::string formattedRelativeDateTime(Date date, const std::optional<std::string>& identifier,
                                      const platform::Clock& clock) {
    const std::int64_t daysAgo = dayNumber(clock.date()) - dayNumber(date);
    const std::string day = daysAgo == 0   ? quoted(L10n::Antivirus::antivirusHistoryTodayDateFormat())
                            : daysAgo == 1 ? quoted(L10n::Antivirus::antivirusHistoryYesterdayDateFormat())
                                           : datePattern();
    return text(day + timePattern(locale(identifier)), locale(identifier), date);
}

std::string formattedDateTime(Date date) {
    return text(datePattern() + timePattern(icu::Locale::getDefault()), icu::Locale::getDefault(), date);
}

std::string formatTime(int hours, int minutes) {
    const std::unique_ptr<icu::DateFormat> format(icu::DateFormat::createTimeInstance(icu::DateFormat::kShort));
    if (format) format->setTimeZone(*icu::TimeZone::getGMT()); // every day has all times there
    const std::string time = text(format.get(), Date{hours * 3600.0 + minutes * 60.0});
    return time.empty() ? fmt::format("{:02}:{:02}", hours, minutes) : time;
}

std::string dateFormatFromTemplate(const std::string& fields, const std::optional<std::string>& identifier) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::DateTimePatternGenerator> generator(
        icu::DateTimePatternGenerator::createInstance(locale(identifier), status));
    return U_SUCCESS(status) ? utf8(generator->getBestPattern(UnicodeString::fromUTF8(fields), status)) : fields;
}

} // namespace kestovane::DateFormatters
