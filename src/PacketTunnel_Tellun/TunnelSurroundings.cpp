/*
 * Fills the table with the real machine's functions: some network utilities are passed on as they
 * are, lambdas adapt the rest, and nothing is called until somebody uses an entry.
 */
#include "PacketTunnel_Tellun/TunnelSurroundings.h"

#include "PacketTunnel_Tellun/TunnelIpRotatorEventsCounterListener.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"
#include "VantoDI/DI.h"

namespace kestovane {

TunnelSurroundings TunnelSurroundings::real() {
    return {
        .acquireTunnel = TunnelInterface::acquire,
        .resolveHostname = NetworkUtilities::resolveHostname,
        .defaultGateway = NetworkUtilities::getDefaultGateway,
        .networkFingerprint =
            [](const NetworkMonitor* monitor) {
                // A null monitor is allowed: the fingerprint is then asked for without a path.
                return NetworkUtilities::networkFingerprint(monitor ? monitor->currentPath() : std::nullopt);
            },
        .isOnlineWithoutIPv4 = NetworkUtilities::isOnlineWithoutIPv4,
        .startNetworkMonitor =
            [](std::weak_ptr<NetworkMonitorDelegate> delegate) {
                return std::make_shared<NetworkMonitor>(std::move(delegate));
            },
        .makePinger =
            [](const std::vector<std::string>& dnsServers) { return DI::resolveWith<TunnelNoNetPinging>(dnsServers); },
        .startIpRotationListener = [] { DI::resolve<TunnelIpRotatorEventsCounterListener>(); },
    };
}

} // namespace kestovane
