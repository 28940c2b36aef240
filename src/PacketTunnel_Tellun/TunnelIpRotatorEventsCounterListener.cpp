/*
 * Turns rotator status notifications into counters on the current VPN session. A status is handled
 * under the session manager's lock, which also covers lastRotation_: first it may count as a
 * rotation, then as a change of availability. Without a session it is dropped.
 */
#include "PacketTunnel_Tellun/TunnelIpRotatorEventsCounterListener.h"

#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"

namespace kestovane {

// The callback uses the other members, so observer_ is declared last: it is built after them and
// goes before them.
TunnelIpRotatorEventsCounterListener::TunnelIpRotatorEventsCounterListener(
    std::shared_ptr<TunnelSDNManager> sdnManager, std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
    platform::Clock& clock)
    : clock_(clock), vpnSessionInfoManager_(std::move(vpnSessionInfoManager)),
      observer_(platform::NotificationCenter::shared().observe(
          Notification::DARE::ipRotatorStatus, [this](const platform::Notification& notification) {
              if (const auto* status = std::any_cast<IPRotatorStatus>(&notification.object)) onIpRotatorStatus(*status);
          })) {
    // Where rotation can't be had, a default status is posted in place of the service's. The
    // observer is registered by now, so this object hears it too.
    if (!sdnManager->isSDNSupported() || !sdnManager->isRotatorFeatureEnabled())
        Notification::post(Notification::DARE::ipRotatorStatus, IPRotatorStatus());
}

void TunnelIpRotatorEventsCounterListener::onIpRotatorStatus(const IPRotatorStatus& status) {
    std::lock_guard guard(vpnSessionInfoManager_->lock);
    const auto session = vpnSessionInfoManager_->vpnSessionInfo();
    if (!session) return;
    countRotationEvent(status, *session);
    updateAvailability(status, *session);
}

void TunnelIpRotatorEventsCounterListener::countRotationEvent(const IPRotatorStatus& status, VpnSessionInfo& session) {
    const platform::Date now = clock_.date();
    // A rotation counts when it is announced, not when it happens. At 12:00 a next rotation at
    // 12:10 counts once; the same 12:10 reported at 12:01 doesn't, and 12:20 counts again.
    if (!status.enabled || !status.available || !status.nextRotation || *status.nextRotation <= now) return;
    if (status.nextRotation == lastRotation_) return; // the same one, reported again
    lastRotation_ = status.nextRotation;
    session.ipRotatorLastTimestamp = now.secondsSince1970;
    ++session.ipRotatorEventCount;
}

void TunnelIpRotatorEventsCounterListener::updateAvailability(const IPRotatorStatus& status, VpnSessionInfo& session) {
    const bool isAvailable = status.available && status.nextRotation;
    // Only a change gets through: five unavailable reports in a row add one error at most.
    if (session.isIPRotatorAvailable == isAvailable) return;
    session.isIPRotatorAvailable = isAvailable;
    if (!isAvailable) ++session.ipRotatorErrorCount;
}

} // namespace kestovane
