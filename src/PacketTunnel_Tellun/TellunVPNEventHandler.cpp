#include "PacketTunnel_Tellun/TellunVPNEventHandler.h"

#include "KRLog/DiagLog.h"
#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"

namespace kestovane {

using Code = TellunVPNClient::EventCode;
using Outcome = TellunSelfHealingTelemetryHandler::Outcome;

TellunVPNEventHandler::TellunVPNEventHandler(std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                                             platform::Clock& clock)
    : vpnSessionInfoManager_(vpnSessionInfoManager), selfHealingTelemetryHandler_(vpnSessionInfoManager),
      workQueue_("com.kestovane.tellun.event-handler.work", clock) {}

void TellunVPNEventHandler::handle(Code event, const std::string& data) {
    using enum DiagLogFlag;
    auto log = [](const std::string& message, DiagLogFlag flag) { DiagLog::shared()->logTellunEvent(message, flag); };
    switch (event) {
    case Code::unknown: log("Unknown event code: 0", warning); break;
    case Code::rekeyProcessStarted:
    case Code::rekeyProcessFinished:
    case Code::rekeyInitiated: log("Rekey event: " + std::string(coding::caseName(event)), info); break;
    case Code::rekeySuccess: log("Rekey succeeded", info); break;
    case Code::rekeyFailure: log("Rekey failed", error); break;
    case Code::nonetCheckSuccess: log("Network check succeeded", info); break;
    case Code::nonetCheckFailure: log("Network check failed", warning); break;
    case Code::nonetCheckError: log("Network check error", error); break;
    case Code::selfhealingStarted: log("Selfhealing service started", info); break;
    case Code::selfhealingFinished: log("Selfhealing service finished", info); break;
    case Code::selfhealingNeedReconnect:
        log("Selfhealing requests reconnect to: " + data, info);
        selfHealingTelemetryHandler_.handle(Outcome::reconnectRequested);
        if (data.empty())
            requestReconnect();
        else
            workQueue_.async([this, data] { reconnectTo(data); }); // resolving a name blocks
        break;
    case Code::selfhealingFailure:
        log("Selfhealing failed", error);
        selfHealingTelemetryHandler_.handle(Outcome::failed);
        break;
    case Code::sessionExpiredNeedReconnect:
        log("Session expired, reconnecting", warning);
        requestReconnect();
        break;
    }
}

void TellunVPNEventHandler::reconnectTo(const std::string& hostname) {
    const std::optional<std::string> address = NetworkUtilities::resolveHostname(hostname);
    if (address) {
        vpnSessionInfoManager_->newEndpointsResolved({*address});
        vpnSessionInfoManager_->setAvailableServerIps({*address});
        vpnSessionInfoManager_->saveSession();
        DarwinNotifications::tunnelServerIpsChanged.post();
    } else {
        vpnSessionInfoManager_->dnsResolutionFailed(hostname, "Failed to resolve selfhealing hostname");
    }
    if (auto manager = delegate.lock()) manager->selfhealingServerDidChange(hostname, address);
    requestReconnect();
}

void TellunVPNEventHandler::requestReconnect() const {
    if (auto manager = delegate.lock()) manager->handleSelfhealingReconnect();
}

} // namespace kestovane
