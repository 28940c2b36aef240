/*
 * Reads ISO dates with or without a fraction of the second, and uses the same parser to decode the
 * JSON form of `Timestamp`.
 */
#include "KRModels/AppFoundation/Timestamp.h"

#include "coding/IsoDate.h"
#include "coding/Json.h"
#include "platform/Number.h"

#include <algorithm>

std::optional<platform::Date> kestovane::getDateFromTimestamp(std::string_view text) {
    // 19, the index right after the seconds, where a fraction would begin.
    constexpr std::size_t point = std::string_view("2024-05-01T10:20:30").size();
    if (text.size() <= point || text[point] != '.') return coding::fromIsoText(text);
    const std::size_t end = std::min(text.find_first_not_of("0123456789", point + 1), text.size());
    // In "2024-05-01T10:20:30.25Z" `end` is 22: "2024-05-01T10:20:30Z" is parsed without the
    // fraction, and 0.25 is added below.
    auto date = coding::fromIsoText(std::string(text.substr(0, point)).append(text.substr(end)));
    // A point without digits after it is refused.
    if (!date || end == point + 1) return std::nullopt;
    return *date + platform::numberIn<double>(text.substr(point, end - point)).value_or(0);
}

using kestovane::Timestamp;

coding::Json coding::Codec<Timestamp>::encode(const Timestamp& date) { return isoText(date); }

platform::Result<Timestamp> coding::Codec<Timestamp>::decode(const Json& json, const Path& path) {
    const std::string shown = json.is_string() ? json.get<std::string>() : "";
    return decodeText<Timestamp>(json, path, kestovane::getDateFromTimestamp, "Invalid date format: " + shown);
}
