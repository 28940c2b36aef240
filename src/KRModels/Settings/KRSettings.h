#pragma once
// The preferences that the product's programs share, by namespace. The tunnel itself uses few of them.

#include "KRModels/Settings/KRVPNSettingsProtocol.h"
#include "KRModels/Settings/Setting.h"
#include "KRModels/locations/LocationSelectionConfig.h"

namespace kestovane {

class KRSettings {
public:
    /// The application group's; the process's own preferences when the group's can't be opened.
    static const KRSettings& standard();

    /// `groupUserDefaults` may be absent: `standardUserDefaults` then serves for it too.
    KRSettings(UserDefaults groupUserDefaults, UserDefaults standardUserDefaults);

    /// The VPN options that the user chose.
    class VPN final : public KRVPNSettingsProtocol {
    public:
        explicit VPN(UserDefaults defaults) : userDefaults(std::move(defaults)) {}

        const UserDefaults userDefaults;
        Setting<std::optional<platform::Date>> pauseVpnEndDate{userDefaults, "vpn_pauseVpnEndDate"};
        Setting<bool> isVallorin{userDefaults, "vpn_isVallorinOn"};
        Setting<KRVPNProtocol> chosenProtocol{userDefaults, "vpn_protocol", defaultVPNProtocol};
        Setting<KRVPNTransportLayer> chosenTransportLayer{userDefaults, "vpn_transportLayer", KRVPNTransportLayer::udp};
        Setting<bool> isAutomaticProtocolEnabled{userDefaults, "vpn_isAutomaticProtocolEnabled", true};
        Setting<std::int64_t> portValue{userDefaults, "vpn_portValue", 4500};
        Setting<bool> isPortObfuscated{userDefaults, "vpn_isPortObfuscated"};

        KRVPNProtocol vpnProtocol() const override;
        KRVPNTransportLayer transportLayer() const override { return chosenTransportLayer.get(); }
        KRVPNTransportLayerPort port() const override;
        bool isVallorinOn() const override { return isVallorin.get(); }
    };

    /// What the REST client remembers.
    struct API {
        UserDefaults userDefaults;
        /// Opens the addresses of entry servers where the service is restricted.
        Setting<std::optional<std::string>> restrictedPTRValue{userDefaults, "api_restrictedPTRValue"};
    };

    /// What the application's windows remember.
    struct UI {
        UserDefaults userDefaults;
        Setting<std::vector<LocationSelectionConfig>> favouriteClusters{userDefaults, "ui_favouriteClusters"};
    };

    const UserDefaults userDefaults;
    const API api{userDefaults};
    const UI ui{userDefaults};
    const VPN vpn;

    /// Removes one key, here and from the process's own preferences.
    void clean(const std::string& key) const;
    /// Sets back what belongs to a user: a fixed choice of keys.
    void clean() const;
    /// Removes the keys of CleanableKeys.h: all of them, or the interface's.
    void fullClean() const;
    void uiKeysClean() const;
};

/// The sections of the settings window.
CODING_ENUM(SettingListType, int, (settings, 0), (account, 1), (help, 2))

} // namespace kestovane
