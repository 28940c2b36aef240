/*
 * Takes a framework message from a logger to the rolling file and the console. The logger's levels
 * are checked first, then the text is made and redacted, then the filter may drop it, and only
 * then are lines formatted, separately for each destination. File and console have their own
 * levels, so a message may reach just one of them.
 */
#include "KRLog/KRDDLogProxy.h"

#include "BundleUtils/BundleUtils.h"
#include "KRLog/KRLogFiles.h"
#include "KRLog/LogWriter.h"
#include "KRLog/Redaction.h"

#include <syslog.h>

namespace kestovane {

namespace fs = std::filesystem;
using platform::Bundle;

namespace {

// The text goes in as an argument of "%s", so percent signs in it are not read as a format. Debug
// and verbose share LOG_DEBUG.
void writeToSystemLog(LogFlag flag, const std::string& line) {
    int priority = flag == LogFlag::error     ? LOG_ERR
                   : flag == LogFlag::warning ? LOG_WARNING
                   : flag == LogFlag::info    ? LOG_INFO
                                              : LOG_DEBUG;
    ::syslog(LOG_USER | priority, "%s", line.c_str());
}

} // namespace

KRDDLogProxy::KRDDLogProxy(LogFilePolicy files, Console console, platform::Clock& clock)
    : clock_(clock), file_(std::move(files), clock), console_(std::move(console)) {}

std::shared_ptr<KRDDLogProxy> KRDDLogProxy::shared(const std::string& appGroup, const Bundle& bundle) {
    return std::make_shared<KRDDLogProxy>(frameworkLogFiles(appGroup, bundle), writeToSystemLog);
}

std::shared_ptr<KRDDLogProxy> KRDDLogProxy::frameworks() {
    static const auto& proxy = *new std::shared_ptr<KRDDLogProxy>( // never destroyed: anybody may log until the end
        shared(BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup(), Bundle::main()));
    return proxy;
}

std::optional<fs::path> KRDDLogProxy::currentLogFilePath() { return file_.currentFile(); }
std::vector<fs::path> KRDDLogProxy::sortedLogFilePaths() const { return file_.files(); }

void KRDDLogProxy::log(LogFlag flag, const LazyText& message, const LogDetails& details, const CallSite& site,
                       const KRLogger& logger) {
    KRLoggerConfiguration levels = logger.configuration();
    bool toFile = passes(flag, levels.fileLogLevel);
    bool toConsole = passes(flag, levels.consoleLogLevel);
    if (!toFile && !toConsole) return;

    // The text and the thread label are taken here, on the calling thread: LazyText only refers to
    // the caller's value, and the console line may be written after this call has returned.
    KRDDLogMessage finished{{.text = redacted(message()),
                             .flag = flag,
                             .site = site,
                             .timestamp = details.timestamp.value_or(clock_.date()),
                             .context = details.context,
                             .tag = details.tag},
                            logger,
                            currentThreadLabel()};
    // One loaded pointer serves both calls, so a filter set meanwhile cannot get shouldLog without
    // its prepare.
    if (auto filter = logFilter()) {
        filter->prepare(site.file);
        if (!filter->shouldLog(site.file)) return;
    }
    if (toFile) {
        file_.write(frameworkLine(finished, fileLogFormatterOptions), details.async);
        if (!details.async && flag == LogFlag::error) file_.flush();
    }
    if (toConsole) {
        // The closure owns copies of the console and the line, so an asynchronous write needs
        // neither this proxy nor the finished message.
        auto write = [console = console_, flag, line = frameworkLine(finished, consoleLogFormatterOptions)] {
            console(flag, line);
        };
        details.async ? void(logWriter().async(write)) : logWriter().sync(write);
    }
}

void KRDDLogProxy::flush() { file_.flush(); }

} // namespace kestovane
