/*
 * Declares string constants from bare lists of words, so that a constant and its text can't drift
 * apart. `NOTIFICATIONS` hands its words to `CODING_FOR_EACH`, which applies `NOTIFICATION_NAME`
 * to each of them. The namespaces group the constants for the code that uses them but leave no
 * trace in the text, so a word has to be unique over all the lists and not just within its own.
 * Both macros are undefined at the end, which keeps them out of the files that include this one.
 */
#pragma once
// The names of the notifications within a process. A name's text is the name itself, without its namespace; all are
// distinct. To add one, add a word.

#include "coding/ForEach.h"

// The empty argument is the context, which `NOTIFICATION_NAME` takes and ignores. Each declaration
// brings its own semicolon, so none follows a list. The words are macro-expanded on their way
// through `__VA_ARGS__`: one that is also a macro where this header is included would end up as
// another constant with another text.
#define NOTIFICATIONS(...) CODING_FOR_EACH(NOTIFICATION_NAME, , __VA_ARGS__)
// `activated` becomes a constant of that name with the text "activated". `inline` makes it one
// variable in the whole program, however many sources include it. The type is a plain pointer, so
// `==` between two of them compares addresses and not texts.
#define NOTIFICATION_NAME(context, name) inline constexpr const char* name = #name;

namespace kestovane::Notification {

// These lie directly in `Notification`, so code in the nested namespaces sees them unqualified,
// unless the same word is declared there. The order within a list has no meaning, as no value
// depends on the position. Renaming a word changes its text as well, so whatever spells that text
// out must change along.
NOTIFICATIONS(userLoginSuccessful, createAccountSuccessful, needUserLogout, userLogout, thirdPartyConsentDidUpdate,
              didUpdateUserInfo, vpnConnectIntent, disconnectIntent, reconnectIntent, vpnCancelIntent, vpnCanceled,
              vpnConnectingFailed, onVpnAutoProtocolConnectFinish, vpnAutoProtocolNoAttemptsLeft,
              webContentBlockerStateDidChange, webContentBlockerConfigDidChange, webContentBlockerConfigWasDeleted,
              messageProtectionStateDidChange, changeServerIntent, preferredLocationMissing, userDidChangeVpnProtocol,
              showWireguardSetupAgreementAlert, automaticProtocolDidChange, automaticProtocolABTestDidUpdate,
              customLocationWasCreated, killSwitchABTestDidUpdate, abTestsDidUpdate, applicationIconDidChange,
              statusBarTooltipDidChange, ip2GeoInfoDidChange, exitClusterDidChange, onboardingScreenDidAppear,
              connectionScreenDidAppear, favouriteLocationsDidUpdate, regionLocationsDidUpdate,
              multihopExitLocationWillChange, multihopExitLocationDidChange, persistedLocationsDidUpdate,
              prefetchedLocationsUpdated, topSuggestedLocationsUpdated, languageChanged,
              autoConnectPreferencesDidChange, disconnectedBecauseOfTrustedNetwork, connectedToUnsecureNetwork,
              connectedByAutoConnect, autoConnectSessionStarted, temporaryUntrustedNetworkRequested,
              appRestrictionModeDidChange, appApiHostDidChange, oltremarkDidChange, dedicatedIpTokenSyncFinished,
              dedicatedIpWebSetupClosed, dedicatedIpTokenDeleted, dedicatedIpPromoDidUpdatePlacement,
              ipPresentationChanged, ipAddressDescriptionChanged, currentlyConnectedClusterChanged,
              orvantaIdProfileSyncFinished, orvantaIdNumberSyncFinished, orvantaIdConversationsHaveBeenUpdated,
              orvantaIdMessagesHaveBeenUpdated, orvantaIdMessageHasBeenReceived, orvantaIdMessageHasBeenDeleted,
              orvantaIdMessageDeliveryStateHasBeenUpdated, quickConnectLocationChanged, ipRotatorSwitched, resetABTests,
              orvantaIdNumberSetupSuccess, orvantaIdTokensSyncSucceeded, orvantaIdTokensSyncFailed,
              orvantaIdAttentionIndicatorStateUpdated, antiscamActionsAttentionIndicatorStateUpdated, contactsDidChange,
              connectionRatedNegative, showReviewPromptBanner, reviewPromptBannerTapped, reviewPromptBannerDismissed,
              vpnDidCompleteUserIntentConnection, connectionRatingDidDismiss, multihopExitLocationStateChanged,
              onVpnUnintentionalDisconnect, recentsCleared, recentLocationsDidUpdate, userDidRateConnection,
              questionnaireDidCloseFlowAndFetchedStartOnboardingConfig, questionnaireDidFinish,
              startQuestionnaireWithConfig, startOnboardingWithConfig, onboardingDidStart, onboardingDidFinish,
              onboardingDidAbort, tarnwellDomainAdded, tarnwellAppAdded, invisibleOnLANStateChanged,
              killSwitchStateDidChange, abTestsSynchronized, tarnwellSetupUpdated, splashScreenFinishedLoading,
              webContentBlockerUpdated, webContentBlockerConnectionStateChanged,
              webContentBlockerFirewallEndpointsChanged, wcbIntroNotificationConditionsChanged,
              connectionProgressChanged)

namespace Oltremark {
NOTIFICATIONS(unrestrictedHostResolution)
}

namespace VPN::LayerOne {
// The words follow no strict pattern, so a name can't be put together from that of a protocol:
// `openVpnProfileStatusChange` stands beside `manualOpenProfileVpnStatusChange`.
NOTIFICATIONS(statusesInitialized, ikeProfileStatusChange, openVpnProfileStatusChange, wireGuardProfileStatusChange,
              tellunProfileStatusChange, wireGuardDirectConfigStarted, otherVpnKillerProfileStatusChange,
              installVpnProfilePermissionApproved, installVpnProfilePermissionDenied, onKeychainSystemAlertDisappear,
              onKeychainSystemAlertAppear, manualIkeProfileStatusChange, manualOpenProfileVpnStatusChange,
              manualWireGuardProfileStatusChange, wcbDNSProxyProfileStatusChange)
}

namespace VPN::LayerTwo {
// The layers' status words differ in themselves: `vpnManagerStatusChange` here,
// `vpnConnectionStatusChange` and `vpnUIStatusChange` in the next two. A common `statusChange`
// would give separate constants with equal texts.
NOTIFICATIONS(vpnManagerDisconnected, vpnManagerStatusChange)
}

namespace VPN::LayerThree {
NOTIFICATIONS(vpnConnectionStatusChange, vpnConnectionTimeOut, connectionManagerStateChange, autoprotocolFinished,
              autoprotocolStarted, autoprotocolAttemptFailed, startNewAutoprotocolAttempt, connectionPaused,
              didResumePausedConnection)
}

namespace VPN::LayerFour {
NOTIFICATIONS(vpnUIStatusChange)
}

namespace VPN {
// The namespace is opened again for words outside the layers; code inside a layer's namespace
// reaches them without a qualifier.
NOTIFICATIONS(vpnSessionStarted, vpnSessionFinished, vpnSessionCompletedWithUserIntent, newPortScanned,
              allPortsDidUpdate, startSettingsSynchronization, vpnSettingsSynchronized,
              updateVpnSettingsSynchronization, changeProtocolManuallyStarted, changeProtocolManuallyFinished,
              resetVpnProfileCompleted, webContentBlockerDNSProxyConnectedAfterVpnDisconnection)
}

namespace Firewall {
// Such general words are taken for the whole header: a second `activated` in another namespace
// would compile, yet have the same text as this one.
NOTIFICATIONS(activated, deactivated)
}

namespace Network {
NOTIFICATIONS(networkGone, networkConnectedToWifi, networkConnectedToCellular, networkChanged, networkBecameReachable,
              networkBecameUnreachable)
}

namespace StatusBar {
// The first word is the beginning of the second, so texts have to be compared whole and not by
// prefix.
NOTIFICATIONS(didPressPause, didPressPauseRealTime)
}

namespace System {
NOTIFICATIONS(applicationDidFinishLaunchingWithOptions, applicationDidBecomeActive,
              applicationDidEnterForegroundFirstTimeAfterLaunch, applicationDidEnterBackground,
              applicationWillTerminate, applicationDidReceiveMemoryWarning, appAppearanceChange)
}

namespace Window {
NOTIFICATIONS(windowDidResignMain, windowDidBecomeMain)
}

namespace SystemExtension {
NOTIFICATIONS(systemExtensionReplacementRequested, systemExtensionActivationCompleted, systemExtensionActivationFailed,
              onSystemExtensionAlertAppear)
}

namespace Geo {
NOTIFICATIONS(userCountryManagerDidUpdateCountryCode)
}

namespace DARE {
NOTIFICATIONS(dareSettingsDidChange, ipRotatorStatus, ipRotatorAvailabilityStateChanged, multihopStatus,
              rerouteToSDNUnitResponse)
}

namespace Updates {
NOTIFICATIONS(updateFound, updateNotFound, pendingRestart, updateDialogDismissed)
}

namespace Antivirus {
// The settings words name their subject, as in `antivirusSettingsDidChange`, since a bare
// `settingsDidChange` could be used only once in the header.
NOTIFICATIONS(exclusionsListUpdated, quarantineUpdated, scanStarted, scanFinished, scanCancelled, realTimeForceOff,
              startScheduleScan, startAutoDeleteTimer, startOnboardingFirstScan, firstScanFinished, initializedForScan,
              scheduleScanUpdated, delayedFullScheduleScanShouldStart, interuptedFullScheduleScan,
              antivirusSettingsDidChange, ransomwareSettingsDidChange, cameraProtectionSettingsDidChange,
              realTimeEnabilityDidChange, quarantineFilesReviewed, realTimeDidStuck, realTimeExperiencedError,
              presentFeatureFeedback, checkForAntivirusFeedback, antivirusUpdateFinished, antivirusUpdateStarted,
              requestToTerminateApp, realTimePauseStateChanged, antivirusExperiencedError, historyLogDidChange,
              realtimeCountUpdated, startCustomScan, sysExPidUpdated, didTerminateXPCWithSysEx)
}

namespace Logs {
NOTIFICATIONS(newLoggingClassRegistered)
}

namespace Navigation {
NOTIFICATIONS(navigationTabDidChange)
}

namespace Alert {
NOTIFICATIONS(alertSynchronizationFinished, alertWebViewOpened, onlineSafetyAlertStateDidRefresh,
              onlineSafetyAlertStateNeedsRefresh)
}

namespace OrvId {
// These begin with `orvId`, the similar ones of the outer list with `orvantaId`; a search for one
// prefix doesn't find the other.
NOTIFICATIONS(orvIdCallUpdated, orvIdCallMuteStateChanged, orvIdNotExistentCallEndActionReceived)
}

} // namespace kestovane::Notification

#undef NOTIFICATION_NAME
#undef NOTIFICATIONS
