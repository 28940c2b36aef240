#pragma once

#include <source_location>
#include <string_view>

namespace kestovane {

/// Where a log line comes from. Log calls take it by themselves; name one to log on behalf of other code:
///
///     DiagLog::shared()->logTellunEvent("Connected");
///     DiagLog::shared()->logTellunEvent("Connected", DiagLogFlag::info, {}, {"TunnelInterface", "acquire()"});
struct CallSite {
    std::string_view file; // texts of the program itself: they outlive every message
    std::string_view function;
    unsigned line = 0;

    CallSite(const std::source_location& place)
        : file(place.file_name()), function(place.function_name()), line(place.line()) {}
    CallSite(const char* file, const char* function, unsigned line = 0) : file(file), function(function), line(line) {}

    friend bool operator==(const CallSite&, const CallSite&) = default;
};

} // namespace kestovane
