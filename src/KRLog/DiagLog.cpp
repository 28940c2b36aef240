/*
 * Sorts log lines by kind into rolling files, and finds, lists and removes those files. The
 * constructor decides from the bundle identifier which kinds this program opens and in which base
 * folder; the pointers of the others stay null, and that null is what later drops their lines.
 * `log` takes the time and queues the rest on the writer, where the text is built, permission
 * asked and `writeMessage` called. Of the tables at the top, those of kinds and flags are indexed
 * by enum value.
 */
#include "KRLog/DiagLog.h"

#include "BundleUtils/BuildFlavour.h"
#include "BundleUtils/BundleUtils.h"
#include "KRLog/DiagLogFiles.h"
#include "KRLog/LogWriter.h"
#include "KRLog/SharedInstance.h"
#include "platform/store/Preferences.h"

#include <iostream>

namespace kestovane {

namespace fs = std::filesystem;
using Kind = DiagnosticsLogType;
using FileKind = DiagLogFileKind;

namespace {

struct KindRow {
    Kind kind;
    FileKind fileKind;
    DiagLog::FileLog DiagLog::* log;
};

/// In the order of `DiagnosticsLogType`.
constexpr KindRow kinds[] = {
    {Kind::application, FileKind::application, &DiagLog::applicationFileLog},
    {Kind::api, FileKind::api, &DiagLog::apiFileLog},
    {Kind::appAntivirus, FileKind::appAntivirus, &DiagLog::appAntivirusLog},
    {Kind::googleAnalytics, FileKind::googleAnalytics, &DiagLog::googleAnalyticsFileLog},
    {Kind::restricted, FileKind::restricted, &DiagLog::restrictedFileLog},
    {Kind::wireguard, FileKind::wireguard, &DiagLog::wireguardFileLog},
    {Kind::dnsProxy, FileKind::dnsProxy, &DiagLog::dnsProxyFileLog},
    {Kind::debug, FileKind::debug, &DiagLog::debugFileLog},
    {Kind::events, FileKind::events, &DiagLog::eventsFileLog},
    {Kind::tellun, FileKind::tellun, &DiagLog::tellunFileLog},
};
// Indexes without a check: a new kind needs its row at the same place as its enumerator.
const KindRow& row(Kind kind) { return kinds[static_cast<std::size_t>(kind)]; }

struct FlagRow {
    std::string_view label;
    LogFlag flag;
};
// In the order of `DiagLogFlag`, which indexes it. The last four differ in their labels only and
// count as info.
constexpr FlagRow flags[] = {
    {"Error⛔️", LogFlag::error},     {"Infoℹ️", LogFlag::info},      {"Warning🤲", LogFlag::warning},
    {"App action🎬", LogFlag::info}, {"Parameter⚙️", LogFlag::info}, {"API📩", LogFlag::info},
    {"Analytics📊", LogFlag::info},
};

/// The tunnels, told by the program's identifier; the first that fits counts.
struct TunnelRow {
    std::string_view identifierPart;
    Kind kind;
};
constexpr TunnelRow tunnels[] = {
    {"PacketTunnel-WireGuard", Kind::wireguard},
    {"PacketTunnel-Tellun", Kind::tellun},
    {"PacketTunnel-DNSProxy", Kind::dnsProxy},
};

bool identifierContains(std::string_view part) {
    // A program without an identifier matches nothing: it is neither antivirus nor tunnel.
    return platform::Bundle::main().identifier.value_or("").find(part) != std::string::npos;
}
bool isAntivirus() { return identifierContains(".Antivirus"); }

/// The running tunnel's kind; nothing outside a tunnel.
std::optional<Kind> runningTunnel() {
    for (const TunnelRow& tunnel : tunnels)
        if (identifierContains(tunnel.identifierPart)) return tunnel.kind;
    return std::nullopt;
}

// Folders are joined as texts: the two slashes in "logs//tellun" are what users and scripts know.
using Base = std::optional<std::string>;

/// Where the tunnels of the direct flavour write: outside any user's home.
constexpr const char* directTunnelBase = "/Library/Kestovane/logs/";

// The antivirus is asked for first, then a direct tunnel, then the shared container. With no base,
// no file is opened.
Base baseLogsPath() {
    if (isAntivirus()) {
        // Beside the folder of its updates.
        auto suite =
            platform::store::Preferences::suite(BundleUtils::teamIdentifierPrefix() + "com.kestovane.vpn.direct");
        auto stored = suite ? suite->get("avSysEx_updateFolderPath") : std::nullopt;
        const auto* folder = stored ? stored->as<std::string>() : nullptr;
        if (!folder) return std::nullopt;
        // Both /data/av/updates and /data/av/updates/ become /data/av: appending "" adds the slash
        // where it is lacking, the first parent takes it off and the second drops the folder.
        return (fs::path(*folder) / "").parent_path().parent_path().native(); // with a slash at its end or without
    }
    if (kDIRECT && runningTunnel()) return platform::folders::system(directTunnelBase).native();
    if (auto container = DiagLog::sharedContainerDirectory()) return (*container / "logs").native();
    return std::nullopt;
}

fs::path folder(const std::string& base, FileKind kind) {
    return base + (kind == FileKind::antivirus ? "" : "/" + std::string(folderName(kind)));
}

// "Connected" as info with the value eth0 gives "Infoℹ️|Connected [with value: eth0]|"; an error
// of code 5 puts ".Code: 5. Error: " and its text before the value.
std::string messageText(DiagLogFlag flag, const std::string& message, const LogValue& value) {
    std::string text(flags[static_cast<std::size_t>(flag)].label);
    text += "|" + message;
    if (const auto& error = value.error())
        text += ".Code: " + std::to_string(error->code()) + ". Error: " + error->text();
    // A value that reads "()" is left out like an absent one.
    if (const auto& shown = value.text(); shown && *shown != "()") text += " [with value: " + *shown + "]";
    return text + "|";
}

void remove(const std::vector<fs::path>& files) {
    for (const fs::path& file : files) {
        std::error_code error;
        // A file that is already gone gives false without an error, and passes silently.
        if (!fs::remove(file, error) && error)
            std::cout << "Can't remove file at url: " << file.native() << " with error:  " << error.message()
                      << std::endl;
    }
}

} // namespace

// MARK: opening

std::shared_ptr<DiagLog> DiagLog::shared() { return SharedInstance<DiagLog>::get(); }
void DiagLog::setShared(std::shared_ptr<DiagLog> log) { SharedInstance<DiagLog>::set(std::move(log)); }

std::optional<fs::path> DiagLog::sharedContainerDirectory() {
    return platform::folders::groupContainer(BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup());
}

DiagLog::DiagLog(platform::Clock& clock) : clock_(clock), tunnelKind_(runningTunnel().value_or(Kind::application)) {
    Base base = baseLogsPath();
    if (!base) return;
    auto open = [&](FileKind kind) { return makeFileLog(kind, folder(*base, kind), clock); };
    // The antivirus opens a single log, in the application's place, with its files directly in the
    // base folder.
    if (isAntivirus()) {
        applicationFileLog = open(FileKind::antivirus);
        return;
    }
    std::optional<Kind> only = runningTunnel();
    for (const KindRow& row : kinds)
        if (!only || row.kind == *only) this->*row.log = open(row.fileKind);
}

// MARK: writing

void DiagLog::log(Kind kind, std::string message, DiagLogFlag flag, LogValue value, CallSite site) {
    // The time is taken here, so a wait in the queue doesn't shift it. The weak pointer keeps
    // queued lines from prolonging the log's life: once it is gone they are dropped, as are all
    // lines of a log that no shared pointer owns.
    logWriter().async([weak = weak_from_this(), kind, message = std::move(message), flag, value = std::move(value),
                       site, date = clock_.date()] {
        auto log = weak.lock();
        if (!log) return;
        LogMessage finished{
            messageText(flag, message, value), flags[static_cast<std::size_t>(flag)].flag, site, date, 0, {}};
        // Asked for each line on the writer's thread, so the closure must bear being called there.
        if (log->isFileWritingAllowed()) log->writeMessage(finished, kind);
    });
}

void DiagLog::writeMessage(const LogMessage& message, Kind kind) {
    if (const FileLog& log = this->*row(kind).log) log->write(diagnosticsLine(message));
}

// MARK: files

std::optional<fs::path> DiagLog::logsDirectory() const {
    if (!applicationFileLog) return std::nullopt;
    return applicationFileLog->directory().parent_path();
}

std::optional<fs::path> DiagLog::tunnelLogsDirectory(Kind kind) const {
    // Outside the direct flavour this is the folder above the kinds' folders, not the tunnel's
    // own.
    if (!kDIRECT) return logsDirectory();
    return folder(platform::folders::system(directTunnelBase).native(), row(kind).fileKind);
}

DiagLog::Paths DiagLog::tunnelLogFilePaths(Kind kind) const {
    Base base = kDIRECT ? Base(platform::folders::system(directTunnelBase).native()) : baseLogsPath();
    if (!base) return {};
    Paths found;
    std::error_code error;
    // Lists the disk, not an open log, so another program's files are found too. Errors don't
    // throw: a missing folder gives an empty list, a failure midway the files found so far.
    for (fs::directory_iterator entry(folder(*base, row(kind).fileKind), error), end; !error && entry != end;
         entry.increment(error))
        if (entry->path().extension() == ".log") found.push_back(entry->path());
    return found;
}

DiagLog::Paths DiagLog::logFilePaths(const FileLog& log) { return log ? log->sortedFiles() : Paths(); }

std::optional<fs::path> DiagLog::newestLogFileUrl(const FileLog& log) {
    Paths files = logFilePaths(log);
    if (files.empty()) return std::nullopt;
    return files.front();
}

void DiagLog::removeLogFiles(const FileLog& log) { remove(logFilePaths(log)); }

void DiagLog::removeAllLogFiles() {
    // First the logs open here, then the tunnels' folders as they are on disk; what the first pass
    // removed no longer shows up in the second.
    for (const KindRow& row : kinds) removeLogFiles(this->*row.log);
    // The tunnels may write elsewhere, as programs of their own.
    for (const TunnelRow& tunnel : tunnels) remove(tunnelLogFilePaths(tunnel.kind));
}

// The list holds copies of the shared pointers; a kind that isn't open is null and passed over.
void DiagLog::flushLogFiles() {
    for (const FileLog& log :
         {applicationFileLog, apiFileLog, appAntivirusLog, googleAnalyticsFileLog, restrictedFileLog, eventsFileLog})
        if (log) log->flush();
}

} // namespace kestovane
