#pragma once
// Where framework loggers send their messages: a rolling file and the system's log.

#include "KRLog/KRLogFilterProtocol.h"
#include "KRLog/KRLogger.h"
#include "KRLog/RollingFile.h"
#include "platform/Published.h"

#include <functional>

namespace kestovane {

class KRDDLogProxyProtocol {
public:
    virtual ~KRDDLogProxyProtocol() = default;

    virtual std::optional<std::filesystem::path> currentLogFilePath() = 0;
    virtual std::vector<std::filesystem::path> sortedLogFilePaths() const = 0;
    /// Turns `message` into text only when the logger's levels let the flag through.
    virtual void log(LogFlag, const LazyText& message, const LogDetails&, const CallSite&, const KRLogger&) = 0;
    virtual void flush() = 0;
};

class KRDDLogProxy : public KRDDLogProxyProtocol {
public:
    using Console = std::function<void(LogFlag, const std::string& line)>;

    explicit KRDDLogProxy(LogFilePolicy, Console, platform::Clock& clock = platform::Clock::system());

    /// A new proxy for the files of `bundle` in the app group's folder, and the system's log.
    static std::shared_ptr<KRDDLogProxy> shared(const std::string& appGroup, const platform::Bundle& bundle);
    /// The one that the frameworks share: the application group's files of the running program.
    static std::shared_ptr<KRDDLogProxy> frameworks();

    /// Null lets every message through. It can be replaced at any time.
    std::shared_ptr<KRLogFilterProtocol> logFilter() const { return logFilter_.load(); }
    void setLogFilter(std::shared_ptr<KRLogFilterProtocol> filter) { logFilter_.store(std::move(filter)); }

    std::optional<std::filesystem::path> currentLogFilePath() override;
    /// Despite the name, in the folder's order.
    std::vector<std::filesystem::path> sortedLogFilePaths() const override;
    void log(LogFlag, const LazyText& message, const LogDetails&, const CallSite&, const KRLogger&) override;
    void flush() override;

private:
    platform::Published<KRLogFilterProtocol> logFilter_;
    platform::Clock& clock_;
    RollingFile file_;
    Console console_;
};

} // namespace kestovane
