#pragma once
// What the notifications about the VPN carry as their object, within one process. Poster and observer agree on a type
// for each name:
//
//     center.post(Notification::vpnConnectIntent, VPNConnectIntentNotification{source, server, now});
//     std::any_cast<VPNConnectIntentNotification>(notification.object)
//
// `ChangeVpnProfileNotification` and `VpnConnectionStateNotification` go by shared pointer: all observers see one
// object, and what one of them changes. Those that change it do so on the main queue.

#include "KRModels/connection/SettingsVPNProtocolConfiguration.h"
#include "KRModels/connection/VPNServerData.h"
#include "KRModels/connection/VpnConnectionManagerState.h"
#include "KRModels/features/ConnectionEventSource.h"
#include "KRModels/locations/ClusterSelection.h"
#include "platform/tunnel/VpnProfile.h"

namespace kestovane {

// MARK: what was asked for

struct VPNConnectIntentNotification {
    ConnectionEventSource source{};
    VPNServerData vpnServer; // to connect to
    platform::Date date;
};
struct VPNCancelIntentNotification {
    ConnectionEventSource source{};
    platform::Date date;
};
struct VPNDisconnectIntentNotification {
    ConnectionEventSource source{};
    platform::Date date;
};
struct ChangeServerNotification {
    ClusterSelection selection;
};
struct ChangeVpnProfileNotification {
    const SettingsVPNProtocolConfiguration fromConfiguration;
    const SettingsVPNProtocolConfiguration toConfiguration;
};
/// Asks to bring the system's VPN profile in line with the settings.
struct VpnSettingsSynchronizationUpdate {
    std::shared_ptr<platform::tunnel::VpnConnection> connection; // null for none
    bool force = false;
    std::shared_ptr<platform::tunnel::VpnProfile> manager; // null for none
};

// MARK: how the connection stands

struct VPNConnectionNotification {
    std::shared_ptr<platform::tunnel::VpnConnection> connection; // never null
    KRVPNProtocol vpnProtocol{};
    KRVPNTransportLayer transportProtocol{};
    std::uint16_t port = 0;
    std::optional<platform::Date> connectionDate;

    /// As it is now, not as it was when the notification was posted.
    platform::tunnel::VpnStatus status() const { return connection->status(); }
};
struct VpnUINotification {
    platform::tunnel::VpnStatus status{};
    KRVPNProtocol vpnProtocol{};
    KRVPNTransportLayer transportProtocol{};
    std::uint16_t port = 0;
    VpnConnectionManagerState vpnConnectionManagerState{};
    std::optional<platform::Date> connectionDate;
    bool isUserIntent = false;
};
struct VpnConnectionStateNotification {
    const VpnConnectionManagerState state{};
    bool isUserIntent = false;
    bool isReconnectIntent = false;
    std::optional<platform::Date> connectionDate = {};
    platform::Date eventDate = platform::Clock::system().date();
};
struct VPNConnectionResumedNotification {
    double duration = 0; // of the pause, in seconds
    platform::Date date;
};

// MARK: the automatic mode

struct VPNAutoProtocolStartedNotification {
    double timestamp = 0; // seconds
    std::string vpnServerIp;
    std::string vpnProtocol;
    std::string errorCode;
};
struct VPNAutoProtocolFailedNotification {
    std::int64_t attempt = 0;
    std::string errorDescription;
};

// MARK: features

struct FirewallNotification {
    bool allowDns = false;
};
struct MultihopExitLocationStateChangeNotification {
    double timestamp = 0; // seconds
    bool isDown = false;
};

} // namespace kestovane
