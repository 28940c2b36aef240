#include "engine/quic/wire/Logger.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <ctime>
#include <string_view>
#include <unistd.h>

namespace engine::quic {

namespace {

std::string formattedNow(const std::string& format) {
    std::time_t now = std::time(nullptr);
    std::tm parts{};
    localtime_r(&now, &parts);
    return fmt::format(fmt::runtime("{:" + format + "}"), parts);
}

} // namespace

Logger Logger::WithPrefix(const std::string& prefix) const {
    Logger logger = *this;
    logger.prefix_ = prefix_.empty() ? prefix : prefix_ + " " + prefix;
    return logger;
}

void Logger::write(const std::string& message) const {
    std::string line;
    if (!timeFormat_.empty()) line += formattedNow(timeFormat_) + " ";
    if (!prefix_.empty()) line += prefix_ + " ";
    writeProcessLog(line + message);
}

const Logger& defaultLogger() {
    // Never destroyed: connections may still say goodbye while the process ends.
    static const Logger& logger = *new Logger(readLoggingEnv(std::getenv("VEXNORA_LOG_LEVEL")));
    return logger;
}

namespace {
// A level that doesn't exist shows when the process starts, not with the first connection.
[[maybe_unused]] const Logger& readAtStart = defaultLogger();
} // namespace

LogLevel readLoggingEnv(const char* value) {
    std::string level = value ? value : "";
    std::transform(level.begin(), level.end(), level.begin(), [](unsigned char c) { return std::tolower(c); });
    if (level.empty()) return LogLevel::Nothing;
    if (level == "error") return LogLevel::Error;
    if (level == "info") return LogLevel::Info;
    if (level == "debug") return LogLevel::Debug;
    std::fputs("invalid vexnora log level, see docs/installation.md, \"QUIC diagnostics\"\n", stderr);
    return LogLevel::Nothing;
}

void writeProcessLog(const std::string& text) {
    std::string line = formattedNow("%Y/%m/%d %H:%M:%S") + " " + text + "\n";
    // One call, so that lines of several threads don't mix. Diagnostics that can't be written are lost.
    [[maybe_unused]] auto written = ::write(STDERR_FILENO, line.data(), line.size());
}

bool isTrueInEnvironment(const char* variable) {
    constexpr std::array<std::string_view, 6> texts{"1", "t", "T", "TRUE", "true", "True"};
    const char* value = std::getenv(variable);
    return value && std::find(texts.begin(), texts.end(), value) != texts.end();
}

} // namespace engine::quic
