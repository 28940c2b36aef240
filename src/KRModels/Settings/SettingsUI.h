/*
 * Binds what the windows remember to keys in the store that the constructor is given. As the
 * object is built, its rows run in order and register their keys with the base, plain ones for the
 * full clean to remove and those marked `kept` to be left alone. After that a row's reads and
 * writes go straight to the store, so several processes can work on the same values. The
 * onboarding screens can also be reached by number, through one lookup that the getter and the
 * setter share. Removing a key isn't reported to observers of values that can't be absent.
 */
#pragma once

#include "KRModels/AppFoundation/AppAppearanceTheme.h"
#include "KRModels/AppFoundation/Dates.h"
#include "KRModels/AppFoundation/PushNotificationCategory.h"
#include "KRModels/Settings/KRSettings.h"
#include "KRModels/features/ConnectionEventSource.h"
#include "KRModels/locations/ClusterListSortOption.h"
#include "KRModels/locations/KRClusterListFilter.h"
#include "KRModels/locations/LocationSelectionConfig.h"
#include "KRModels/locations/WidgetCluster.h"

namespace kestovane {

/// The tabs of the settings window.
CODING_ENUM(SettingsTab, int, (general, 0), (networks, 1), (features, 2), (account, 3), (updates, 4), (advanced, 5))

/// What the application's windows remember.
class KRSettings::UI : public SettingsNamespace {
    // Passed by address as a default, so `Setting` calls it at each read for as long as nothing is
    // stored. It has to stay a plain function, because the row holds only a function pointer.
    static platform::Date now() { return platform::Clock::system().date(); }

public:
    using SettingsTab = kestovane::SettingsTab;

    // With `keepsLastValue`, an observer of a plain value isn't told when its key is removed. If
    // `isSideBarVisible` was false and the interface's keys are cleaned, the observer still has
    // false while `get()` already gives true. Optional rows ignore this choice and do report
    // absence.
    explicit UI(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults), OnRemoval::keepsLastValue) {}

