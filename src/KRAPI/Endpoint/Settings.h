/*
 * Declares the report of antivirus scans; either date may be missing, independently of the other.
 */
#pragma once

#include "KRAPI/Endpoint/Endpointable.h"

namespace kestovane::Endpoint::Settings {

Operation<> sendAntivirusScanInfo(const std::string& userId, const std::string& deviceId,
                                  std::optional<platform::Date> lastScanDate,
                                  std::optional<platform::Date> threatFoundDate);

} // namespace kestovane::Endpoint::Settings
