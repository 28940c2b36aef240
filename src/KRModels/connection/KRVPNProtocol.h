#pragma once
// How the whole system names a VPN connection: protocol, transport and port. The raw values stand in stored
// profiles and preferences.

#include "coding/Enum.h"

#include <cstdint>
#include <filesystem>

namespace kestovane {

CODING_ENUM(KRVPNProtocol, std::string_view, (ike, "IKEv2"), (openVPN, "OpenVPN"), (wireGuard, "WireGuard®"),
            (tellun, "Tellun"))

CODING_ENUM(KRVPNTransportLayer, std::string_view, (udp, "udp"), (tcp, "tcp"))

/// The older enumeration of the same transports.
CODING_ENUM(TransportProtocol, std::string_view, (tcp, "tcp"), (udp, "udp"))

struct KRVPNTransportLayerPort {
    std::uint16_t port = 0;
    bool isObfuscated = false; // whether the traffic on this port is
    CODING_RECORD(KRVPNTransportLayerPort, port, isObfuscated)
};

// MARK: protocols

inline constexpr KRVPNProtocol defaultVPNProtocol = KRVPNProtocol::ike;
/// What this build offers: the direct flavour has no OpenVPN. Settled by `kDIRECT` at the first call.
const std::vector<KRVPNProtocol>& availableProtocols();
/// Each of them with each of its transports.
std::vector<std::pair<KRVPNProtocol, KRVPNTransportLayer>> availableProtocolsWithLayers();

std::vector<KRVPNTransportLayer> availableTransportLayers(KRVPNProtocol);
/// Whether the transferred bytes are counted outside the protocol's own client.
bool supportsTransferByteTelemetry(KRVPNProtocol);
/// The last part of the identifier of the process that runs the protocol, and the plug-in's file name.
std::string plugInBundleIDSuffix(KRVPNProtocol);
std::string pluginName(KRVPNProtocol);
/// The program that runs the protocol; nothing when it is not installed.
std::optional<std::filesystem::path> pluginPath(KRVPNProtocol);

/// For the user's eyes; with a transport, "OpenVPN (UDP)".
std::string localizedDescription(KRVPNProtocol);
std::string localizedDescription(KRVPNProtocol, KRVPNTransportLayer with);

// MARK: transports and ports

std::string localizedDescription(KRVPNTransportLayer);
/// The transport's text in a server configuration: only OpenVPN knows "tcp".
std::string configStringValue(KRVPNTransportLayer, KRVPNProtocol forProtocol);
KRVPNTransportLayerPort defaultPort(KRVPNTransportLayer, KRVPNProtocol forProtocol);

TransportProtocol transportProtocol(KRVPNTransportLayer);
KRVPNTransportLayer legacyTransportLayer(TransportProtocol);

/// "Port(port: 2433, isObfuscated: true)"
std::string description(const KRVPNTransportLayerPort&);

} // namespace kestovane
