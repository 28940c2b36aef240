#pragma once

#include "PacketTunnel_Tellun/TunnelSDNManager.h"
#include "platform/NotificationCenter.h"

namespace kestovane {

/// Counts into the session how often the user's address was rotated, and how often rotation was not to be had.
class TunnelIpRotatorEventsCounterListener {
public:
    TunnelIpRotatorEventsCounterListener(std::shared_ptr<TunnelSDNManager> sdnManager,
                                         std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                                         platform::Clock& clock = platform::Clock::system());

private:
    void onIpRotatorStatus(const IPRotatorStatus& status);
    void countRotationEvent(const IPRotatorStatus& status, VpnSessionInfo& session);
    void updateAvailability(const IPRotatorStatus& status, VpnSessionInfo& session);

    platform::Clock& clock_;
    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager_;
    std::optional<platform::Date> lastRotation_; // the last one that was counted
    platform::NotificationCenter::Observer observer_;
};

} // namespace kestovane
