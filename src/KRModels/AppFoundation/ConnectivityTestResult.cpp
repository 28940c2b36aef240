/*
 * Stamps a new test report with its start time as text, and turns that text back into a date on
 * request.
 */
#include "KRModels/AppFoundation/ConnectivityTestResult.h"

#include "KRLog/LogDate.h"

namespace kestovane {

namespace {

// Used for both writing and reading: changing it makes start times stored in the old form
// unreadable.
constexpr std::string_view dateFormat = "yyyy-MM-dd HH:mm:ss";

} // namespace

ConnectivityTestResult::ConnectivityTestResult(std::string deviceId, std::string appVersion, std::string location,
                                               std::string connectionProtocol, KRVPNProtocol krVpnProtocol,
                                               const platform::Clock& clock)
    : deviceId(std::move(deviceId)), appVersion(std::move(appVersion)), location(std::move(location)),
      protocol(std::move(connectionProtocol)), krVpnProtocol(krVpnProtocol),
      testStartTime(logDate(clock.date(), dateFormat)) {}

std::optional<platform::Date> ConnectivityTestResult::getTestStartDate() const {
    // Each pattern letter stands for one digit, so a valid text has the pattern's 19 characters. A
    // default-made report has an empty one and gives nothing.
    return testStartTime.size() == dateFormat.size() ? findLogDate(testStartTime, dateFormat) : std::nullopt;
}

} // namespace kestovane
