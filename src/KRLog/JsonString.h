#pragma once

#include "coding/Record.h"
#include "platform/Bytes.h"

#include <optional>
#include <string>

namespace kestovane {

/// JSON as log lines show it: one member per line, keys sorted. Nothing when the bytes hold no JSON object or
/// array, or the value is no object that JSON can write.
std::optional<std::string> jsonString(platform::ByteView);
std::optional<std::string> jsonString(const coding::Json& object);

} // namespace kestovane
