/*
 * Gathers what the tunnel asks of the system, from its descriptor to names, routes and pings, into
 * replaceable functions, so that one can be swapped without touching its callers.
 */
#pragma once

#include "KRVPNTellunShared/NetworkFingerprint.h"
#include "PacketTunnel_Tellun/TunnelInterface.h"
#include "PacketTunnel_Tellun/TunnelNoNetPinging.h"
#include "PacketTunnel_Tellun/network/NetworkMonitor.h"
#include "platform/Clock.h"

#include <functional>

namespace kestovane {

/// The machine around the tunnel, as the tunnel manager sees it. Tests put their own in its place.
struct TunnelSurroundings {
    // Held by reference, so another clock must outlive this struct, which can be copied but not
    // assigned.
    platform::Clock& clock = platform::Clock::system();
    // Has no default, like the functions below: calling one that was left empty throws
    // std::bad_function_call.
    std::function<std::optional<TunnelFileDescriptorInfo>()> acquireTunnel;
    std::function<std::optional<std::string>(const std::string& host)> resolveHostname;
    std::function<std::optional<std::string>()> defaultGateway;
    std::function<std::optional<NetworkFingerprint>(const NetworkMonitor*)> networkFingerprint;
    std::function<bool()> isOnlineWithoutIPv4;
    std::function<std::shared_ptr<NetworkMonitor>(std::weak_ptr<NetworkMonitorDelegate>)> startNetworkMonitor;
    std::function<std::shared_ptr<TunnelNoNetPinging>(const std::vector<std::string>& dnsServers)> makePinger;
    std::function<void()> startIpRotationListener;

    static TunnelSurroundings real();
};

} // namespace kestovane
