/*
 * Reduces a VPN connection to the texts that analytics reports, with the settings constructor
 * handing its current values to the main one.
 */
#include "KRModels/features/GAVpnCustomDimension.h"

#include <algorithm>
#include <cctype>

namespace kestovane {

GAVpnCustomDimension::GAVpnCustomDimension(std::optional<KRVPNProtocol> protocol,
                                           std::optional<KRVPNTransportLayer> transport, bool isAutomaticProtocol,
                                           std::optional<std::string> hostname, std::optional<std::string> ipAddress) {
    if (!protocol || !transport) return;
    std::string text(coding::rawValue(*protocol));
    // Only OpenVPN shows its transport; another protocol gives the same text over either one.
    if (protocol == KRVPNProtocol::openVPN) text += coding::rawValue(*transport);
    // The parameter is unsigned because tolower() is undefined for negative values other than EOF,
    // which a plain char can hold.
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::tolower(c); });
    vpnProtocol_ = text + (isAutomaticProtocol ? "#auto" : "");
    hostname_ = std::move(hostname);
    this->ipAddress = std::move(ipAddress);
}

// Reads the settings once, so later changes to them do not reach this object.
GAVpnCustomDimension::GAVpnCustomDimension(const KRSettings::VPN& settings, std::optional<std::string> hostname,
                                           std::optional<std::string> ipAddress)
    : GAVpnCustomDimension(settings.vpnProtocol.get(), settings.transportLayer.get(),
                           settings.isAutomaticProtocolEnabled.get(), std::move(hostname), std::move(ipAddress)) {}

} // namespace kestovane
