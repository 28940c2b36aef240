/*
 * Groups the rows of five namespaces, which `KRSettings` constructs over one store. Each row
 * registers its key on construction, and `kept` decides whether a full clean will spare it. Keys
 * live side by side in that store whatever their class, and some have no prefix, so a new key must
 * differ from those of all namespaces. None of the classes changes the removal rule, so observers
 * hear the default when a key goes.
 */
#pragma once
// The small namespaces of the application.

#include "KRModels/Settings/KRSettings.h"
#include "KRModels/app/OnboardingProductConfig.h"
#include "KRModels/features/AntivirusState.h"

namespace kestovane {

// All rows are kept, and so the full clean passes this namespace by; a row without `kept` would
// also need the namespace added to the list in `KRSettings::fullClean()`.
class KRSettings::OrvID : public SettingsNamespace {
public:
    explicit OrvID(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    Setting<bool> isPhoneFeatureEnabled{*this, kept("isPhoneFeatureEnabled"), true};
    Setting<bool> isNeedToRemoveOrvIDTokensFromCore{*this, kept("isNeedToRemoveOrvIDTokensFromCore")};
    // Kept, yet emptied by `KRSettings::clean()`, which writes an empty list.
    Setting<std::vector<std::string>> newMessageAnalyticEventsToSend{*this, kept("newMessageAnalyticEventsToSend")};
};

class KRSettings::AntivirusSystemExtension : public SettingsNamespace {
public:
    explicit AntivirusSystemExtension(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    Setting<std::optional<std::string>> realmFilePath{*this, "avSysEx_realmFilePath"};
    Setting<std::optional<std::string>> mainAppPath{*this, "avSysEx_mainAppPath"};
    Setting<std::optional<std::string>> updateFolderPath{*this, "avSysEx_updateFolderPath"};
    // A value of its own: `ui.realTimeEnabled` has another key, and writing one leaves the other
    // as it was. The same goes for the webcam and external scan rows.
    Setting<bool> realTimeEnabled{*this, "avSysEx_realTimeEnabled"};
    Setting<std::optional<std::string>> apcFileFolderPath{*this, "avSysEx_apcFileFolderPath"};
    Setting<bool> webcamProtectionEnabled{*this, "avSysEx_webcamProtectionEnabled"};
    Setting<bool> ransomwareProtectionEnabled{*this, "avSysEx_ransomwareProtectionEnabled"};
    Setting<bool> externalScanEnabled{*this, "avSysEx_externalScanEnabled"};
    Setting<bool> didSynchronizeQuarantineAfterDBMigration{*this, "avSysEx_didSynchronizeQuarantineAfterDBMigration"};
};

/// What the user allows to be collected.
class KRSettings::DataCollection : public SettingsNamespace {
public:
    explicit DataCollection(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    // Allowed unless false is stored, so after a full clean it reads as true again.
    Setting<bool> isAnalyticsCollectionAllowed{*this, "dataCollection_isAnalyticsCollectionAllowed", true};
    Setting<bool> isCrashReportsAllowed{*this, "dataCollection_isCrashReportsAllowed", true};
    Setting<bool> isCrashReportAlertShown{*this, "dataCollection_isCrashReportAlertShown"};
    Setting<bool> isDataUsageCovenantShown{*this, "isDataUsageCovenantShown"};
    Setting<bool> writeGaToDiagnostics{*this, "writeGaToDiagnostics"};
    Setting<bool> showGaDiagnosticsToast{*this, "showGaDiagnosticsToast"};
    Setting<bool> interactiveGaDiagnosticsToast{*this, "interactiveGaDiagnosticsToast"};
};

class KRSettings::Onboarding : public SettingsNamespace {
public:
    explicit Onboarding(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    // A set, so completing a task twice stores it once.
    Setting<std::set<OnboardingCompletedTask>> onboardingTasksCompleted{*this, "onboardingTasksCompleted"};
    Setting<bool> wasQuestionnaireShown{*this, "wasQuestionnaireShown"};
    Setting<RealtimeProtectionStatusAfterInitialization> realtimeProtectionStatusAfterAntivirusInitialization{
        *this, "realtimeProtectionStatusAfterAntivirusInitialization"};
    Setting<AntivirusInitializationState> antivirusInitializationState{*this, "antivirusInitializationState"};
    Setting<bool> wasSearchUsed{*this, kept("wasSearchUsed")};
    Setting<bool> debug_forceResetFlow{*this, kept("debug_forceResetFlow")};
};

/// What becomes of the VPN when the application quits.
CODING_ENUM(ConnectionAfterQuit, int, (ask, 0), (stayConnected, 1), (disconnect, 2))

class KRSettings::Quit : public SettingsNamespace {
public:
    using ConnectionAfterQuit = kestovane::ConnectionAfterQuit;

    explicit Quit(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    // Reads as `ask`, the choice numbered 0, until another is stored.
    Setting<ConnectionAfterQuit> connectionAfterQuit{*this, "quit_connectionAfterQuit"};
    Setting<bool> stayConnectedOnUserSwitch{*this, "quit_stayConnectedOnUserSwitch", true};
};

} // namespace kestovane
