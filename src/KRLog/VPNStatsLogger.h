#pragma once

#include "KRLog/RollingFile.h"

#include <functional>

namespace kestovane {

/// Keeps statistics records for export, one text per line, in a rolling log beside the diagnostic ones. The
/// application writes to it; calls return at once, from any thread, and never fail.
class VPNStatsLogger : public std::enable_shared_from_this<VPNStatsLogger> {
public:
    explicit VPNStatsLogger(platform::Clock& clock = platform::Clock::system());
    virtual ~VPNStatsLogger() = default;

    /// Made on first use.
    static std::shared_ptr<VPNStatsLogger> shared();
    static void setShared(std::shared_ptr<VPNStatsLogger>);

    std::function<bool()> isFileWritingAllowedClosure; // set before logging starts
    bool isFileWritingAllowed() const { return !isFileWritingAllowedClosure || isFileWritingAllowedClosure(); }

    void log(std::string message);

    /// The folder of all logs; nothing when the log is not open.
    std::optional<std::filesystem::path> logsDirectory() const;
    /// Oldest first.
    std::vector<std::filesystem::path> logFilePaths() const;
    void removeAllLogFiles();
    void flushLogFiles();

    std::shared_ptr<RollingFile> vpnStatsFileLog; // null when there is no shared folder
};

} // namespace kestovane
