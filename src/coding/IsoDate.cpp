/*
 * Converts dates to ISO 8601 text and back through the C library's broken-down time, and lets
 * `Codec<IsoDate>` use both directions for JSON.
 */
#include "coding/IsoDate.h"

#include "coding/Json.h"

#include <cmath>
#include <ctime>

namespace coding {

std::string isoText(platform::Date date) {
    // NaN fails the comparison below and so becomes `latest`, too; the bounds keep the conversion
    // to `time_t` defined.
    constexpr double latest = 253402300799; // in the year 9999
    std::time_t seconds =
        date.secondsSince1970 < latest ? std::max(std::floor(date.secondsSince1970), -latest) : latest;
    std::tm parts{};
    gmtime_r(&seconds, &parts);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%SZ", &parts)};
}

std::optional<platform::Date> fromIsoText(std::string_view text) {
    const std::string whole(text);
    std::tm parts{};
    const char* end = strptime(whole.c_str(), "%Y-%m-%dT%H:%M:%S%z", &parts);
    if (end != whole.c_str() + whole.size()) return std::nullopt;
    // Taken before `timegm`, which may overwrite the field.
    const long offset = parts.tm_gmtoff;
    const platform::Date local{double(timegm(&parts))};
    // strptime takes "2024-2-31" as well.
    if (isoText(local).substr(0, 19) != whole.substr(0, 19)) return std::nullopt;
    // "10:20:30+02:00" is 7200 seconds ahead of UTC and becomes 08:20:30Z.
    return local + -double(offset);
}

Json Codec<IsoDate>::encode(const IsoDate& date) { return isoText(date); }

Result<IsoDate> Codec<IsoDate>::decode(const Json& json, const Path& path) {
    return decodeText<IsoDate>(json, path, fromIsoText, "not an ISO 8601 date");
}

} // namespace coding
