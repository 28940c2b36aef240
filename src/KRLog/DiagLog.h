#pragma once
// The diagnostic log of every program of the product: one set of rolling files for each kind of line.
//
//     DiagLog::shared()->logTunnelEvent("Connected", DiagLogFlag::info, host);
//
// Any thread may log. A call only takes the time and hands its line to the log's own thread; it never waits
// and never fails. A program opens only the kinds that it writes: in a tunnel that is the tunnel's own kind,
// and lines of other kinds (`logInfo`, `logError`, `logEvent` and their like) are dropped there.
// Lines are written as they are, without redaction: pass no secrets.

#include "KRLog/Describe.h"
#include "KRLog/KRLogFilterProtocol.h"
#include "KRLog/LogMessage.h"
#include "KRLog/RollingFile.h"

#include <functional>
#include <memory>
#include <vector>

namespace kestovane {

/// The kinds of lines, each with files of its own.
enum class DiagnosticsLogType {
    application,
    api,
    appAntivirus,
    googleAnalytics,
    restricted,
    wireguard,
    dnsProxy,
    debug,
    events,
    tellun
};

/// What a line is about; stands at its head.
enum class DiagLogFlag { error, info, warning, appAction, parameterChange, api, analytics };

/// Must be owned by a shared pointer: lines that are still under way hold it weakly.
class DiagLog : public std::enable_shared_from_this<DiagLog> {
    using Here = std::source_location;
    using Kind = DiagnosticsLogType;
    using Flag = DiagLogFlag;
    using Path = std::filesystem::path;
    using Paths = std::vector<Path>;

public:
    /// Opens the kinds that belong to the running program.
    explicit DiagLog(platform::Clock& clock = platform::Clock::system());
    virtual ~DiagLog() = default;

    /// Made on first use. Tests may put another one in its place.
    static std::shared_ptr<DiagLog> shared();
    static void setShared(std::shared_ptr<DiagLog>);

    /// The folder that the programs of the application group share; nothing when the system gives none.
    static std::optional<Path> sharedContainerDirectory();

    // Set these before logging starts.
    std::function<bool()> isFileWritingAllowedClosure;
    std::shared_ptr<KRLogFilterProtocol> logFilter; // kept for the host application; not asked here
    bool isFileWritingAllowed() const { return !isFileWritingAllowedClosure || isFileWritingAllowedClosure(); }

    // MARK: writing
    //
    // Every entry is a name for `log` with a kind and a flag. `value` may be an error: its code and text then
    // follow the message.

