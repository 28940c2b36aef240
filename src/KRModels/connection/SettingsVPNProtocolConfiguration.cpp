/*
 * Builds the protocol choices of the settings, each on its default port, and words them for
 * display.
 */
#include "KRModels/connection/SettingsVPNProtocolConfiguration.h"

#include "Localizations/Settings.h"

namespace kestovane {

namespace {

// The values follow the order of the struct's fields, while defaultPort() takes the layer first.
SettingsVPNProtocolConfiguration onDefaultPort(KRVPNProtocol protocol, KRVPNTransportLayer layer, bool isAutomatic) {
    return {protocol, layer, defaultPort(layer, protocol), isAutomatic};
}

} // namespace

using Configuration = SettingsVPNProtocolConfiguration;
using enum KRVPNTransportLayer;

// These constants are set by function calls at start-up, so static initializers in other source
// files must not rely on them.
const Configuration Configuration::ikev2 = onDefaultPort(KRVPNProtocol::ike, udp, false);
const Configuration Configuration::openVPNUDP = onDefaultPort(KRVPNProtocol::openVPN, udp, false);
const Configuration Configuration::openVPNTCP = onDefaultPort(KRVPNProtocol::openVPN, tcp, false);
const Configuration Configuration::wireGuard = onDefaultPort(KRVPNProtocol::wireGuard, udp, false);
const Configuration Configuration::tellun = onDefaultPort(KRVPNProtocol::tellun, udp, false);

Configuration Configuration::automatic(const AutomaticProtocol& choice) {
    return onDefaultPort(choice.vpnProtocol, choice.transportLayer, true);
}

std::string Configuration::protocolDescription() const {
    const std::string text = localizedDescription(vpnProtocol, transportLayer);
    // A choice made by hand shows its bare name; an automatic one puts that name inside the
    // "currently" text, after the label.
    if (!isAutomatic) return text;
    return L10n::Settings::automaticProtocolLabel() + " " + L10n::Settings::automaticProtocolLabelCurrently(text);
}

} // namespace kestovane
