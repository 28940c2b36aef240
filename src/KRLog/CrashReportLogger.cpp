/*
 * Turns handled errors, messages and exceptions into lines of the diagnostic log. Each capture
 * method picks a subject and a flag, and `writeReport` joins them with the scope into one event of
 * the application's kind, so a tunnel drops it.
 */
#include "KRLog/CrashReportLogger.h"

#include "KRLog/DiagLog.h"
#include "KRLog/SharedInstance.h"

namespace kestovane {

namespace {

void writeReport(DiagLogFlag flag, const std::string& subject, const CrashReportScope& scope) {
    std::string details;
    for (const auto& [key, value] : scope.tags) details += "#" + key + "=" + value + " ";
    // Tag area=login and extra attempt=3 give "#area=login attempt=3"; where a value holds an
    // error, the error's text is shown.
    for (const auto& [key, value] : scope.extra)
        details += key + "=" + (value.error() ? value.error()->text() : value.text().value_or("")) + " ";
    if (details.ends_with(' ')) details.pop_back();
    DiagLog::shared()->logEvent("Report: " + subject, flag, details.empty() ? LogValue() : LogValue(details));
}

} // namespace

void CrashReporter::captureError(const platform::Error& error, const CrashReportScope& scope) {
    writeReport(DiagLogFlag::error, error.text(), scope);
}

void CrashReporter::captureMessage(const std::string& message, CrashReportLevel level, const CrashReportScope& scope) {
    // The comparison relies on the order of the levels: `fatal` counts as an error, `debug` as
    // info.
    writeReport(level >= CrashReportLevel::error     ? DiagLogFlag::error
                : level == CrashReportLevel::warning ? DiagLogFlag::warning
                                                     : DiagLogFlag::info,
                message, scope);
}

void CrashReporter::captureException(const std::exception& exception, const CrashReportScope& scope) {
    writeReport(DiagLogFlag::error, exception.what(), scope);
}

std::shared_ptr<CrashReporter> CrashReporter::shared() { return SharedInstance<CrashReporter>::get(); }
void CrashReporter::setShared(std::shared_ptr<CrashReporter> reporter) {
    SharedInstance<CrashReporter>::set(std::move(reporter));
}

} // namespace kestovane
