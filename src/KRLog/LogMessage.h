#pragma once

#include "KRLog/CallSite.h"
#include "platform/Clock.h"
#include "platform/Property.h"

#include <cstdint>
#include <optional>
#include <string>

namespace kestovane {

/// The kind of a message, one bit each, and the mask of the kinds that a sink or logger lets through.
enum class LogFlag : std::uint32_t { error = 1, warning = 2, info = 4, debug = 8, verbose = 16 };
enum class LogLevel : std::uint32_t {
    off = 0,
    error = 1,
    warning = 3,
    info = 7,
    debug = 15,
    verbose = 31,
    all = 0xffff'ffff
};

constexpr bool passes(LogFlag flag, LogLevel level) {
    return (static_cast<std::uint32_t>(flag) & static_cast<std::uint32_t>(level)) != 0;
}
/// The lowest level that lets the flag through.
LogLevel levelOf(LogFlag);
/// "Info"; "LogLevel 2" for a mask without a name.
std::string description(LogLevel);

/// One message as the line formats read it.
struct LogMessage {
    std::string text;
    LogFlag flag = LogFlag::info;
    CallSite site;
    platform::Date timestamp{};
    int context = 0;
    std::optional<platform::Property> tag{};

    LogLevel level() const { return levelOf(flag); }
    friend bool operator==(const LogMessage&, const LogMessage&) = default;
};

} // namespace kestovane
