/*
 * Builds the request that reports when a device was last scanned and when a threat was found.
 */
#include "KRAPI/Endpoint/Settings.h"

#include "KRAPI/Endpoint/JsonText.h"
#include "coding/IsoDate.h"

namespace kestovane::Endpoint {

Operation<> Settings::sendAntivirusScanInfo(const std::string& userId, const std::string& deviceId,
                                            std::optional<platform::Date> lastScanDate,
                                            std::optional<platform::Date> threatFoundDate) {
    // User and device are in every report. A date that is absent leaves its key out instead of
    // sending null, so a report without dates holds just these two.
    coding::Json body{{"userId", userId}, {"deviceId", deviceId}};
    if (lastScanDate) body["lastScanDate"] = coding::isoText(*lastScanDate);
    if (threatFoundDate) body["threatFoundDate"] = coding::isoText(*threatFoundDate);
    return {{.path = "/settings/antivirus/scan",
             .authorizationType = KRAPIAuthorizationTokenType::regular,
             .body = jsonData(body)}};
}

} // namespace kestovane::Endpoint
