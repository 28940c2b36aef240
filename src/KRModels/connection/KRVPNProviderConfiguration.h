#pragma once
// What the application writes into a VPN profile about the connection, and reads back from it.

#include "KRModels/Settings/SettingsVPN.h"
#include "KRModels/connection/KRVPNConnectOnDemandOption.h"
#include "KRModels/connection/VPNServerData.h"
#include "platform/tunnel/VpnProfile.h"

namespace kestovane {

struct KRVPNProviderConfiguration {
    struct Options {
        std::optional<platform::Uuid> vpnServerID;
        KRVPNConnectOnDemandOption connectOnDemandOption = KRVPNConnectOnDemandOption::off;
        bool isVallorinEnabled = false; // whether DNS blocks advertisements and malware

        /// "UUID,1,0"; without a server "1,0".
        std::string rawValue() const;
        /// Reads any text; what is missing or unreadable has the values above. With the profile that the text
        /// belongs to, the option is `off` while that profile is up although the system may not connect it.
        static Options parse(const std::optional<std::string>& rawValue, const platform::tunnel::VpnProfile* = nullptr);
        /// From a stored value: only a text counts.
        static Options parse(const platform::Property* any, const platform::tunnel::VpnProfile* = nullptr);
        /// On demand, with the settings' choice for Vallorin.
        static Options from(const KRVPNSettingsProtocol& settings, std::optional<platform::Uuid> vpnServerID);
        static Options from(const KRVPNSettingsProtocol& settings, const VPNServerData* vpnServer);

        std::string description() const;
        friend bool operator==(const Options& a, const Options& b) { return a.rawValue() == b.rawValue(); }
    };

    std::optional<KRVPNProtocol> vpnProtocol;
    std::optional<KRVPNTransportLayer> transportLayer;
    std::optional<KRVPNTransportLayerPort> port;
    Options options;

    // From a profile. Nothing fails: what can't be read is absent, or the protocol's default.
    static KRVPNProviderConfiguration from(const platform::PropertyMap& providerConfiguration);
    static KRVPNProviderConfiguration from(const platform::tunnel::ProtocolConfiguration& protocolConfiguration);
    static KRVPNProviderConfiguration from(const platform::tunnel::VpnProfile& vpnManager);

    // From the user's settings. Without a server, that of the previous configuration stays.
    static KRVPNProviderConfiguration from(const KRVPNSettingsProtocol& settings,
                                           std::optional<platform::Uuid> vpnServerID);
    static KRVPNProviderConfiguration from(const KRVPNSettingsProtocol& settings, const VPNServerData* vpnServer);
    static KRVPNProviderConfiguration from(const KRVPNProviderConfiguration* previous,
                                           const KRVPNSettingsProtocol& settings, const VPNServerData* vpnServer);

    platform::PropertyMap defaultProviderConfiguration() const;
    bool matches(std::optional<KRVPNProtocol> to) const { return to == vpnProtocol; }
    std::string description() const;
    friend bool operator==(const KRVPNProviderConfiguration&, const KRVPNProviderConfiguration&) = default;
};

} // namespace kestovane
