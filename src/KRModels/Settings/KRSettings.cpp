#include "KRModels/Settings/KRSettings.h"

#include "BundleUtils/BundleUtils.h"
#include "KRModels/Settings/CleanableKeys.h"

#include <algorithm>

namespace kestovane {

const KRSettings& KRSettings::standard() {
    static const auto* settings = new KRSettings(
        platform::store::Preferences::suite(BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup()),
        platform::store::Preferences::standard());
    return *settings;
}

KRSettings::KRSettings(UserDefaults groupUserDefaults, UserDefaults standardUserDefaults)
    : userDefaults(groupUserDefaults ? std::move(groupUserDefaults) : std::move(standardUserDefaults)),
      vpn(userDefaults) {}

KRVPNProtocol KRSettings::VPN::vpnProtocol() const {
    const KRVPNProtocol chosen = chosenProtocol.get();
    return std::ranges::count(availableProtocols(), chosen) ? chosen : defaultVPNProtocol;
}

KRVPNTransportLayerPort KRSettings::VPN::port() const {
    return {static_cast<std::uint16_t>(portValue.get()), isPortObfuscated.get()};
}

void KRSettings::clean(const std::string& key) const {
    for (const UserDefaults& store : {userDefaults, platform::store::Preferences::standard()})
        if (store) store->remove(key);
}

void KRSettings::clean() const {
    if (!userDefaults) return;
    userDefaults->remove("selectedClusterID");
    userDefaults->set("vpn_connectOnDemandOption", 0); // off
    userDefaults->set("vpn_isKillSwitchOn", false);
    userDefaults->set("ui_clusterListFilter", "locations");
    userDefaults->set("vpn_overallConnectionTime", 0);
    userDefaults->remove("api_lastAntivirusUpdateDate");
    userDefaults->set("ui_orvantaIDPhoneSetupWasStarted", false);
    userDefaults->set("api_orvantaIdTokensSynchronised", false);
    userDefaults->set("ui_shouldRefetchOrvIdConversationList", false);
    Setting<std::vector<std::string>>(userDefaults, "newMessageAnalyticEventsToSend").set({});
    userDefaults->set("ui_hasDismissedDedicatedIpPromo", false);
}

void KRSettings::fullClean() const {
    auto cleanAll = [this](const auto&... lists) {
        (std::ranges::for_each(lists, [this](std::string_view key) { clean(std::string(key)); }), ...);
    };
    using namespace cleanableKeys;
    cleanAll(root, cleanableKeys::api, dataCollection, updates, cleanableKeys::ui, quit, antivirusSystemExtension,
             cleanableKeys::vpn, vpnStats, onboarding);
}

void KRSettings::uiKeysClean() const {
    for (std::string_view key : cleanableKeys::ui) clean(std::string(key));
}

} // namespace kestovane
