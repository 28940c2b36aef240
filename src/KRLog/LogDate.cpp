/*
 * Writes dates by a small pattern language and finds them again in text. Both directions use
 * field() to tie a letter to a member of std::tm, and offset() for the difference between that
 * member and the written number, so a new letter has to fit both. Dates are written and read in
 * local time.
 */
#include "KRLog/LogDate.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace kestovane {

namespace {

constexpr bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Pads with zeros but does not cut: 3 in two digits is "03", 2025 in two digits stays "2025".
void appendNumber(std::string& text, long number, std::size_t digits) {
    std::string plain = std::to_string(number);
    if (plain.size() < digits) text.append(digits - plain.size(), '0');
    text += plain;
}

/// The part of `time` that a pattern letter stands for; null for other letters.
int* field(std::tm& time, char letter) {
    switch (letter) {
    case 'y': return &time.tm_year;
    case 'M': return &time.tm_mon;
    case 'd': return &time.tm_mday;
    case 'H': return &time.tm_hour;
    case 'm': return &time.tm_min;
    case 's': return &time.tm_sec;
    default: return nullptr;
    }
}

/// What std::tm leaves off the number that people write.
constexpr int offset(char letter) { return letter == 'y' ? 1900 : letter == 'M' ? 1 : 0; }

} // namespace

std::string logDate(platform::Date date, std::string_view format) {
    // Rounding to whole milliseconds comes first, so seconds and fraction agree: 1.9996 gives
    // second 2 and "000", not second 1 and "1000". floor() keeps the fraction positive before
    // 1970: -0.5 becomes second -1 and 500.
    double milliseconds = std::round(date.secondsSince1970 * 1000);
    auto seconds = static_cast<std::time_t>(std::floor(milliseconds / 1000));
    std::tm time{};
    ::localtime_r(&seconds, &time);

    std::string text;
    for (std::size_t at = 0, length; at < format.size(); at += length) {
        char letter = format[at];
        for (length = 1; at + length < format.size() && format[at + length] == letter; ++length) {
        }
        if (int* number = field(time, letter)) {
            appendNumber(text, *number + offset(letter), length);
        } else if (letter == 'S') {
            appendNumber(text, static_cast<long>(milliseconds - 1000.0 * static_cast<double>(seconds)), 3);
        } else if (letter == 'Z') {
            // An offset of 19800 seconds is 330 minutes, 5 * 100 + 30, so "+0530". The sign is
            // added apart from the digits.
            long minutes = std::labs(time.tm_gmtoff) / 60;
            text += time.tm_gmtoff < 0 ? '-' : '+';
            appendNumber(text, minutes / 60 * 100 + minutes % 60, 4);
        } else {
            text.append(length, letter);
        }
    }
    return text;
}

std::optional<platform::Date> findLogDate(std::string_view text, std::string_view format) {
    // Slides a window as long as the format from the end of the text to its start, so the last
    // date wins. A text shorter than the format gives no window at all.
    for (std::size_t start = text.size() + 1; start-- > format.size();) {
        std::string_view candidate = text.substr(start - format.size(), format.size());
        std::tm time{};
        bool matches = true;
        for (std::size_t i = 0; i < format.size() && matches; ++i) {
            char letter = format[i];
            matches = isLetter(letter) ? isDigit(candidate[i]) : candidate[i] == letter;
            // Builds the number digit by digit: "2025" goes through 2, 20, 202. A value spoilt by
            // a character that is no digit is dropped with the window.
            if (int* number = field(time, letter)) *number = *number * 10 + (candidate[i] - '0');
        }
        if (!matches) continue;
        for (char letter : {'y', 'M'}) *field(time, letter) -= offset(letter);
        std::tm known = time; // as the calendar has it: "2024-13-45" is another day, in 2025
        ::timegm(&known);
        // A date that timegm() had to shift differs in some field and is refused. Checking in UTC
        // keeps summer time changes out of this comparison.
        if (!std::ranges::all_of(format, [&](char letter) {
                return !field(time, letter) || *field(time, letter) == *field(known, letter);
            }))
            continue;
        // -1 lets mktime() find out whether summer time applies on that day.
        time.tm_isdst = -1;
        return platform::Date{static_cast<double>(std::mktime(&time))};
    }
    return std::nullopt;
}

} // namespace kestovane
