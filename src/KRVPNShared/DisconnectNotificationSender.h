#pragma once

namespace kestovane {

/// Would tell the user that the tunnel has stopped.
class DisconnectNotificationSender {
public:
    /// Does nothing: the application sees the VPN's status by itself. The reason is the system's, as the tunnel gets
    /// it.
    void sendNotificationIfNeeded(int /*stopReason*/) const {}
};

} // namespace kestovane
