#pragma once

#include "coding/Record.h"
#include "platform/Clock.h"
#include "platform/Error.h"

#include <optional>
#include <string>

namespace coding {

/// "2024-05-01T10:20:30Z": in UTC, to the second below.
std::string isoText(platform::Date);
/// Nothing for any other form; an offset such as "+02:00" may stand for the "Z".
std::optional<platform::Date> fromIsoText(std::string_view);

/// A date whose JSON is such a text, as in the records of the REST API.
struct IsoDate : platform::Date {
    IsoDate() = default;
    IsoDate(platform::Date date) : Date(date) {}
};

template <>
struct Codec<IsoDate> {
    static Json encode(const IsoDate&);
    static platform::Result<IsoDate> decode(const Json&, const Path&);
};

} // namespace coding
