#pragma once

#include "KRVPNTellunShared/TellunSelfHealingTelemetryHandler.h"
#include "PacketTunnel_Tellun/TellunVPNClient.h"
#include "PacketTunnel_Tellun/TunnelVpnSessionInfoManager.h"

namespace kestovane {

/// What the events of the engine ask of the tunnel manager. Called from several queues.
class TellunVPNEventHandlerDelegate {
public:
    virtual ~TellunVPNEventHandlerDelegate() = default;
    /// The server to use from now on; its address is absent when the name did not resolve.
    virtual void selfhealingServerDidChange(const std::string& hostname,
                                            const std::optional<std::string>& resolvedIP) = 0;
    virtual void handleSelfhealingReconnect() = 0;
};

/// Turns the engine's events into log lines, telemetry and requests to its delegate.
class TellunVPNEventHandler {
public:
    explicit TellunVPNEventHandler(std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                                   platform::Clock& clock = platform::Clock::system());

    std::weak_ptr<TellunVPNEventHandlerDelegate> delegate;

    /// Called on the main queue.
    void handle(TellunVPNClient::EventCode event, const std::string& data);

private:
    void reconnectTo(const std::string& hostname);
    void requestReconnect() const;

    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager_;
    TellunSelfHealingTelemetryHandler selfHealingTelemetryHandler_;
    platform::Queue workQueue_; // last: its thread ends first
};

} // namespace kestovane
