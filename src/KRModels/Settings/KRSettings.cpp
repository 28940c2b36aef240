/*
 * Opens the shared settings once, builds the namespaces over them and removes keys in bulk. The
 * chosen group store is handed to each namespace, and the process's own store goes along only to
 * the updates. A full clean collects the keys that the namespaces registered while their rows were
 * constructed, so a new row in a listed namespace is covered without a change here. The reset of a
 * user's settings is instead a list written by hand.
 */
#include "KRModels/Settings/KRSettings.h"

#include "BundleUtils/BundleUtils.h"
#include "KRModels/Settings/CoreLogger.h"
#include "KRModels/Settings/SettingsAPI.h"
#include "KRModels/Settings/SettingsApplication.h"
#include "KRModels/Settings/SettingsUI.h"
#include "KRModels/Settings/SettingsUpdates.h"
#include "KRModels/Settings/SettingsVPN.h"
#include "KRModels/Settings/SettingsVPNStats.h"
#include "Localizations/Menu.h"
#include "Localizations/Settings.h"

namespace kestovane {

struct KRSettings::Namespaces {
    Namespaces(const UserDefaults& group, const UserDefaults& standard)
        : api(group), ui(group), updates(group, standard), vpn(group), vpnStats(group), antivirusSystemExtension(group),
          dataCollection(group), onboarding(group), orvId(group), quit(group) {}
    API api;
    UI ui;
    Updates updates;
    VPN vpn;
    VPNStats vpnStats;
    AntivirusSystemExtension antivirusSystemExtension;
    DataCollection dataCollection;
    Onboarding onboarding;
    OrvID orvId;
    Quit quit;
};

const KRSettings& KRSettings::standard() {
    static const auto* settings = [] {
        const std::string group = BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup();
        UserDefaults shared = platform::store::Preferences::suite(group);
        if (!shared) coreLogger().error("The settings of " + group + " can't be opened: nothing is shared");
        // Never destroyed, so references to the settings and their namespaces stay good until the
        // process ends. `shared` may be null here: the constructor puts the process's own store in
        // its place.
        return new KRSettings(std::move(shared), platform::store::Preferences::standard());
    }();
    return *settings;
}

// The base is built first, so `userDefaults` below is the store already chosen, not the argument
// that was moved from. The references come last because they name objects inside `namespaces_`.
KRSettings::KRSettings(UserDefaults groupUserDefaults, UserDefaults standardUserDefaults)
    : SettingsNamespace(groupUserDefaults ? std::move(groupUserDefaults) : standardUserDefaults),
      namespaces_(std::make_shared<const Namespaces>(userDefaults, standardUserDefaults)), api(namespaces_->api),
      ui(namespaces_->ui), updates(namespaces_->updates), vpn(namespaces_->vpn), vpnStats(namespaces_->vpnStats),
      antivirusSystemExtension(namespaces_->antivirusSystemExtension), dataCollection(namespaces_->dataCollection),
      onboarding(namespaces_->onboarding), orvId(namespaces_->orvId), quit(namespaces_->quit) {}

// Each key is paired with no value, which removes it, and each store gets the whole batch in one
// write.
void KRSettings::clean(const std::vector<std::string>& keys) const {
    platform::store::Preferences::Values removed;
    for (const std::string& key : keys) removed.emplace_back(key, std::nullopt);
    for (const UserDefaults& each : {userDefaults, platform::store::Preferences::standard()})
        writeSettings(each, removed);
}

// Settings put to absent lose their key, while the others are written with a fixed value and stay
// stored. Unlike the removal by key, this touches only the store that these settings use.
void KRSettings::clean() const {
    selectedClusterID.set(std::nullopt);
    vpn.connectOnDemandOption.set(KRVPNConnectOnDemandOption::off);
    vpn.isKillSwitchOn.set(false);
    ui.clusterListFilter.set(KRClusterListFilter::locations);
    vpn.overallConnectionTime.set(0);
    api.lastAntivirusUpdateDate.set(std::nullopt);
    ui.orvantaIDPhoneSetupWasStarted.set(false);
    api.orvantaIdTokensSynchronised.set(false);
    ui.shouldRefetchOrvIdConversationList.set(false);
    orvId.newMessageAnalyticEventsToSend.set({});
    ui.hasDismissedDedicatedIpPromo.set(false);
}

void KRSettings::fullClean() const {
    std::vector<std::string> keys;
    // `orvId` isn't listed: its rows are all kept ones, so it has no keys to add.
    for (const SettingsNamespace* each :
         std::initializer_list<const SettingsNamespace*>{this, &api, &dataCollection, &updates, &ui, &quit,
                                                         &antivirusSystemExtension, &vpn, &vpnStats, &onboarding})
        keys.insert(keys.end(), each->allKeys().begin(), each->allKeys().end());
    clean(keys);
}

void KRSettings::uiKeysClean() const { clean(ui.allKeys()); }

std::string segmentTitle(SettingListType type) {
    switch (type) {
    case SettingListType::settings: return L10n::Settings::settingsNavigationBarTitle();
    case SettingListType::account: return L10n::Settings::accountToolbaritemLabel();
    case SettingListType::help: return L10n::Menu::help();
    }
    // Reached only by a number that names no section, such as 3.
    return {};
}

} // namespace kestovane
