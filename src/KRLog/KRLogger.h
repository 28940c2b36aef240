#pragma once
// The logger of the product's frameworks: each framework keeps one for its bundle.
//
//     KRLogger& securityLogger() {
//         static auto& logger = *new KRLogger(BundleUtils::framework("KRSecurity"));
//         return logger;
//     }
//     securityLogger().error("no item for " + account);
//     securityLogger().debug([&] { return costlyText(); }); // called only when the line is written
//
// Secrets are taken out of every message. Any thread may log. By default nothing is written: the levels start
// at `off`.

#include "KRLog/Describe.h"
#include "KRLog/LogMessage.h"
#include "platform/Bundle.h"

#include <memory>
#include <vector>

namespace kestovane {

class KRDDLogProxyProtocol;
class KRLogFilterProtocol;

/// A message that becomes text only when it is written: a describable value, or a function that makes one.
/// Only for parameters, as it refers to what it was given.
class LazyText {
public:
    template <Describable T>
    LazyText(const T& value)
        : source_(&value), text_([](const void* source) { return describe(*static_cast<const T*>(source)); }) {}
    template <std::invocable F>
    LazyText(const F& make)
        : source_(&make), text_([](const void* source) { return describe((*static_cast<const F*>(source))()); }) {}

    std::string operator()() const { return text_(source_); }

private:
    const void* source_;
    std::string (*text_)(const void*);
};

/// What else a message may carry. With `async` the line is handed over; without, it is written before the call
/// returns, and an error is then on the disk.
struct LogDetails {
    bool async = true;
    int context = 0;
    std::optional<platform::Property> tag{};
    std::optional<platform::Date> timestamp{}; // now, when absent
};

/// The levels of loggers that have none of their own. Both start at `off`; a change is told on standard output.
LogLevel defaultFileLogLevel();
LogLevel defaultConsoleLogLevel();
void setDefaultFileLogLevel(LogLevel);
void setDefaultConsoleLogLevel(LogLevel);

struct KRLoggerConfiguration {
    LogLevel fileLogLevel = defaultFileLogLevel();
    LogLevel consoleLogLevel = defaultConsoleLogLevel();
    friend bool operator==(const KRLoggerConfiguration&, const KRLoggerConfiguration&) = default;
};

/// Copies are the same logger.
class KRLogger {
    using Here = std::source_location;

public:
    /// Writes through the proxy that the frameworks share, at the default levels.
    explicit KRLogger(platform::Bundle);
    /// The same, with a new filter for all that write there; null for none.
    KRLogger(platform::Bundle, std::shared_ptr<KRLogFilterProtocol> logFilter);
    KRLogger(platform::Bundle bundle, std::nullptr_t)
        : KRLogger(std::move(bundle), std::shared_ptr<KRLogFilterProtocol>()) {}
    /// Levels that differ from the defaults become the logger's own; otherwise it follows the defaults.
    KRLogger(platform::Bundle, std::shared_ptr<KRDDLogProxyProtocol>, LogLevel fileLogLevel = defaultFileLogLevel(),
             LogLevel consoleLogLevel = defaultConsoleLogLevel());

    void error(const LazyText& message, const LogDetails& details = {.async = false},
               CallSite site = Here::current()) const {
        log(LogFlag::error, message, details, site);
    }
    void warning(const LazyText& message, const LogDetails& details = {}, CallSite site = Here::current()) const {
        log(LogFlag::warning, message, details, site);
    }
    void info(const LazyText& message, const LogDetails& details = {}, CallSite site = Here::current()) const {
        log(LogFlag::info, message, details, site);
    }
    void debug(const LazyText& message, const LogDetails& details = {}, CallSite site = Here::current()) const {
        log(LogFlag::debug, message, details, site);
    }
    void verbose(const LazyText& message, const LogDetails& details = {}, CallSite site = Here::current()) const {
        log(LogFlag::verbose, message, details, site);
    }
    void flush() const;

    /// The files of the frameworks' shared proxy.
    static std::optional<std::filesystem::path> currentLogFileURL();
    static std::vector<std::filesystem::path> sortedLogFileURLs();

    const platform::Bundle& bundle() const;
    std::string description() const; // the bundle's display name

    KRLoggerConfiguration configuration() const;
    /// Gives the logger levels of its own. A change is told on standard output, by the queue that this is
    /// called on; elsewhere it is not told.
    void setConfiguration(const KRLoggerConfiguration&) const;

    friend bool operator==(const KRLogger&, const KRLogger&) = default;

private:
    struct State;
    void log(LogFlag, const LazyText&, const LogDetails&, const CallSite&) const;
    std::string banner() const;
    void logBanner() const;
    std::shared_ptr<State> state_;
};

} // namespace kestovane
