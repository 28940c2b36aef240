/*
 * Holds the levels of loggers and hands their messages to a proxy. Copies of a logger share one
 * State, so a change of levels through one copy shows in the others. On each message the proxy
 * gets the logger itself and asks it for its configuration, which falls back to the process-wide
 * defaults. Constructing a logger ends with a banner that takes the same path as other messages,
 * so it too is subject to the levels.
 */
#include "KRLog/KRLogger.h"

#include "BundleUtils/BundleUtils.h"
#include "KRLog/KRDDLogProxy.h"
#include "KRLog/KRLogFiles.h"
#include "platform/Queue.h"

#include <atomic>
#include <iostream>
#include <mutex>

namespace kestovane {

using platform::Bundle;

// MARK: levels

namespace {

std::atomic<LogLevel> defaultFileLevel = LogLevel::off;
std::atomic<LogLevel> defaultConsoleLevel = LogLevel::off;

// The line is composed before it is inserted, so it goes to the stream in one piece. Equal levels
// print nothing.
void tellChange(const std::string& subject, LogLevel from, LogLevel to) {
    if (from == to) return;
    std::cout << subject + " was changed from \"" + description(from) + "\" to \"" + description(to) + "\"\n"
              << std::flush;
}

} // namespace

LogLevel defaultFileLogLevel() { return defaultFileLevel; }
LogLevel defaultConsoleLogLevel() { return defaultConsoleLevel; }
void setDefaultFileLogLevel(LogLevel level) {
    // exchange() returns the level it replaced in the same step, so two threads setting it at once
    // each report the right former level.
    tellChange("Default file log level", defaultFileLevel.exchange(level), level);
}
void setDefaultConsoleLogLevel(LogLevel level) {
    tellChange("Default console log level", defaultConsoleLevel.exchange(level), level);
}

// MARK: logger

struct KRLogger::State {
    // Bundle and proxy are const and read without the mutex, which guards only the configuration.
    const Bundle bundle;
    const std::shared_ptr<KRDDLogProxyProtocol> proxy;

    std::mutex mutex;
    std::optional<KRLoggerConfiguration> configuration; // absent: follows the defaults
};

KRLogger::KRLogger(Bundle bundle) : KRLogger(std::move(bundle), KRDDLogProxy::frameworks()) {}

KRLogger::KRLogger(Bundle bundle, std::shared_ptr<KRDDLogProxyProtocol> proxy, LogLevel fileLogLevel,
                   LogLevel consoleLogLevel)
    : state_(std::make_shared<State>(std::move(bundle), std::move(proxy))) {
    KRLoggerConfiguration wanted{fileLogLevel, consoleLogLevel};
    // KRLoggerConfiguration() reads the current defaults. With both at `off`, asking for file
    // `off` and console `info` stores levels; asking for `off` twice stores none, and the logger
    // follows later changes of the defaults.
    if (wanted != KRLoggerConfiguration()) setConfiguration(wanted);
    logBanner();
}

namespace {

// The filter is in place before the delegated constructor logs its banner. It applies to every
// logger that writes through the shared proxy, not just the new one.
std::shared_ptr<KRDDLogProxy> frameworksProxy(std::shared_ptr<KRLogFilterProtocol> logFilter) {
    auto proxy = KRDDLogProxy::frameworks();
    proxy->setLogFilter(std::move(logFilter));
    return proxy;
}

} // namespace

KRLogger::KRLogger(Bundle bundle, std::shared_ptr<KRLogFilterProtocol> logFilter)
    : KRLogger(std::move(bundle), frameworksProxy(std::move(logFilter))) {}

std::optional<std::filesystem::path> KRLogger::currentLogFileURL() {
    return KRDDLogProxy::frameworks()->currentLogFilePath();
}
std::vector<std::filesystem::path> KRLogger::sortedLogFileURLs() {
    return KRDDLogProxy::frameworks()->sortedLogFilePaths();
}

const Bundle& KRLogger::bundle() const { return state_->bundle; }
std::string KRLogger::description() const { return bundleDisplayName(state_->bundle); }

KRLoggerConfiguration KRLogger::configuration() const {
    std::lock_guard guard(state_->mutex);
    return state_->configuration.value_or(KRLoggerConfiguration());
}

void KRLogger::setConfiguration(const KRLoggerConfiguration& wanted) const {
    // configuration() locks the same non-recursive mutex, so it must be called before the guard
    // below is taken.
    KRLoggerConfiguration old = configuration();
    {
        std::lock_guard guard(state_->mutex);
        state_->configuration = wanted;
    }
    // The levels are stored by now even when nothing differs: setting the very values of the
    // defaults still detaches the logger from them.
    if (old == wanted) return;
    // The closure holds copies only, so it can run after this logger is gone.
    platform::Queue::asyncOnCurrent([name = description(), old, wanted] {
        std::string subject = " log level for logger \"" + name + "\"";
        tellChange("File" + subject, old.fileLogLevel, wanted.fileLogLevel);
        tellChange("Console" + subject, old.consoleLogLevel, wanted.consoleLogLevel);
    });
}

void KRLogger::log(LogFlag flag, const LazyText& message, const LogDetails& details, const CallSite& site) const {
    state_->proxy->log(flag, message, details, site, *this);
}

void KRLogger::flush() const { state_->proxy->flush(); }

std::string KRLogger::banner() const {
    const Bundle& bundle = state_->bundle;
    bool isMain = bundle == Bundle::main();
    auto value = [&](const char* key) {
        auto found = bundle.info.find(key);
        return found == bundle.info.end() ? std::nullopt : std::optional(found->second);
    };
    std::string text = "New logger:";
    if (!bundle.info.empty()) {
        text += "\n\tBundle: " + description() + " ";
        if (auto version = value("CFBundleShortVersionString")) text += "v" + *version;
        // The build number, like the file below, is shown for the main bundle alone: "v1.2 (34)"
        // there, "v1.2" for a framework.
        if (auto build = value("CFBundleVersion"); build && isMain) text += " (" + *build + ")";
    }
    if (auto file = isMain ? state_->proxy->currentLogFilePath() : std::nullopt) text += "\n\tFile: " + file->native();
    KRLoggerConfiguration levels = configuration();
    // Qualified because the member description() hides the free function of that name.
    return text + "\n\tLevels: File: " + kestovane::description(levels.fileLogLevel) +
           ". Console: " + kestovane::description(levels.consoleLogLevel);
}

void KRLogger::logBanner() const {
    // The copied logger keeps the shared State alive when the banner is written later. The
    // banner's text is built only if the levels let info through.
    auto write = [logger = *this] { logger.log(LogFlag::info, [&] { return logger.banner(); }, {}, {"", ""}); };
    // The log's own logger may be made in the middle of making what it writes through.
    if (state_->bundle != BundleUtils::framework("KRLog"))
        write();
    else if (!platform::Queue::asyncOnCurrent(write))
        platform::Queue::main().async(write);
}

} // namespace kestovane
