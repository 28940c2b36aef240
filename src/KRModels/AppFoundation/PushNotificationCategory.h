#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The notifications that the application shows on the device, by the identifiers that the system has for them.
CODING_ENUM(PushNotificationCategory, std::string_view, (unsecureNetwork, "kr-unsecure-network"),
            (disconnectedBecauseOfTrustedNetwork, "kr-disconnected-because-of-trusted-network"),
            (autoConnectConnected, "kr-auto-connect-connected"),
            (avScanCompletedWithThreats, "kr-av-scan-completed-threats"),
            (avScanCompletedSafe, "kr-av-scan-completed-safe"), (avOffline, "kr-av-offline"),
            (avScanMissed, "kr-av-scan-missed"), (avScanCancelled, "kr-av-scan-cancelled"),
            (realTimeResumed, "kr-real-time-resumed"), (realTimeUpgraded, "kr-real-time-upgraded"),
            (websiteBlocked, "kr-website-blocked"))

// "" when it has none.
std::string title(PushNotificationCategory);
std::string subtitle(PushNotificationCategory);
/// How long the next one of its kind is held back.
std::optional<std::int64_t> throttleSeconds(PushNotificationCategory);

} // namespace kestovane
