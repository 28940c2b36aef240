#pragma once
// The files of the frameworks' loggers: where they lie, what they are called and how a line looks.

#include "KRLog/KRLogger.h"
#include "KRLog/RollingFile.h"

namespace kestovane {

/// The bundle's name; without one, the last part of its identifier; "Unknown" without either.
std::string bundleDisplayName(const platform::Bundle&);

/// The folder of a bundle's framework logs in the app group's shared folder, or in the user's caches when the
/// system gives no such folder.
std::filesystem::path logsDirectory(const std::string& appGroup, const platform::Bundle&);

/// `parent`, and in it a folder named by the running program unless `parent` is its own already.
std::filesystem::path appDirectory(const std::filesystem::path& parent);

/// "Settings-2025-03-01.log" and so on.
LogFilePolicy frameworkLogFiles(const std::string& appGroup, const platform::Bundle&);

/// What a line shows beside its message, as bits.
enum class KRLoggingOptions : std::uint8_t {
    none = 0,
    date = 1,
    bundle = 2,
    level = 4,
    threadName = 8,
    fileName = 16,
    lineNumber = 32,
    functionName = 64
};
constexpr KRLoggingOptions operator|(KRLoggingOptions a, KRLoggingOptions b) {
    return static_cast<KRLoggingOptions>(static_cast<std::uint8_t>(a) | static_cast<std::uint8_t>(b));
}
constexpr bool contains(KRLoggingOptions set, KRLoggingOptions option) {
    return (static_cast<std::uint8_t>(set) & static_cast<std::uint8_t>(option)) != 0;
}

inline constexpr KRLoggingOptions consoleLogFormatterOptions =
    KRLoggingOptions::bundle | KRLoggingOptions::level | KRLoggingOptions::threadName;
inline constexpr KRLoggingOptions fileLogFormatterOptions = KRLoggingOptions::date | consoleLogFormatterOptions;

/// A framework's message, and the thread that it was logged on: a queue's label, or else the thread's name.
struct KRDDLogMessage : LogMessage {
    KRLogger logger;
    std::string thread; // "" for the main thread and queue
    friend bool operator==(const KRDDLogMessage&, const KRDDLogMessage&) = default;
};

/// "2025-03-01 10:15:00.123 +0100 [Settings] [Info] [worker] > text"
std::string frameworkLine(const KRDDLogMessage&, KRLoggingOptions);

/// What a line calls the calling thread.
std::string currentThreadLabel();

} // namespace kestovane
