#pragma once

#include "coding/Record.h"
#include "platform/Error.h"

#include <string>

namespace coding {

/// A value that is passed on as it came: its compact JSON text. For answers whose members nobody here reads.
struct RawJson {
    std::string text = "null";
    friend bool operator==(const RawJson&, const RawJson&) = default;
};

template <>
struct Codec<RawJson> {
    static Json encode(const RawJson&);
    static platform::Result<RawJson> decode(const Json&, const Path&);
};

} // namespace coding
