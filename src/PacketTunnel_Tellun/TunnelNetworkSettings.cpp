/*
 * Translates what the server assigned, an internal address with its prefix length, into the
 * settings for the tunnel's interface. makeNetworkSettings takes its routes from makeIPv4Routes,
 * which gets the internal network from networkAddress. Nothing is stored between calls.
 */
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"

#include "KRModels/AppFoundation/Constants.h"
#include "platform/Number.h"

#include <fmt/format.h>
#include <ranges>

namespace kestovane {

using namespace platform::tunnel;

std::string networkAddress(const std::string& address, int prefixLength) {
    std::vector<std::uint32_t> bytes;
    for (auto piece : std::views::split(address, '.')) {
        // A piece that isn't a number from 0 to 255 is left out, so 10.8.x.1 gives three bytes and
        // comes back unchanged.
        if (const auto byte = platform::signedNumberIn<std::uint8_t>(std::string_view(piece.begin(), piece.end())))
            bytes.push_back(*byte);
    }
    if (bytes.size() != 4 || prefixLength < 0 || prefixLength > 32) return address;
    const std::uint32_t whole = bytes[0] << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    const std::uint32_t network = prefixLength == 0 ? 0 : whole & ~0u << (32 - prefixLength);
    return fmt::format("{}.{}.{}.{}", network >> 24, network >> 16 & 255, network >> 8 & 255, network & 255);
}

std::vector<IPv4Route> makeIPv4Routes(const TellunVPNClient::RoutingData& routingData) {
    return {{networkAddress(routingData.internalAddress, routingData.internalAddressMask),
             TellunVPNClient::subnetMaskString(routingData.internalAddressMask), routingData.internalAddress},
            IPv4Route::defaultRoute()};
}

NetworkSettings makeNetworkSettings(const TellunVPNClient::RoutingData& routingData,
                                    const std::optional<std::string>& serverIP,
                                    const std::vector<std::string>& dnsServers, std::int32_t linkMTU) {
    constexpr int overhead = Constants::VPN::tellunTunnelOverheadBytes;
    // Without a known server, loopback stands in as the remote address. The overhead comes off the
    // link's MTU, so that a full packet still fits the link once the tunnel has wrapped it.
    return {
        .remoteAddress = serverIP.value_or("127.0.0.1"),
        .dns = DnsSettings{.servers = dnsServers, .matchDomains = {""}},
        .ipv4 = IPv4Settings{.addresses = {routingData.internalAddress},
                             .subnetMasks = {TellunVPNClient::subnetMaskString(routingData.internalAddressMask)},
                             .includedRoutes = makeIPv4Routes(routingData)},
        .ipv6 = IPv6Settings{.includedRoutes = {IPv6Route::defaultRoute()}},
        .mtu = linkMTU - overhead,
        .overheadBytes = overhead,
    };
}

} // namespace kestovane
