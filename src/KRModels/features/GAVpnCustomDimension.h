#pragma once

#include "KRModels/Settings/SettingsVPN.h"

namespace kestovane {

/// What analytics tells of a VPN connection.
class GAVpnCustomDimension {
public:
    /// Without a protocol or transport everything is absent.
    GAVpnCustomDimension(std::optional<KRVPNProtocol> vpnProtocol, std::optional<KRVPNTransportLayer> transportLayer,
                         bool isAutomaticProtocol, std::optional<std::string> hostname,
                         std::optional<std::string> ipAddress);
    GAVpnCustomDimension(const KRSettings::VPN& settings, std::optional<std::string> hostname,
                         std::optional<std::string> ipAddress);

    /// "openvpntcp", "ikev2#auto"
    const std::optional<std::string>& vpnProtocol() const { return vpnProtocol_; }
    const std::optional<std::string>& hostname() const { return hostname_; }

    std::optional<std::string> ipAddress;

private:
    std::optional<std::string> vpnProtocol_;
    std::optional<std::string> hostname_;
};

} // namespace kestovane
