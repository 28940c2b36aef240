/*
 * Passes statistics records to a rolling file by way of the process's log writer queue. The
 * constructor makes the file log; without a shared container it stays null, and then records are
 * dropped, listings are empty and a flush does nothing.
 */
#include "KRLog/VPNStatsLogger.h"

#include "KRLog/DiagLog.h"
#include "KRLog/DiagLogFiles.h"
#include "KRLog/LogWriter.h"
#include "KRLog/SharedInstance.h"

namespace kestovane {

namespace fs = std::filesystem;

VPNStatsLogger::VPNStatsLogger(platform::Clock& clock) {
    if (auto container = DiagLog::sharedContainerDirectory())
        vpnStatsFileLog =
            makeFileLog(DiagLogFileKind::vpnStats, *container / "logs" / folderName(DiagLogFileKind::vpnStats), clock);
}

std::shared_ptr<VPNStatsLogger> VPNStatsLogger::shared() { return SharedInstance<VPNStatsLogger>::get(); }
void VPNStatsLogger::setShared(std::shared_ptr<VPNStatsLogger> log) {
    SharedInstance<VPNStatsLogger>::set(std::move(log));
}

void VPNStatsLogger::log(std::string message) {
    // The queue holds only a weak reference, so a record still waiting when the logger is released
    // is dropped. On this queue write() appends at once instead of queueing again, which keeps the
    // order of the calls.
    logWriter().async([weak = weak_from_this(), message = std::move(message)]() mutable {
        auto log = weak.lock();
        if (log && log->vpnStatsFileLog && log->isFileWritingAllowed()) log->vpnStatsFileLog->write(std::move(message));
    });
}

std::optional<fs::path> VPNStatsLogger::logsDirectory() const {
    if (!vpnStatsFileLog) return std::nullopt;
    return vpnStatsFileLog->directory().parent_path();
}

std::vector<fs::path> VPNStatsLogger::logFilePaths() const {
    if (!vpnStatsFileLog) return {};
    std::vector<fs::path> files = vpnStatsFileLog->sortedFiles();
    return {files.rbegin(), files.rend()};
}

void VPNStatsLogger::removeAllLogFiles() {
    std::error_code ignored;
    // This includes the open file: the next write sees that it has no link left and turns to
    // another.
    for (const fs::path& file : logFilePaths()) fs::remove(file, ignored);
}

void VPNStatsLogger::flushLogFiles() {
    if (vpnStatsFileLog) vpnStatsFileLog->flush();
}

} // namespace kestovane
