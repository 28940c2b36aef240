#pragma once
// How the DNS-only tunnel reports. The engine's API layer supplies the function behind it.

#include <cstdint>
#include <fmt/format.h>
#include <functional>

namespace engine::dns_filter::log {

enum Level : int { LevelDebug = 0, LevelInfo = 1, LevelWarning = 2, LevelError = 3 };

/// Level, seconds since 1970, text. Called from several threads at once.
using MessageFunc = std::function<void(Level, std::int64_t, const std::string&)>;

class Logger {
public:
    explicit Logger(MessageFunc logFunc) : logFunc_(std::move(logFunc)) {}

    template <class... A>
    void LogDebug(fmt::format_string<A...> format, A&&... arguments) const {
        write(LevelDebug, format, fmt::make_format_args(arguments...));
    }
    template <class... A>
    void LogInfo(fmt::format_string<A...> format, A&&... arguments) const {
        write(LevelInfo, format, fmt::make_format_args(arguments...));
    }
    template <class... A>
    void LogWarning(fmt::format_string<A...> format, A&&... arguments) const {
        write(LevelWarning, format, fmt::make_format_args(arguments...));
    }
    template <class... A>
    void LogError(fmt::format_string<A...> format, A&&... arguments) const {
        write(LevelError, format, fmt::make_format_args(arguments...));
    }

private:
    void write(Level level, fmt::string_view format, fmt::format_args arguments) const;
    MessageFunc logFunc_;
};

} // namespace engine::dns_filter::log
