#pragma once

#include "coding/Record.h"
#include "platform/Clock.h"
#include "platform/Error.h"

#include <optional>

namespace kestovane {

/// "2024-05-01T10:20:30Z", also with a fraction of the second or an offset; nothing for any other form.
std::optional<platform::Date> getDateFromTimestamp(std::string_view);

/// A date whose JSON is such a text.
struct Timestamp : platform::Date {
    Timestamp() = default;
    Timestamp(platform::Date date) : Date(date) {}
};

} // namespace kestovane

template <>
struct coding::Codec<kestovane::Timestamp> {
    static Json encode(const kestovane::Timestamp&);
    static platform::Result<kestovane::Timestamp> decode(const Json&, const Path&);
};
