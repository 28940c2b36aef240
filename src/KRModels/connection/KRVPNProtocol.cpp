/*
 * Answers what a protocol offers and what it is called: transports, plug-in, texts and default
 * port. Only OpenVPN has a choice of transport, so the functions that take a protocol and a layer
 * heed the layer for OpenVPN alone. The list of available protocols is built once and kept; the
 * pairs with transports are put together from it at each call.
 */
#include "KRModels/connection/KRVPNProtocol.h"

#include "BundleUtils/BuildFlavour.h"
#include "BundleUtils/BundleUtils.h"

namespace kestovane {

using enum KRVPNProtocol;
using enum KRVPNTransportLayer;

const std::vector<KRVPNProtocol>& availableProtocols() {
    static const std::vector<KRVPNProtocol> protocols = [] {
        std::vector<KRVPNProtocol> all = coding::allCases<KRVPNProtocol>();
        // Only the offer shrinks. The other functions don't consult this list and still answer for
        // openVPN, for instance when a stored profile names it.
        if (kDIRECT) std::erase(all, openVPN);
        return all;
    }();
    return protocols;
}

// With OpenVPN there are five pairs, as it comes once with udp and once with tcp; without it there
// are three, all udp.
std::vector<std::pair<KRVPNProtocol, KRVPNTransportLayer>> availableProtocolsWithLayers() {
    std::vector<std::pair<KRVPNProtocol, KRVPNTransportLayer>> pairs;
    for (KRVPNProtocol protocol : availableProtocols())
        for (KRVPNTransportLayer layer : availableTransportLayers(protocol)) pairs.emplace_back(protocol, layer);
    return pairs;
}

std::vector<KRVPNTransportLayer> availableTransportLayers(KRVPNProtocol protocol) {
    return protocol == openVPN ? std::vector{udp, tcp} : std::vector{udp};
}

bool supportsTransferByteTelemetry(KRVPNProtocol protocol) { return protocol == openVPN || protocol == wireGuard; }

std::string plugInBundleIDSuffix(KRVPNProtocol protocol) {
    switch (protocol) {
    case ike: return "neagent"; // the system's own agent
    case openVPN: return "PacketTunnel-OpenVPN";
    case wireGuard: return "PacketTunnel-WireGuard";
    case tellun: return "PacketTunnel-Tellun";
    }
    return "";
}

std::string pluginName(KRVPNProtocol protocol) {
    switch (protocol) {
    case ike: return "neagent";
    case openVPN: return "Kestovane. OpenVPN";
    case wireGuard: return "Kestovane. WireGuard";
    case tellun: return "Kestovane. Tellun";
    }
    return "";
}

// The file name is built from pluginName, so that text must match the installed bundle letter for
// letter, spaces included. For ike the path is returned without a look at the disk.
std::optional<std::filesystem::path> pluginPath(KRVPNProtocol protocol) {
    if (protocol == ike) return "/usr/libexec/neagent";
    const auto path = BundleUtils::mainApp().resources / "PlugIns" / (pluginName(protocol) + ".appex");
    // With an error code exists doesn't throw; a path that can't be examined counts as not
    // installed.
    std::error_code error;
    return std::filesystem::exists(path, error) ? std::optional(path) : std::nullopt;
}

// The text shown is also the raw value that stored profiles hold, so changing the wording there
// would change what is recognised when they are read.
std::string localizedDescription(KRVPNProtocol protocol) { return std::string(coding::rawValue(protocol)); }

std::string localizedDescription(KRVPNProtocol protocol, KRVPNTransportLayer with) {
    std::string text = localizedDescription(protocol);
    return protocol == openVPN ? text + " (" + localizedDescription(with) + ")" : text;
}

std::string localizedDescription(KRVPNTransportLayer layer) { return layer == tcp ? "TCP" : "UDP"; }

std::string configStringValue(KRVPNTransportLayer layer, KRVPNProtocol forProtocol) {
    // A layer of tcp is overruled for the other protocols, which have udp only.
    return std::string(coding::rawValue(forProtocol == openVPN ? layer : udp));
}

KRVPNTransportLayerPort defaultPort(KRVPNTransportLayer layer, KRVPNProtocol forProtocol) {
    switch (forProtocol) {
    case ike: return {4500};
    case openVPN: return {static_cast<std::uint16_t>(layer == tcp ? 7443 : 2433), true};
    case wireGuard: return {51820};
    case tellun: return {2433};
    }
    return {};
}

TransportProtocol transportProtocol(KRVPNTransportLayer layer) {
    return layer == tcp ? TransportProtocol::tcp : TransportProtocol::udp;
}

// The two enumerations declare tcp and udp in opposite order, so they are matched by name; a cast
// would swap them.
KRVPNTransportLayer legacyTransportLayer(TransportProtocol transport) {
    return transport == TransportProtocol::tcp ? tcp : udp;
}

std::string description(const KRVPNTransportLayerPort& port) {
    return "Port(port: " + std::to_string(port.port) + ", isObfuscated: " + (port.isObfuscated ? "true" : "false") +
           ")";
}

} // namespace kestovane
