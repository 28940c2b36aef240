#pragma once

#include "KRModels/AppFoundation/DynamicIPRange.h"
#include "KRModels/AppFoundation/NetworkProfile.h"
#include "KRModels/Settings/KRSettings.h"
#include "KRModels/connection/AutomaticProtocol.h"
#include "KRModels/connection/DARESettings.h"
#include "KRModels/connection/DisconnectRecords.h"
#include "KRModels/connection/KRVPNConnectOnDemandOption.h"
#include "KRModels/connection/QuickConnectOption.h"
#include "KRModels/features/AppMetadata.h"
#include "KRModels/features/WiFiNetwork.h"
#include "KRModels/locations/ClusterSelection.h"
#include "KRModels/locations/PreferredLocation.h"

namespace kestovane {

/// A protocol that this flavour doesn't offer reads as the default one.
template <class T>
struct AvailableProtocol : StoredForm<T> {
    // Has no body here: the definition for KRVPNProtocol is a specialisation in SettingsVPN.cpp,
    // and using the template with another type needs one of its own to link.
    static std::optional<T> load(const platform::Property& stored);
};

/// Leaves out names that hold control characters.
template <class T>
struct NamesWithoutControlCharacters : StoredForm<T> {
    // Redeclares load alone, so names are filtered as they are read and this struct does nothing
    // to them when they are written.
    static std::optional<T> load(const platform::Property& stored);
};

/// The VPN options that the user chose, and what the application remembers of its connections.
class KRSettings::VPN : public SettingsNamespace {
public:
    // The base is built before the members, which is why the settings below can take *this in
    // their initialisers. Port::observe has to apply keepsLastValue by hand, because it merges two
    // keys into one value.
    explicit VPN(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults), OnRemoval::keepsLastValue) {}