    void logAppAction(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::application, std::move(message), Flag::appAction, std::move(value), site);
    }
    void logInfo(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::application, std::move(message), Flag::info, std::move(value), site);
    }
    void logWarning(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::application, std::move(message), Flag::warning, std::move(value), site);
    }
    void logError(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::application, std::move(message), Flag::error, std::move(value), site);
    }
    void logParameter(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::application, std::move(message), Flag::parameterChange, std::move(value), site);
    }
    void logEvent(std::string message, Flag flag, LogValue value = {}, std::optional<platform::Error> error = {},
                  CallSite site = Here::current()) {
        log(Kind::application, std::move(message), flag, std::move(value).with(std::move(error)), site);
    }
    void logApiEvent(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::api, std::move(message), Flag::api, std::move(value), site);
    }
    void logAppAntivirusEvent(std::string message, Flag flag, LogValue value = {},
                              std::optional<platform::Error> error = {}, CallSite site = Here::current()) {
        log(Kind::appAntivirus, std::move(message), flag, std::move(value).with(std::move(error)), site);
    }
    void logAnalyticsEvent(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::googleAnalytics, std::move(message), Flag::analytics, std::move(value), site);
    }
    void logEventsEvent(std::string message, LogValue value = {}, CallSite site = Here::current()) {
        log(Kind::events, std::move(message), Flag::analytics, std::move(value), site);
    }
    /// Writes nothing: restricted lines are only written by naming their kind to `log`.
    void logRestrictedEvent(const std::string&, const LogValue& = {}) {}

    /// To the kind of the running tunnel; outside a tunnel, to the application's.
    void logTunnelEvent(std::string message, Flag flag = Flag::info, LogValue value = {},
                        CallSite site = Here::current()) {
        log(tunnelKind_, std::move(message), flag, std::move(value), site);
    }
    void logWireguardEvent(std::string message, Flag flag = Flag::info, LogValue value = {},
                           CallSite site = Here::current()) {
        log(Kind::wireguard, std::move(message), flag, std::move(value), site);
    }
    /// May hold texts from outside, of a server say: whatever stands in them, they make one line.
    void logTellunEvent(const std::string& message, Flag flag = Flag::info, const LogValue& value = {},
                        CallSite site = Here::current()) {
        log(Kind::tellun, coding::printable(message), flag, value.printable(), site);
    }
    void logDNSProxyEvent(std::string message, Flag flag = Flag::info, LogValue value = {},
                          CallSite site = Here::current()) {
        log(Kind::dnsProxy, std::move(message), flag, std::move(value), site);
    }
    void logDebugEvent(std::string message, Flag flag = Flag::info, LogValue value = {},
                       CallSite site = Here::current()) {
        log(Kind::debug, std::move(message), flag, std::move(value), site);
    }

    virtual void log(Kind, std::string message, Flag = Flag::info, LogValue value = {},
                     CallSite site = Here::current());
    /// Takes every finished message, on the log's own thread. Tests override it to see what is logged.
    virtual void writeMessage(const LogMessage&, Kind);

    // MARK: files

    // The open kinds; null for the others.
    using FileLog = std::shared_ptr<RollingFile>;
    FileLog applicationFileLog, apiFileLog, appAntivirusLog, googleAnalyticsFileLog, restrictedFileLog,
        wireguardFileLog, tellunFileLog, dnsProxyFileLog, debugFileLog, eventsFileLog;

    /// The folder that holds the kinds' folders; nothing where the application's kind is not open.
    std::optional<Path> logsDirectory() const;
    std::optional<Path> wireGuardLogsDirectory() const { return tunnelLogsDirectory(Kind::wireguard); }
    std::optional<Path> tellunLogsDirectory() const { return tunnelLogsDirectory(Kind::tellun); }
    std::optional<Path> dnsProxyLogsDirectory() const { return tunnelLogsDirectory(Kind::dnsProxy); }

    /// The tunnels' files, also when another program writes them; in no order.
    Paths wireguardLogFilePaths() const { return tunnelLogFilePaths(Kind::wireguard); }
    Paths tellunLogFilePaths() const { return tunnelLogFilePaths(Kind::tellun); }
    Paths dnsProxyLogFilePaths() const { return tunnelLogFilePaths(Kind::dnsProxy); }
    /// Newest first; empty where the kind is not open.
    Paths applicationLogFilePaths() const { return logFilePaths(applicationFileLog); }
    Paths apiLogFilePaths() const { return logFilePaths(apiFileLog); }
    Paths appAntivirusFilePaths() const { return logFilePaths(appAntivirusLog); }
    Paths debugLogFilePaths() const { return logFilePaths(debugFileLog); }

    /// Nothing where the log is not open or has no file.
    static std::optional<Path> newestLogFileUrl(const FileLog&);
    std::optional<Path> restrictedLogUrl() const { return newestLogFileUrl(restrictedFileLog); }
    std::optional<Path> applicationLogUrl() const { return newestLogFileUrl(applicationFileLog); }
    std::optional<Path> apiLogUrl() const { return newestLogFileUrl(apiFileLog); }
    std::optional<Path> appAntivirusLogUrl() const { return newestLogFileUrl(appAntivirusLog); }
    std::optional<Path> googleAnalyticsLogUrl() const { return newestLogFileUrl(googleAnalyticsFileLog); }
    std::optional<Path> wireguardLogUrl() const { return newestLogFileUrl(wireguardFileLog); }
    std::optional<Path> tellunLogUrl() const { return newestLogFileUrl(tellunFileLog); }
    std::optional<Path> dnsProxyLogUrl() const { return newestLogFileUrl(dnsProxyFileLog); }
    std::optional<Path> debugLogUrl() const { return newestLogFileUrl(debugFileLog); }
    std::optional<Path> eventsLogUrl() const { return newestLogFileUrl(eventsFileLog); }

    /// Removing takes what can be removed, and names the rest on standard output.
    void removeGoogleAnalyticsLogFile() { removeLogFiles(googleAnalyticsFileLog); }
    void removeAllLogFiles();
    static void removeLogFiles(const FileLog&);

    /// Waits until the application's lines are on the disk. The kinds of tunnels and debugging are left out.
    void flushLogFiles();

private:
    static Paths logFilePaths(const FileLog&);
    std::optional<Path> tunnelLogsDirectory(Kind) const;
    Paths tunnelLogFilePaths(Kind) const;

    platform::Clock& clock_;
    Kind tunnelKind_;
};

} // namespace kestovane
