#pragma once
// Handled errors, messages and caught exceptions on their way to our crash reports.
//
//     CrashReport::log.error(error, {{"area", "login"}}, {{"attempt", 3}});
//
// Any thread may call.

#include "KRLog/Describe.h"

#include <exception>
#include <map>
#include <memory>

namespace kestovane {

/// What a report carries beside its subject.
struct CrashReportScope {
    std::map<std::string, std::string> tags{};
    std::map<std::string, LogValue> extra{};
};

enum class CrashReportLevel { debug, info, warning, error, fatal };

/// Takes the reports. The one that stands in until the application sets its own writes them to the diagnostic
/// log.
class CrashReporter {
public:
    virtual ~CrashReporter() = default;
    virtual void captureError(const platform::Error&, const CrashReportScope&);
    virtual void captureMessage(const std::string&, CrashReportLevel, const CrashReportScope&);
    virtual void captureException(const std::exception&, const CrashReportScope&);

    static std::shared_ptr<CrashReporter> shared();
    static void setShared(std::shared_ptr<CrashReporter>);
};

class CrashReportLogger {
    using Tags = std::map<std::string, std::string>;
    using Extra = std::map<std::string, LogValue>;

public:
    void error(const platform::Error& error, Tags tags = {}, Extra extra = {}) const {
        CrashReporter::shared()->captureError(error, {std::move(tags), std::move(extra)});
    }
    void message(const std::string& message, CrashReportLevel level, Tags tags = {}, Extra extra = {}) const {
        CrashReporter::shared()->captureMessage(message, level, {std::move(tags), std::move(extra)});
    }
    void exception(const std::exception& exception, Tags tags = {}, Extra extra = {}) const {
        CrashReporter::shared()->captureException(exception, {std::move(tags), std::move(extra)});
    }
};

namespace CrashReport {
inline constexpr CrashReportLogger log;
}

} // namespace kestovane
