/*
 * Turns each engine event into a log line, and lets a few of them do more: a selfhealing result
 * goes to telemetry, and a wanted reconnect goes to the delegate. A reconnect that names a new
 * server first passes through workQueue_, where the name is resolved and the result recorded in
 * the session info, before the delegate hears of the server and then of the reconnect. The
 * delegate is held weakly, so once it is gone events are still logged and recorded, but nobody is
 * asked to reconnect.
 */
#include "PacketTunnel_Tellun/TellunVPNEventHandler.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"

namespace kestovane {

using Code = TellunVPNClient::EventCode;
using Outcome = TellunSelfHealingTelemetryHandler::Outcome;

// The session info manager is copied into both members: moving the parameter into the first would
// leave the telemetry handler with a null pointer.
TellunVPNEventHandler::TellunVPNEventHandler(std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                                             platform::Clock& clock)
    : vpnSessionInfoManager_(vpnSessionInfoManager), selfHealingTelemetryHandler_(vpnSessionInfoManager),
      workQueue_("com.kestovane.tellun.event-handler.work", clock) {}

void TellunVPNEventHandler::handle(Code event, const std::string& data) {
    switch (event) {
    case Code::unknown: logTunnelWarning("Unknown event code: 0"); break;
    case Code::rekeyProcessStarted:
    case Code::rekeyProcessFinished:
    case Code::rekeyInitiated: logTunnel("Rekey event: {}", coding::caseName(event)); break;
    case Code::rekeySuccess: logTunnel("Rekey succeeded"); break;
    case Code::rekeyFailure: logTunnelError("Rekey failed"); break;
    case Code::nonetCheckSuccess: logTunnel("Network check succeeded"); break;
    case Code::nonetCheckFailure: logTunnelWarning("Network check failed"); break;
    case Code::nonetCheckError: logTunnelError("Network check error"); break;
    case Code::selfhealingStarted: logTunnel("Selfhealing service started"); break;
    case Code::selfhealingFinished: logTunnel("Selfhealing service finished"); break;
    case Code::selfhealingNeedReconnect:
        logTunnel("Selfhealing requests reconnect to: {}", data);
        selfHealingTelemetryHandler_.handle(Outcome::reconnectRequested);
        // Without a name the server stays as it is, and the request goes out on the calling
        // thread. With one, handle returns before the reconnect is asked for; the block keeps its
        // own copy of the name, since the reference may not outlive this call.
        if (data.empty())
            requestReconnect();
        else
            workQueue_.async([this, data] { reconnectTo(data); }); // resolving a name blocks
        break;
    case Code::selfhealingFailure:
        logTunnelError("Selfhealing failed");
        selfHealingTelemetryHandler_.handle(Outcome::failed);
        break;
    // The server stays the same here, and telemetry isn't told, as this is no outcome of
    // selfhealing.
    case Code::sessionExpiredNeedReconnect:
        logTunnelWarning("Session expired, reconnecting");
        requestReconnect();
        break;
    }
}

// Runs on workQueue_. A name that doesn't resolve is recorded as a failure, yet the reconnect is
// still requested, with the delegate given the name and no address.
void TellunVPNEventHandler::reconnectTo(const std::string& hostname) {
    const std::optional<std::string> address = NetworkUtilities::resolveHostname(hostname);
    if (address)
        vpnSessionInfoManager_->serverFound(*address);
    else
        vpnSessionInfoManager_->dnsResolutionFailed(hostname, "Failed to resolve selfhealing hostname");
    // The server has to be announced before the reconnect is requested, or the delegate would
    // start reconnecting with the old one.
    if (auto manager = delegate.lock()) manager->selfhealingServerDidChange(hostname, address);
    requestReconnect();
}

// Locking the weak pointer keeps the delegate alive until the call returns.
void TellunVPNEventHandler::requestReconnect() const {
    if (auto manager = delegate.lock()) manager->handleSelfhealingReconnect();
}

} // namespace kestovane
