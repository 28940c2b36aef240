#pragma once

#include "PacketTunnel_Tellun/TellunVPNClient.h"
#include "platform/tunnel/NetworkSettings.h"

namespace kestovane {

/// The internal network through the internal address, then everything.
std::vector<platform::tunnel::IPv4Route> makeIPv4Routes(const TellunVPNClient::RoutingData& routingData);

/// The settings of a connected tunnel: all traffic and all names go through it. IPv6 has no address there, so that it
/// can't leave beside the tunnel.
platform::tunnel::NetworkSettings makeNetworkSettings(const TellunVPNClient::RoutingData& routingData,
                                                      const std::optional<std::string>& serverIP,
                                                      const std::vector<std::string>& dnsServers, std::int32_t linkMTU);

/// The first `prefixLength` bits of a dotted address; anything else comes back as it is.
std::string networkAddress(const std::string& address, int prefixLength);

} // namespace kestovane