    Setting<bool> isKillSwitchOn{*this, "vpn_isKillSwitchOn"};
    Setting<KRVPNConnectOnDemandOption> connectOnDemandOption{*this, "vpn_connectOnDemandOption"};
    Setting<KRVPNConnectOnDemandOption> autoConnectOption{*this, "vpn_autoConnectOption"};
    Setting<bool> isVallorinOn{*this, "vpn_isVallorinOn"};
    Setting<bool> includeAllNetworks{*this, "vpn_includeAllNetworks"};
    Setting<bool> excludeLocalNetworks{*this, "vpn_excludeLocalNetworks"};
    Setting<bool> isInvisibleOnLAN{*this, "vpn_isInvisibleOnLAN"};
    Setting<bool> isConnectOnLaunchOn{*this, "vpn_isConnectOnLaunchOn"};
    // The second template argument puts the availability check into reading, so callers needn't
    // repeat it.
    Setting<KRVPNProtocol, AvailableProtocol> vpnProtocol{*this, "vpn_protocol", defaultVPNProtocol};
    Setting<KRVPNTransportLayer> transportLayer{*this, "vpn_transportLayer", KRVPNTransportLayer::udp};
    // Wider than a port number and not range-checked when read directly: a stored 70000 comes back
    // as 70000 here, but as 4500 from Port::get. The default therefore also serves as the fallback
    // for numbers out of range.
    Setting<std::int64_t> portValue{*this, "vpn_portValue", 4500};
    Setting<AutomaticProtocol> automaticProtocol{*this, "vpn_automaticProtocol"};
    Setting<bool> isAutomaticProtocolEnabled{*this, "vpn_isAutomaticProtocolEnabled", true};
    // The other half of Port. Writing it directly still reaches those who observe the port, since
    // they follow this key too.
    Setting<bool> isPortObfuscated{*this, "vpn_isPortObfuscated"};
    Setting<bool> continueWireguardSetup{*this, "vpn_continueWireguardSetup"};
    Setting<bool> continueTellunSetup{*this, "vpn_continueTellunSetup"};
    Setting<QuickConnectOption> quickConnectOption{*this, "vpn_quickConnectOption"};
    Setting<std::optional<PreferredLocation>> quickConnectPreferredLocation{*this, "vpn_quickConnectPreferredLocation"};
    Setting<std::optional<platform::Uuid>> currentMultihopExitLocationId{*this, "vpn_currentMultihopExitLocationId"};
    Setting<std::optional<platform::Uuid>> newMultihopExitLocationId{*this, "vpn_newMultihopExitLocationId"};
    Setting<bool> isBlockedPortsMode{*this, "vpn_isBlockedPortsMode"};
    // The default differs from the member's own name only by the capital F in WiFi; it is a
    // constant declared elsewhere, and the lower-case spelling would make the member refer to
    // itself.
    Setting<WiFiNetworkConnectionType> defaultWifiNetworkConnectionType{*this, "vpn_defaultWifiConnectionType",
                                                                        defaultWiFiNetworkConnectionType};
    Setting<std::int64_t> overallConnectionTime{*this, "vpn_overallConnectionTime"};
    // Names with control characters are gone after loading, but blank ones remain;
    // trustedWifiSSIDs() removes those as well.
    Setting<std::vector<std::string>, NamesWithoutControlCharacters> trustedWifiNames{*this, "vpn_trustedWifiNames"};
    Setting<bool> isAutoConnectOn{*this, "vpn_isAutoConnectOn"};
    Setting<std::optional<NetworkProfileDescription>> currentNetworkDescription{*this, "vpn_currentNetworkDescription"};
    Setting<std::optional<platform::Date>> connectionTimeDate{*this, "vpn_connectionTimeDate"};
    Setting<DARESettings> dareSettings{*this, "vpn_dareSettings"};
    Setting<bool> vpnOnEventSent{*this, "vpn_vpnOnEventSent"};
    Setting<std::optional<std::int64_t>> ipRotatingNotAvailableCount{*this, "vpn_ipRotatingNotAvailableCount"};
    Setting<std::vector<platform::Bytes>> tunnelPersistentAnalyticsEvents{*this, "vpn_tunnelPersistentAnalyticsEvents"};
    // The key says Persisted where the member says Persistent. Aligning the key with the member
    // would leave values already stored under the old one unread.
    Setting<double> lastSavedPersistentAnalyticsEventsTimestamp{*this,
                                                                "vpn_lastSavedPersistedAnalyticsEventsTimestamp"};
    Setting<std::vector<platform::Bytes>> tunnelNoNetRateEvents{*this, "vpn_tunnelNoNetRateEvents"};
    Setting<double> lastSavedTunnelNoNetRateEventsTimestamp{*this, "vpn_lastSavedTunnelNoNetRateEventsTimestamp"};
    Setting<bool> disconnectedBecauseOfAutoConnect{*this, "vpn_disconnectedBecauseOfAutoConnect"};
    Setting<std::optional<platform::Date>> pauseVpnEndDate{*this, "vpn_pauseVpnEndDate"};
    Setting<double> selectedPauseDuration{*this, "vpn_selectedPauseDuration"};
    Setting<bool> isConnectOnUnsecureNetworksOn{*this, "vpn_isConnectOnUnsecureNetworksOn"};
    Setting<std::vector<std::string>> tarnwellDomains{*this, "vpn_tarnwellDomains"};
    Setting<std::vector<AppMetadata>> tarnwellApps{*this, "vpn_tarnwellApps"};
    Setting<bool> isTarnwellOn{*this, "vpn_isTarnwellOn"};
    Setting<std::optional<DynamicIPRange>> lastSelectedRotationRange{*this, "vpn_lastSelectedRotationRange"};
    Setting<std::optional<DynamicIPRange>> lastSelectedMultiIPRange{*this, "vpn_lastSelectedMultiIPRange"};
    Setting<bool> isEthernetNetworkAutoConnectionTrusted{*this, "vpn_isEthernetNetworkAutoConnectionTrusted"};
    // Not read through AvailableProtocol, so a remembered protocol that is no longer offered comes
    // back as it was stored, unlike vpnProtocol.
    Setting<std::optional<KRVPNProtocol>> vpnProtocolBeforeCustomLocation{*this,
                                                                          kept("vpn_protocolBeforeCustomLocation")};
    // Has three states: nothing remembered, remembered as off, and remembered as on. Testing the
    // optional alone only tells whether something was remembered.
    Setting<std::optional<bool>> isAutomaticProtocolEnabledBeforeCustomLocation{
        *this, kept("vpn_isAutomaticProtocolEnabledBeforeCustomLocation")};
    Setting<bool> isMobileNetworkAutoConnectionTrusted{*this, kept("vpn_isMobileNetworkAutoConnectionTrusted")};
    Setting<std::vector<std::string>> temporaryUntrustedSSIDs{*this, kept("vpn_temporaryUntrustedSSIDs")};
    Setting<bool> isTemporaryUntrustedCellular{*this, kept("vpn_isTemporaryUntrustedCellular")};
    // Holds the Storable form, so callers deal with that type and not with ClusterSelection
    // itself.
    Setting<std::optional<ClusterSelection::Storable>> currentClusterSelection{*this,
                                                                               kept("vpn_clusterSelectionStorable")};
    Setting<std::optional<platform::Date>> connectionTimeDateBeforePause{*this,
                                                                         kept("vpn_connectionTimeDateBeforePause")};
    // Optional, so that no duration at all stays distinct from a duration of zero.
    Setting<std::optional<std::int64_t>> widgetTriggeredPauseDuration{*this, kept("vpn_widgetTriggeredPauseDuration")};
    Setting<bool> vpnConnectionResumingFromPause{*this, kept("vpn_connectionResumingFromPause")};
    Setting<std::optional<UnintentionalDisconnectListenerRecord>> lastVPNStatus{*this, kept("vpn_lastVPNStatus")};
    Setting<std::optional<IntentionalDisconnectRecord>> lastIntentionalDisconnect{
        *this, kept("vpn_lastIntentionalDisconnect")};
    Setting<std::optional<std::string>> wgPeer2PubKey{*this, kept("vpn_wgPeer2PubKey")};

    /// The two keys of the port, read and written together.
    class Port {
    public:
        // Copies the settings and keeps no reference to the VPN object, which lets observe capture
        // a whole Port by value in callbacks that run later.
        explicit Port(const VPN& vpn) : number_(vpn.portValue), isObfuscated_(vpn.isPortObfuscated) {}
        KRVPNTransportLayerPort get() const;
        // Replaces both halves, so a caller that means to change one should go through modify,
        // which fills in the other from get().
        void set(const KRVPNTransportLayerPort&) const;
        template <class F>
        void modify(const F& change) const {
            KRVPNTransportLayerPort port = get();
            change(port);
            set(port);
        }
        /// As `Setting::observe`, for each new port.
        [[nodiscard]] std::shared_ptr<void> observe(std::function<void(const KRVPNTransportLayerPort&)>) const;

    private:
        Setting<std::int64_t> number_;
        Setting<bool> isObfuscated_;
    };
    Port port{*this};

    /// The trusted names that are more than blanks.
    std::vector<std::string> trustedWifiSSIDs() const;
    // Reads raw bytes under a key that the caller names, from the same store as the members but
    // past their types, defaults and load policies.
    std::optional<platform::Bytes> data(const std::string& forKey) const;
};

/// The name under which the profile's builder asks for the options.
using KRVPNSettingsProtocol = KRSettings::VPN;

} // namespace kestovane
