#pragma once
// Dates in log lines and in the names of log files, in the system's time zone.

#include "platform/Clock.h"

#include <optional>
#include <string>
#include <string_view>

namespace kestovane {

/// `format` is a pattern such as "yyyy-MM-dd HH:mm:ss.SSS Z": runs of y, M, d, H, m, s and S give numbers of
/// that many digits, Z the zone ("+0100"); all else stands for itself.
std::string logDate(platform::Date, std::string_view format);

/// The last date of that format in `text`; nothing when there is none.
std::optional<platform::Date> findLogDate(std::string_view text, std::string_view format);

} // namespace kestovane
