#pragma once

#include "KRModels/connection/AutomaticProtocol.h"

namespace kestovane {

/// The chosen protocol, as the settings screen shows it.
struct SettingsVPNProtocolConfiguration {
    KRVPNProtocol vpnProtocol{};
    KRVPNTransportLayer transportLayer{};
    KRVPNTransportLayerPort port;
    bool isAutomatic = false; // chosen by the automatic mode
    friend bool operator==(const SettingsVPNProtocolConfiguration&, const SettingsVPNProtocolConfiguration&) = default;

    // What the user can choose by hand.
    static const SettingsVPNProtocolConfiguration ikev2, openVPNUDP, openVPNTCP, wireGuard, tellun;
    /// On the protocol's default port.
    static SettingsVPNProtocolConfiguration automatic(const AutomaticProtocol&);

    std::string protocolDescription() const;
};

} // namespace kestovane
