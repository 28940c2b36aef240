#pragma once
// Developer diagnostics of the QUIC client on standard error, off unless VEXNORA_LOG_LEVEL asks for them.

#include <cstdint>
#include <fmt/chrono.h>
#include <fmt/format.h>
#include <string>

namespace engine::quic {

enum class LogLevel : std::uint8_t { Nothing, Error, Info, Debug };

/// A prefix and a level. Cheap to copy; lines may be written from any thread.
///
///     logger.Debugf("Skipping packet number {}", pn);
class Logger {
public:
    explicit Logger(LogLevel level = LogLevel::Nothing, std::string prefix = "")
        : prefix_(std::move(prefix)), level_(level) {}

    /// Ask this before building an expensive debug line.
    bool Debug() const { return level_ == LogLevel::Debug; }

    template <class... T>
    void Debugf(fmt::format_string<T...> format, T&&... values) const {
        if (Debug()) write(fmt::format(format, std::forward<T>(values)...));
    }
    template <class... T>
    void Infof(fmt::format_string<T...> format, T&&... values) const {
        if (level_ >= LogLevel::Info) write(fmt::format(format, std::forward<T>(values)...));
    }
    template <class... T>
    void Errorf(fmt::format_string<T...> format, T&&... values) const {
        if (level_ >= LogLevel::Error) write(fmt::format(format, std::forward<T>(values)...));
    }

    void SetLogLevel(LogLevel level) { level_ = level; }
    /// As strftime takes it; "" (the start) writes no time beyond the line's own.
    void SetLogTimeFormat(std::string format) { timeFormat_ = std::move(format); }
    /// Another logger whose lines also carry `prefix`.
    Logger WithPrefix(const std::string& prefix) const;

private:
    void write(const std::string& message) const;

    std::string prefix_;
    LogLevel level_;
    std::string timeFormat_;
};

/// The process's logger, at the level that the environment asked for at the start.
const Logger& defaultLogger();
/// The level for a value of VEXNORA_LOG_LEVEL; says so on standard error when it is none.
LogLevel readLoggingEnv(const char* value);

/// One line of the process's standard log: date, time and text on standard error.
void writeProcessLog(const std::string& text);

/// "1", "t", "T", "TRUE", "true" and "True", as the QUIC client's switches in the environment are read.
bool isTrueInEnvironment(const char* variable);

} // namespace engine::quic
