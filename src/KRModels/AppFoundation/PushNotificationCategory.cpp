/*
 * Maps each notification category to its localized title and subtitle and to a throttle interval.
 * The functions keep no state and depend on the category alone. A text that a category lacks comes
 * back as an empty string, which callers have to expect.
 */
#include "KRModels/AppFoundation/PushNotificationCategory.h"

#include "Localizations/Antivirus.h"
#include "Localizations/Connection.h"

namespace kestovane {

using enum PushNotificationCategory;

std::string title(PushNotificationCategory category) {
    switch (category) {
    case unsecureNetwork: return L10n::Connection::notificationUnsecureNetworkTitle();
    case avScanCompletedWithThreats: return L10n::Antivirus::notificationScanCompletedThreatsTitle();
    case avScanCompletedSafe: return L10n::Antivirus::notificationScanCompletedSafeTitle();
    case avOffline: return L10n::Antivirus::notificationOfflineTitle();
    case avScanMissed: return L10n::Antivirus::notificationScanMissedTitle();
    case avScanCancelled: return L10n::Antivirus::notificationScanCancelledTitle();
    case realTimeResumed: return L10n::Antivirus::notificationsRealTimeResumedTitle();
    case realTimeUpgraded: return L10n::Antivirus::notificationRealTimeUpgradedTitle();
    // These three have no title; the first two still have a subtitle, while websiteBlocked has
    // neither.
    case disconnectedBecauseOfTrustedNetwork:
    case autoConnectConnected:
    case websiteBlocked: break;
    }
    // Also reached by a value outside the enumerators. The switch has no default, so a compiler
    // can warn when a new category is left out.
    return "";
}

std::string subtitle(PushNotificationCategory category) {
    switch (category) {
    case unsecureNetwork: return L10n::Connection::notificationUnsecureNetworkSubtitle();
    case disconnectedBecauseOfTrustedNetwork: return L10n::Connection::notificationTrustedNetworkDisconnectSubtitle();
    case autoConnectConnected: return L10n::Connection::notificationAutoConnectedSubtitle();
    case avScanCompletedWithThreats: return L10n::Antivirus::notificationScanCompletedThreatsSubtitle();
    case avScanCompletedSafe: return L10n::Antivirus::notificationScanCompletedSafeSubtitle();
    case avOffline: return L10n::Antivirus::notificationOfflineSubtitle();
    case avScanMissed: return L10n::Antivirus::notificationScanMissedSubtitle();
    case avScanCancelled: return L10n::Antivirus::notificationScanCancelledSubtitle();
    case realTimeResumed: return L10n::Antivirus::notificationsRealTimeResumedSubtitle();
    case realTimeUpgraded: return L10n::Antivirus::notificationRealTimeUpgradedSubtitle();
    case websiteBlocked: break;
    }
    return "";
}

// The optional is always filled: 10 for unsecureNetwork and 0, not an empty optional, for every
// other category.
std::optional<std::int64_t> throttleSeconds(PushNotificationCategory category) {
    return category == unsecureNetwork ? 10 : 0;
}

} // namespace kestovane
