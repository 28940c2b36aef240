#pragma once
// The preferences that the product's programs share, by namespace. Each namespace has a header of its own, to be
// included by whoever uses it: SettingsVPN.h for `vpn`, and so on. To add a setting, add a row there.

#include "KRModels/Settings/Setting.h"

#include <map>

namespace kestovane {

class KRSettings : public SettingsNamespace {
public:
    class API;            // SettingsAPI.h
    class UI;             // SettingsUI.h
    class Updates;        // SettingsUpdates.h
    class VPN;            // SettingsVPN.h
    class VPNStats;       // SettingsVPNStats.h
    class AntivirusSystemExtension; // this and the next ones: SettingsApplication.h
    class DataCollection;
    class Onboarding;
    class OrvID;
    class Quit;

    /// The application group's; the process's own preferences when the group's can't be opened.
    static const KRSettings& standard();

    /// `groupUserDefaults` may be absent: `standardUserDefaults` then serves for it too. Copies share their namespaces.
    KRSettings(UserDefaults groupUserDefaults, UserDefaults standardUserDefaults);

    Setting<std::optional<platform::Uuid>> selectedClusterID{*this, "selectedClusterID"};
    Setting<std::optional<platform::Uuid>> selectedConnectOnLaunchClusterID{*this, "selectedConnectOnLaunchClusterID"};
    Setting<std::optional<std::string>> lastKnownClustersLocaleIdentifier{*this, "lastKnownClustersLocaleIdentifier"};
    Setting<bool> isFirstRun{*this, "isFirstRun", true};
    Setting<bool> isOnboardingPagesShown{*this, "isOnboardingPagesShown"};
    Setting<platform::Date> wakeUpAfterSleepDate{*this, "wakeUpAfterSleepDate"};
    Setting<std::optional<platform::Uuid>> deviceId{*this, "deviceId"};
    Setting<std::optional<std::string>> debugData{*this, "debugData"};
    Setting<std::map<std::string, bool>> loggingClasses{*this, "loggingClasses"};
    Setting<bool> loggingEnabledByDefault{*this, "loggingEnabledByDefault", true};
    Setting<bool> stdoutSuppressionEnabledOnAppLaunch{*this, "stdoutSuppressionEnabledOnAppLaunch"};
    Setting<bool> stderrFilteringEnabledOnAppLaunch{*this, "stderrFilteringEnabledOnAppLaunch"};

private:
    struct Namespaces;
    std::shared_ptr<const Namespaces> namespaces_; // what the references below name

public:
    const API& api;
    const UI& ui;
    const Updates& updates;
    const VPN& vpn;
    const VPNStats& vpnStats;
    const AntivirusSystemExtension& antivirusSystemExtension;
    const DataCollection& dataCollection;
    const Onboarding& onboarding;
    const OrvID& orvId;
    const Quit& quit;

    /// Removes keys, here and from the process's own preferences.
    void clean(const std::vector<std::string>& keys) const;
    void clean(const std::string& key) const { clean(std::vector{key}); }
    /// Sets back what belongs to a user: a fixed choice of settings.
    void clean() const;
    /// Removes every key that isn't `kept`, here and from the process's own preferences: all of them, or the
    /// interface's.
    void fullClean() const;
    void uiKeysClean() const;
};

/// The sections of the settings window.
CODING_ENUM(SettingListType, int, (settings, 0), (account, 1), (help, 2))
std::string segmentTitle(SettingListType);

} // namespace kestovane
