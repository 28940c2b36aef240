#pragma once
// The files behind every log: lines go to the newest of a few files in a folder, and a new one is begun when
// that file is old or big enough. One thread writes all logs of the process.

#include "platform/Clock.h"

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace kestovane {

/// What sets one log's files apart from another's. A new file is called prefix, date, postfix:
/// "2025-03-01-101500-tellun.log". All files of the folder that begin with the prefix, hold a date and end in
/// ".log" count as this log's; others are never touched.
struct LogFilePolicy {
    std::filesystem::path directory;
    std::string prefix{};
    std::string dateFormat = "yyyy-MM-dd-HHmmss";
    std::string postfix = ".log";
    std::chrono::seconds rollingFrequency{86'400};
    std::uintmax_t maximumFileSize = 10'485'760;
    std::size_t maximumNumberOfLogFiles = 3; // and those that other processes write
};

/// Any thread may call. A file is only made when there is a line to write. After a restart, lines go on in
/// the newest file that is neither old nor full, and that no other process writes. What can't be written is dropped.
class RollingFile {
public:
    explicit RollingFile(LogFilePolicy, platform::Clock& clock = platform::Clock::system());

    const std::filesystem::path& directory() const;

    /// Adds `text` as a line. With `async`, returns at once; otherwise when the line is in the file, or after a second
    /// on a disk that hangs. Lines keep the order of the calls. Those handed over are written even if the log is
    /// released meanwhile.
    void write(std::string text, bool async = true);

    /// Waits until all lines handed over before are written, and the current file is on the disk; for a second at the
    /// most.
    void flush();

    /// The file that takes the next line; nothing when none can be opened.
    std::optional<std::filesystem::path> currentFile();
    /// In the folder's order.
    std::vector<std::filesystem::path> files() const;
    /// Newest first.
    std::vector<std::filesystem::path> sortedFiles() const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace kestovane