    Setting<bool> isOnboardingShownForFirstTime{*this, "ui_isOnboardingShownForFirstTime"};
    // `KRSettings::clean()` writes `locations` here rather than removing the key, so observers do
    // hear of that reset.
    Setting<KRClusterListFilter> clusterListFilter{*this, "ui_clusterListFilter"};
    Setting<ClusterListSortOption> clusterListSortOption{*this, "ui_clusterListSortOption",
                                                         ClusterListSortOption::byLoadAscending};
    // The key is also spelled out in `cleanFavouriteClustersIDs()`, so the two must stay the same.
    Setting<std::vector<platform::Uuid>> favouriteClustersIDs{*this, "ui_favouriteClustersIDs"};
    Setting<std::vector<LocationSelectionConfig>> favouriteClusters{*this, "ui_favouriteClusters"};
    Setting<std::optional<platform::Uuid>> appRatingID{*this, "ui_appRatingID"};
    Setting<std::optional<platform::Date>> appMigrationDate{*this, "ui_appMigrationDate"};
    Setting<bool> isTopConnectionCardViewExpanded{*this, "ui_isTopConnectionCardViewExpanded", true};
    // Reached by number as well, where screen 1 is index 0 and screen 5 is index 4. Another screen
    // needs its own case in `onboardingScreen()`, since an index of 5 would otherwise land on this
    // row.
    Setting<bool> isOnboardingScreen1ShownForFirstTime{*this, "ui_isOnboardingScreen1ShownForFirstTime"};
    Setting<bool> isOnboardingScreen2ShownForFirstTime{*this, "ui_isOnboardingScreen2ShownForFirstTime"};
    Setting<bool> isOnboardingScreen3ShownForFirstTime{*this, "ui_isOnboardingScreen3ShownForFirstTime"};
    Setting<bool> isOnboardingScreen4ShownForFirstTime{*this, "ui_isOnboardingScreen4ShownForFirstTime"};
    Setting<bool> isOnboardingScreen5ShownForFirstTime{*this, "ui_isOnboardingScreen5ShownForFirstTime"};
    Setting<bool> multihopIntroductoryAlertShowForFirstTime{*this, "ui_multihopIntroductoryAlertShowForFirstTime"};
    Setting<std::optional<platform::Date>> lastDiagnosticsSentDate{*this, "ui_lastDiagnosticsSentDate"};
    // No default is named, so absence reads as a value-initialised `Date`, not as `distantPast()`
    // or the present as in other rows.
    Setting<platform::Date> lastTimeAppRatingWasCalled{*this, "ui_lastTimeAppRatingWasCalled"};
    Setting<bool> isTransferredDataVisible{*this, "ui_isTransferredDataVisible", true};
    Setting<LocationListType> locationListType{*this, "ui_locationListType"};
    // Never absent for a reader: with nothing stored, or nothing that loads, it is "en_us".
    // `stored()` tells whether a language was really written.
    Setting<std::string> currentLanguage{*this, "ui_currentLanguage", "en_us"};
    // Counting with `modify` reads first and writes after, so two presses counted at once from
    // different threads or processes can add up to one.
    Setting<std::int64_t> connectButtonPresses{*this, "ui_connectButtonPresses"};
    Setting<AppAppearanceTheme> appearanceTheme{*this, "ui_appearanceTheme", AppAppearanceTheme::followSystem};
    // The default is the moment of reading. Write a date to pin it down; reading alone stores
    // nothing.
    Setting<platform::Date> pushPermissionDate{*this, "ui_pushPermissionDate", &now};
    Setting<bool> showPushPermissionDialog{*this, "ui_showPushPermissionDialog", true};
    Setting<bool> iterableFirstConnectionSent{*this, "ui_iterableFirstConnectionSent"};
    Setting<bool> iterableLoggedInEventSent{*this, "ui_iterableLoggedInEventSent"};
    Setting<std::optional<platform::Bytes>> iterableDeviceToken{*this, "ui_iterableDeviceToken"};
    Setting<bool> isIpRotatorDescriptionShown{*this, "ui_isIpRotatorDescriptionShown"};
    Setting<std::optional<platform::Date>> legacyWidgetWarningShownDate{*this, "ui_legacyWidgetWarningShownDate"};
    Setting<bool> lastConnectionDueToUnsafeNetwork{*this, "ui_lastConnectionDueToUnsafeNetwork"};
    Setting<bool> dontShowAgainUnsafeNetworkAlert{*this, "ui_dontShowAgainUnsafeNetworkAlert"};
    Setting<std::optional<PushNotificationCategory>> lastSentNotificationCategory{*this,
                                                                                  "ui_lastSentNotificationCategory"};
    Setting<bool> isAppleEmailHidden{*this, "ui_isAppleEmailHidden"};
    // A date far back when nothing is stored, so a check of the time since the last notification
    // finds a long gap.
    Setting<platform::Date> lastSentNotificationDate{*this, "ui_lastSentNotificationDate", distantPast()};
    Setting<std::vector<std::string>> connectionOnboardingSeenSteps{*this, "ui_connectionOnboardingSeenSteps"};
    Setting<std::optional<WidgetCluster>> selectedCluster{*this, "ui_selectedCluster"};
    Setting<std::vector<platform::Uuid>> topSuggestedClusterIDs{*this, "ui_topSuggestedClusterIDs"};
    // This and the next row speak of one network but are written one at a time, so a reader in
    // between can meet the new name with the old answer.
    Setting<std::optional<std::string>> lastAutoConnectWifiNetworkName{*this, "ui_lastAutoConnectWifiNetworkName"};
    // `get()` gives an optional: in a condition it tells whether there is an answer, and its
    // content whether that answer is yes.
    Setting<std::optional<bool>> lastAutoConnectWifiNetworkIsUnsecure{*this, "ui_lastAutoConnectWifiNetworkIsUnsecure"};
    Setting<bool> dedicatedIpIntroductoryShown{*this, "ui_dedicatedIpIntroductoryShown"};
    Setting<bool> isInvisibleOnLanChangedByUser{*this, "ui_isInvisibleOnLanChangedByUser"};
    Setting<bool> initialVpnConnection{*this, "ui_initialVpnConnection"};
    Setting<bool> shouldShowAlwaysStayProtected{*this, "ui_shouldShowAlwaysStayProtected", true};
    Setting<std::vector<std::string>> alwaysStayProtectedShownToWifiNames{*this,
                                                                          "ui_alwaysStayProtectedShownToWifiNames"};
    Setting<std::optional<platform::Date>> initialAppOpenDate{*this, "ui_initialAppOpenDate"};
    Setting<bool> appDidClose{*this, "ui_appDidClose"};
    Setting<bool> pauseSuggestionShown{*this, "ui_pauseSuggestionShown"};
    Setting<std::int64_t> connectionRatingDisconnectCount{*this, "ui_connectionRatingDisconnectCount"};
    Setting<bool> isConnectionRatingVisible{*this, "ui_isConnectionRatingVisible"};
    // One of the flags that `KRSettings::clean()` puts back to false for a user;
    // `shouldRefetchOrvIdConversationList` and `hasDismissedDedicatedIpPromo` are the others here.
    Setting<bool> orvantaIDPhoneSetupWasStarted{*this, "ui_orvantaIDPhoneSetupWasStarted"};
    Setting<bool> shouldShowChangeLocationAlert{*this, "ui_shouldShowChangeLocationAlert", true};
    // On from the start, while the dots of the two segments below begin off; each is a value of
    // its own, and clearing one leaves the others.
    Setting<bool> shouldShowRedDotOrvIDTab{*this, "ui_shouldShowRedDotOrvIDTab", true};
    Setting<bool> shouldShowRedDotOrvIDPhoneSegment{*this, "ui_shouldShowRedDotOrvIDPhoneSegment"};
    Setting<bool> shouldShowRedDotOrvIDEmailSegment{*this, "ui_shouldShowRedDotOrvIDEmailSegment"};
    Setting<bool> orvIdPhoneSetupFlowHasBeenShown{*this, "ui_orvIdPhoneSetupFlowHasBeenShown"};
    Setting<bool> shouldRefetchOrvIdConversationList{*this, "ui_shouldRefetchOrvIdConversationList"};
    // A set, so marking a conversation twice keeps one entry. To take one out, `modify` rewrites
    // the whole set, and of two changes at once the later write wins.
    Setting<std::set<std::string>> conversationsRequiringMessagesReload{*this,
                                                                        "ui_conversationsRequiringMessagesReload"};
    Setting<bool> searchWidgetWasOpened{*this, "ui_searchWidgetWasOpened"};
    Setting<AppSection> selectedAppSection{*this, "ui_selectedAppSection"};
    Setting<bool> vpnWidgetWasOpened{*this, "ui_vpnWidgetWasOpened"};
    Setting<bool> isContactPermissionGiven{*this, "ui_isContactPermissionGiven"};
    Setting<bool> isNewOrvNumberFeatureAvailable{*this, "ui_isNewOrvNumberFeatureAvailable"};
    Setting<bool> shouldShowTarnwellPromotion{*this, "ui_shouldShowTarnwellPromotion", true};
    Setting<bool> hasSeenTarnwellExplanation{*this, "ui_hasSeenTarnwellExplanation"};
    Setting<bool> hasSeenSafariExtensionSetupIntro{*this, "ui_hasSeenSafariExtensionSetupIntro"};
    Setting<std::optional<std::string>> debug_forcedSafariExtensionSetupFlow{*this,
                                                                             "ui_debug_forcedSafariExtensionSetupFlow"};
    // Three answers: absent, false and true. Only absence leaves nothing forced; a forced false is
    // still a choice.
    Setting<std::optional<bool>> debug_forcedSafariExtensionEnabledState{*this,
                                                                         "ui_debug_forcedSafariExtensionEnabledState"};
    Setting<std::optional<bool>> isSafariExtensionEnabled{*this, "ui_isSafariExtensionEnabled"};
    Setting<bool> shouldShowHomeRefreshNotification{*this, "ui_shouldShowHomeRefreshNotification", true};
    Setting<bool> hasAcknowledgedIPRotatorUnavailable{*this, "ui_hasAcknowledgedIPRotatorUnavailable"};
    Setting<bool> hasDismissedDedicatedIpPromo{*this, "ui_hasDismissedDedicatedIpPromo"};
    Setting<bool> shouldShowWebContentBlockerIntroNotification{*this, "ui_shouldShowWebContentBlockerIntroNotification",
                                                               true};
    Setting<bool> messageProtectionTurnedOn{*this, "ui_messageProtectionTurnedOn"};
    Setting<std::optional<platform::Date>> homeScreenFirstSeenDate{*this, "ui_homeScreenFirstSeenDate"};
    Setting<std::optional<platform::Date>> homeSurveyBannerShownDate{*this, "ui_homeSurveyBannerShownDate"};
    Setting<bool> homeSurveyBannerDismissed{*this, "ui_homeSurveyBannerDismissed"};
    Setting<bool> isSideBarVisible{*this, "ui_isSideBarVisible", true};
    // Starts as `general`, the tab numbered 0; giving 0 to another tab would change what an unset
    // value means.
    Setting<SettingsTab> settingsTab{*this, "ui_settingsTab"};
    Setting<bool> isOltremarkSwitchVisible{*this, "ui_isOltremarkSwitchVisible"};
    // The key has no "is", unlike the member. Bringing the two in line would leave the stored
    // value behind under the old key.
    Setting<bool> isDockIconVisible{*this, "ui_dockIconVisible"};
    Setting<bool> isDockUpdateShown{*this, "ui_isDockUpdateShown"};
    Setting<bool> isKillSwitchInitialDialogShown{*this, "ui_isKillSwitchInitialDialogShown"};
    Setting<bool> isStatusBarMode{*this, "ui_isStatusBarMode"};
    Setting<bool> isFullNavigationVisible{*this, "ui_isFullNavigationVisible", true};
    Setting<bool> isFirstScanShown{*this, "ui_isFirstScanShown"};
    Setting<bool> isAntivirusNewDashboardAlertShown{*this, "ui_isAntivirusNewDashboardAlertShown"};
    // Not the value of `antivirusSystemExtension.realTimeEnabled`: the keys differ, so whoever
    // wants both changed must write both.
    Setting<bool> realTimeEnabled{*this, "ui_realTimeEnabled"};
    Setting<bool> didShowRealTimeStuckAlert{*this, "ui_didShowRealTimeStuckAlert"};
    Setting<bool> antivirusManualOrScheduledScanBegan{*this, "ui_antivirusManualOrScheduledScanBegan"};
    Setting<bool> finderSyncEnabledOnLaunch{*this, "ui_finderSyncEnabledOnLaunch"};
    Setting<bool> ransomwareShieldEnabled{*this, "ui_ransomwareShieldEnabled"};
    Setting<bool> webcamProtectionEnabled{*this, "ui_webcamProtectionEnabled"};
    Setting<bool> hideRestartAppAlert{*this, "ui_hideRestartAppAlert"};
    Setting<std::optional<platform::Date>> lastTimeWebcamFeedbackAsked{*this, "ui_lastTimeWebcamFeedbackAsked"};
    Setting<bool> autoDeleteIntroDialogShown{*this, "ui_autoDeleteIntroDialogShown"};
    Setting<bool> autoDeleteQuarantineDialogShown{*this, "ui_autoDeleteQuarantineDialogShown"};
    Setting<bool> autoDeleteEnabled{*this, "ui_autoDeleteEnabled"};
    Setting<bool> webcamAddAppsAlertShown{*this, "ui_webcamAddAppsAlertShown"};
    Setting<bool> scheduledScanFeedbackAsked{*this, "ui_scheduledScanFeedbackAsked"};
    // Optional, so that no count at all differs from a count of 0.
    Setting<std::optional<std::int64_t>> activeScheduledScans{*this, "ui_activeScheduledScans"};
    Setting<bool> isLanguageRemovalModalShownForFirstTime{*this, "ui_isLanguageRemovalModalShownForFirstTime"};
    Setting<platform::Date> lastSentUnremovableMalwareEvent{*this, "ui_lastSentUnremovableMalwareEvent", distantPast()};
    Setting<platform::Date> lastTimeEndpointSecurityEventSent{*this, "ui_lastTimeEndpointSecurityEventSent",
                                                              distantPast()};
    Setting<platform::Date> lastTimeAntivirusFeedbackAsked{*this, "ui_lastTimeAntivirusFeedbackAsked", distantPast()};
    Setting<bool> quarantineFilesReviewed{*this, "ui_quarantineFilesReviewed"};
    // Removed by a full clean together with the quick scan's date, while `lastCompletedScan` below
    // stays, so that one can be present with both of these absent.
    Setting<std::optional<platform::Date>> lastFinishedFullScan{*this, "ui_lastFinishedFullScan"};
    Setting<std::optional<platform::Date>> lastFinishedQuickScan{*this, "ui_lastFinishedQuickScan"};
    Setting<bool> isRansomwareFoldersInitialized{*this, "ui_isRansomwareFoldersInitialized"};
    Setting<bool> isRansomwareFoldersOnboardingShown{*this, "ui_isRansomwareFoldersOnboardingShown"};
    Setting<bool> isRansomwareTrustedAppsOnboardingShown{*this, "ui_isRansomwareTrustedAppsOnboardingShown"};
    Setting<std::optional<platform::Date>> lastTimeRansomwareFeedbackAsked{*this, "ui_lastTimeRansomwareFeedbackAsked"};
    Setting<bool> ransomwareShieldFeedbackAsked{*this, "ui_ransomwareShieldFeedbackAsked"};
    Setting<bool> hideAvAppTerminateAlert{*this, "ui_hideAvAppTerminateAlert"};
    Setting<bool> debug_simulateSystemExtensionError{*this, "ui_debug_simulateSystemExtensionError"};
    // The default of 340 is over 100, so 100 is no upper bound for this percentage.
    Setting<std::int64_t> debug_antivirusCpuMonitorPercentage{*this, "ui_debug_antivirusCpuMonitorPercentage", 340};
    Setting<bool> debug_antivirusCpuMonitorIsEnabled{*this, "ui_debug_antivirusCpuMonitorIsEnabled"};
    // The key lacks the "Minutes" of the member's name and has to stay so, or values already
    // stored would no longer be found.
    Setting<std::optional<std::int64_t>> debug_antivirusDelayInMinutesOption{*this, "ui_debug_antivirusDelayInOption"};
    Setting<bool> debug_showQuarantineDeleteFailureAlert{*this, "ui_debug_showQuarantineDeleteFailureAlert"};
    Setting<bool> debug_forceWebContentBlockerShortStateCheck{*this, "ui_debug_forceWebContentBlockerShortStateCheck"};
    Setting<bool> debug_blockDNSProxyChecks{*this, "ui_debug_blockDNSProxyChecks"};
    Setting<bool> realTimeUpgradedNotificationShown{*this, "ui_realTimeUpgradedNotificationShown"};
    Setting<bool> realTimeUpgradedDialogShown{*this, "ui_realTimeUpgradedDialogShown"};
    // Until a date is written this is always now: read at 10:00 it gives 10:00, and at 10:05 it
    // gives 10:05. The time since the last review therefore stays near zero until the first write.
    Setting<platform::Date> lastQuarantineFileReviewDate{*this, "ui_lastQuarantineFileReviewDate", &now};
    Setting<bool> externalScanEnabled{*this, "ui_externalScanEnabled"};
    Setting<std::int64_t> lastAntivirusManualScanType{*this, "ui_lastAntivirusManualScanType"};
    Setting<bool> suggestToScanExternalDrive{*this, "ui_suggestToScanExternalDrive", true};
    // Through `get()` a missing value and a stored empty text look the same; `stored()` tells them
    // apart.
    Setting<std::string> lastMountedVolumeUrl{*this, "ui_lastMountedVolumeUrl"};
    Setting<std::optional<platform::Date>> lastAntivirusManualScanStartDate{*this,
                                                                            "ui_lastAntivirusManualScanStartDate"};
    // This and the next row begin at 55 and 4'800 rather than 0, so there is a figure to work with
    // before any scan time is stored.
    Setting<std::int64_t> lastQuickScanTime{*this, "ui_lastQuickScanTime", 55};
    Setting<std::int64_t> lastFullScanTime{*this, "ui_lastFullScanTime", 4'800};
    // The count of closings and the `show` flag of the same notification are separate keys.
    // Raising the count changes no flag: whoever counts also has to write the flag if the
    // notification is to stop.
    Setting<std::int64_t> missedFullScheduleScanDelayNotificationCloseCount{
        *this, "ui_missedFullScheduleScanDelayNotificationCloseCount"};
    Setting<std::int64_t> fullScheduleScanDelayNotificationCloseCount{*this,
                                                                      "ui_fullScheduleScanDelayNotificationCloseCount"};
    Setting<bool> showMissedFullScheduleScanDelayNotification{*this, "ui_showMissedFullScheduleScanDelayNotification",
                                                              true};
    Setting<bool> showFullScheduleScanDelayNotification{*this, "ui_showFullScheduleScanDelayNotification", true};
    Setting<bool> showRealTimePauseDelayNotification{*this, "ui_showRealTimePauseDelayNotification", true};
    Setting<std::int64_t> realtimePauseDelayNotificationCloseCount{*this,
                                                                   "ui_realtimePauseDelayNotificationCloseCount"};
    Setting<bool> showSecurityRecommendationNotification{*this, "ui_showSecurityRecommendationNotification", true};
    Setting<bool> showUnsecureNetworksDetectedNotification{*this, "ui_showUnsecureNetworksDetectedNotification", true};
    Setting<bool> showTrustedNetworkJoinedNotification{*this, "ui_showTrustedNetworkJoinedNotification", true};
    Setting<bool> showVpnAutoConnectedNotification{*this, "ui_showVpnAutoConnectedNotification", true};
    // From here on the rows are `kept`, so neither `fullClean()` nor `uiKeysClean()` removes them:
    // both work from `allKeys()`. To spare a key, mark its row; its place in the class doesn't
    // matter.
    Setting<bool> isHideOnLaunch{*this, kept("ui_isHideOnLaunch")};
    // The key has no "ui_" in front, and since the namespaces share a store, no other namespace
    // may use this name.
    Setting<bool> isFirstScanStartedFromAntivirusSection{*this, kept("isFirstScanStartedFromAntivirusSection")};
    Setting<bool> needToSendScanDataToWebApp{*this, kept("ui_needToSendScanDataToWebApp")};
    Setting<bool> isRestrictedMode{*this, kept("ui_isRestrictedMode")};
    Setting<bool> continueAntivirusSetup{*this, kept("ui_continueAntivirusSetup")};
    Setting<bool> showAutoConnectNotification{*this, kept("ui_showAutoConnectNotification")};
    Setting<bool> showAutoDisconnectNotification{*this, kept("ui_showAutoDisconnectNotification")};
    Setting<bool> showHomeVpnAutoConnectBanner{*this, kept("ui_showHomeVpnAutoConnectBanner")};
    Setting<bool> isAutoConnectPreferencesScreenShownFirstTime{*this,
                                                               kept("ui_isAutoConnectPreferencesScreenShownFirstTime")};
    Setting<bool> isUnsupportedOSAlertShown{*this, kept("ui_isUnsupportedOSAlertShown")};
    Setting<bool> dedicatedIpTabWasVisited{*this, kept("ui_dedicatedIpTabWasVisited")};
    Setting<bool> orvantaIdWasVisited{*this, kept("ui_orvantaIdWasVisited")};
    // Debug overrides marked `kept` outlast a full clean, so a forced state holds until it is
    // written again or its key is removed by name.
    Setting<bool> debug_forceDisabledSDNNotifications{*this, kept("ui_debug_forceDisabledSDNNotifications")};
    Setting<bool> debug_forceUpdateFound{*this, kept("ui_debug_forceUpdateFound")};
    Setting<bool> debug_forceDisableUpdate{*this, kept("ui_debug_forceDisableUpdate")};
    Setting<bool> debug_forceAppRating{*this, kept("ui_debug_forceAppRating")};
    Setting<bool> debug_resetPushPermissionOnLaunch{*this, kept("ui_debug_resetPushPermissionOnLaunch")};
    Setting<bool> debug_showRatingPromptNotification{*this, kept("ui_debug_showRatingPromptNotification")};
    Setting<bool> webContentBlockerIPV6Error{*this, kept("ui_webContentBlockerIPV6Error")};
    Setting<bool> hasSeenHomeOnboarding{*this, kept("ui_hasSeenHomeOnboarding")};
    Setting<bool> canConnectFromWidget{*this, kept("ui_canConnectFromWidget"), true};
    // True until false is written, and as a kept key it doesn't go back to true with a full clean;
    // only writing true or removing the key by name does that.
    Setting<bool> isInitialWebContentBlockerSetup{*this, kept("ui_isInitialWebContentBlockerSetup"), true};
    Setting<std::int64_t> ratingPromptTriggerEventCount{*this, kept("ui_ratingPromptTriggerEventCount")};
    Setting<std::int64_t> reviewPromptTriggerEventCount{*this, kept("ui_reviewPromptTriggerEventCount")};
    Setting<std::int64_t> numberOfAutoConnectOnboardingSkips{*this, kept("ui_numberOfAutoConnectOnboardingSkips")};
    Setting<std::int64_t> debug_sdnSimulatedFailuresBeforeSuccess{*this,
                                                                  kept("ui_debug_sdnSimulatedFailuresBeforeSuccess")};
    // Absent means no override, so 0 can be stored as an override of its own.
    Setting<std::optional<std::int64_t>> debug_ratingPromptTriggerEventCount{
        *this, kept("ui_debug_ratingPromptTriggerEventCount")};
    Setting<std::optional<std::int64_t>> debug_ratingPromptTriggerEventDelay{
        *this, kept("ui_debug_ratingPromptTriggerEventDelay")};
    Setting<std::optional<std::int64_t>> debug_reviewPromptTriggerEventCount{
        *this, kept("ui_debug_reviewPromptTriggerEventCount")};
    Setting<std::optional<std::int64_t>> debug_reviewPromptSuccessDelay{*this,
                                                                        kept("ui_debug_reviewPromptSuccessDelay")};
    Setting<std::optional<std::int64_t>> debug_reviewPromptFailDelay{*this, kept("ui_debug_reviewPromptFailDelay")};
    Setting<std::optional<std::int64_t>> debug_mutualExclusionDurationMinutes{
        *this, kept("ui_debug_mutualExclusionDurationMinutes")};
    Setting<std::optional<std::string>> ratingPromptConfigHash{*this, kept("ui_ratingPromptConfigHash")};
    Setting<std::optional<std::string>> reviewPromptConfigHash{*this, kept("ui_reviewPromptConfigHash")};
    Setting<std::optional<std::string>> orvIDLastSelectedSegmentID{*this, kept("ui_orvIDLastSelectedSegmentID")};
    Setting<std::optional<std::string>> debug_ratingPromptTriggerEvent{*this,
                                                                       kept("ui_debug_ratingPromptTriggerEvent")};
    Setting<std::optional<std::string>> debug_reviewPromptTriggerEvent{*this,
                                                                       kept("ui_debug_reviewPromptTriggerEvent")};
    Setting<std::optional<std::string>> debug_reviewPromptType{*this, kept("ui_debug_reviewPromptType")};
    // Kept, while the matching dates for antivirus, webcam and ransomware feedback are removed by
    // a full clean.
    Setting<std::optional<platform::Date>> lastTimeRealtimeFeedbackAsked{*this,
                                                                         kept("ui_lastTimeRealtimeFeedbackAsked")};
    // A date despite its name, not a length of time.
    Setting<std::optional<platform::Date>> appRatingDelay{*this, kept("ui_appRatingDelay")};
    Setting<std::optional<platform::Date>> lastAppRatingShownDate{*this, kept("ui_lastAppRatingShownDate")};
    Setting<std::optional<platform::Date>> lastTimeConnectionRatingGiven{*this,
                                                                         kept("ui_lastTimeConnectionRatingGiven")};
    Setting<std::optional<platform::Date>> lastRatingPromptAttemptDate{*this, kept("ui_lastRatingPromptAttemptDate")};
    // Attempt, success and failure are three dates written one by one, so compare them to learn
    // which came last.
    Setting<std::optional<platform::Date>> lastReviewPromptAttemptDate{*this, kept("ui_lastReviewPromptAttemptDate")};
    Setting<std::optional<platform::Date>> lastReviewPromptSuccessDate{*this, kept("ui_lastReviewPromptSuccessDate")};
    Setting<std::optional<platform::Date>> lastReviewPromptFailDate{*this, kept("ui_lastReviewPromptFailDate")};
    Setting<std::optional<platform::Date>> lastCollisionPreventionEventDate{
        *this, kept("ui_lastCollisionPreventionEventDate")};
    Setting<std::optional<platform::Date>> lastCompletedScan{*this, kept("ui_lastCompletedScan")};
    Setting<std::optional<platform::Date>> threatFoundDate{*this, kept("ui_threatFoundDate")};
    // The moment at which the pause ends, not how long is left, so it holds across a restart of
    // the application. A date already past still reads as present; compare it with the clock.
    Setting<std::optional<platform::Date>> realTimePauseEndTime{*this, kept("ui_realTimePauseEndTime")};
    Setting<std::vector<std::string>> locationListExpandedRegionCodes{*this,
                                                                      kept("ui_locationListExpandedRegionCodes")};
    Setting<std::vector<std::string>> addToTrustedNetworkAlertShownNetworkNames{
        *this, kept("ui_addToTrustedNetworkAlertShownNetworkNames")};
    Setting<std::vector<std::string>> deliveredNotificationMessageIds{*this,
                                                                      kept("ui_deliveredNotificationMessageIds")};
    // Text, not a `Uuid`: empty when unset, and to be parsed before it is compared with the
    // identifiers of other rows.
    Setting<std::string> widgetCurrentClusterID{*this, kept("ui_widgetCurrentClusterID")};
    Setting<std::optional<WidgetToggleTriggeredStatus>> widgetToggleTriggeredStatus{
        *this, kept("ui_widgetToggleTriggeredStatus")};
    Setting<WidgetConnectionStatus> widgetStatus{*this, kept("ui_widgetStatus"), WidgetConnectionStatus::disconnected};
    // A map with one number for each name. Using `operator[]` on the copy from `get()` adds a
    // missing name as 0, but only in that copy until it is set.
    Setting<std::map<std::string, std::int64_t>> removeTrustedNetworkAlertShownNetworkNames{
        *this, kept("ui_removeTrustedNetworkAlertShownNetworkNames")};
    Setting<std::vector<WidgetCluster>> recentClusters{*this, kept("ui_recentClusters")};

    /// Of the first five onboarding screens, counted from 0; any other number is the first one.
    bool isOnboardingScreenShown(std::int64_t index) const { return onboardingScreen(index).get(); }
    // Const, because the row stays as it is and only the store changes. The fallback holds for
    // writing too: index 7 writes the first screen's value.
    void setOnboardingScreenShown(std::int64_t index, bool newValue) const { onboardingScreen(index).set(newValue); }

    /// The list that `favouriteClusters` replaced, in the shared store and in the process's own preferences.
    static void cleanFavouriteClustersIDs() { KRSettings::standard().clean("ui_favouriteClustersIDs"); }

private:
    // Returns the member itself, so the reference is good only as long as this object. Reading and
    // writing both pass through here and so agree on the row.
    const Setting<bool>& onboardingScreen(std::int64_t index) const;
};

/// The name under which the account's windows ask for the little that they need.
using KRSettingsUIProtocol = KRSettings::UI;

} // namespace kestovane
