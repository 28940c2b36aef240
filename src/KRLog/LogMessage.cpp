/*
 * Turns a message's flag into the level it belongs to, and a level into the name that log lines
 * and notices show.
 */
#include "KRLog/LogMessage.h"

namespace kestovane {

LogLevel levelOf(LogFlag flag) {
    switch (flag) {
    case LogFlag::error: return LogLevel::error;
    case LogFlag::warning: return LogLevel::warning;
    case LogFlag::info: return LogLevel::info;
    case LogFlag::debug: return LogLevel::debug;
    case LogFlag::verbose: return LogLevel::verbose;
    }
    // Reached only by a value outside the enumerators; without a default case, compilers can warn
    // about an enumerator that was forgotten.
    return LogLevel::all;
}

std::string description(LogLevel level) {
    switch (level) {
    case LogLevel::off: return "Off";
    case LogLevel::error: return "Error";
    case LogLevel::warning: return "Warning";
    case LogLevel::info: return "Info";
    case LogLevel::debug: return "Debug";
    case LogLevel::verbose: return "Verbose";
    case LogLevel::all: return "All";
    }
    // A level without a name is shown by its number.
    return "LogLevel " + std::to_string(static_cast<std::uint32_t>(level));
}

} // namespace kestovane
