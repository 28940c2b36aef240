#pragma once
// Looks at the physical network beneath the tunnel. Every call reads the system's state afresh; any thread.
// Failures are logged, and leave the result empty.

#include "KRVPNTellunShared/NetworkFingerprint.h"
#include "platform/network/NetworkPath.h"

#include <cstdint>

namespace kestovane {

struct ActiveInterface {
    std::string name;
    std::uint32_t index = 0;
    bool isUp = false; // and has a carrier
    bool hasIPv4 = false;
};

namespace NetworkUtilities {

/// The router of the primary interface, or of a physical one when the primary is a tunnel.
std::optional<std::string> getDefaultGateway();
/// Nothing when it is a tunnel.
std::optional<std::string> getPrimaryInterface();
/// Neither loopback nor tunnels.
std::vector<ActiveInterface> getAllActiveInterfaces();

/// Identifies the network of the path's physical interface; without a path, of the likeliest one.
std::optional<NetworkFingerprint> networkFingerprint(const std::optional<platform::NetworkPath>& path);

/// Whether the machine is online, and no server can be reached all the same: they have IPv4 addresses.
bool isOnlineWithoutIPv4();
// For the user to read.
inline constexpr const char* noIPv4 = "the network gives no IPv4 address, which the VPN needs";
inline constexpr const char* noNetwork = "this machine has no network";

/// Binds a socket to a physical interface, so that its traffic stays out of the tunnel: to the first preferred
/// one that exists, else to the one in use. False when it stays unbound. Call it before the socket connects.
bool bypassTunnelForSocket(int descriptor,
                           const std::optional<std::vector<std::string>>& preferredInterfaces = std::nullopt);

/// The first IPv4 address of a host; an IPv4 address as it stands. While the tunnel has the system's names, /etc/hosts
/// still counts, and the DNS servers of the physical network are asked, outside the tunnel: it may lead nowhere. Blocks
/// meanwhile.
std::optional<std::string> resolveHostname(const std::string& host);

} // namespace NetworkUtilities

} // namespace kestovane
