// How a broken tunnel is mended, in steps of growing weight: a reconnect of the session, a self-healing check, a
// restart of the engine's client. And what the physical network has to do with it.

#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TunnelManagerLog.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::fail;
using platform::Result;

namespace {

constexpr auto cleanUpDelay = 1s, retryDelay = 2s, longestWaitForNetwork = 30s;
constexpr int mostRetries = 5;

} // namespace

// MARK: reconnect

void TellunTunnelManager::reconnectTunnel() {
    onSerialQueue([this] {
        logTunnel("Full tunnel reconnection requested");
        performReconnect();
    });
}

void TellunTunnelManager::scheduleReconnect() {
    if (auto parameters = parametersUnlessPaused("Reconnect schedule skipped — VPN is paused"))
        s_.reconnectionHandler->scheduleReconnect(*parameters);
}

void TellunTunnelManager::performReconnect() {
    if (auto parameters = parametersUnlessPaused("Reconnect skipped — VPN is paused"))
        s_.reconnectionHandler->performReconnect(*parameters);
}

std::optional<TellunReconnectionHandler::Parameters>
TellunTunnelManager::parametersUnlessPaused(const std::string& whenPaused) {
    if (isPaused()) {
        logTunnel("{}", whenPaused);
        return std::nullopt;
    }
    if (isConnectingAnew_) {
        // There is no session to reconnect. An attempt under way shows by itself how things stand; one that waits comes
        // now.
        if (nextStep_) {
            fullRestartRetryCount_ = 0;
            performFullClientRestart();
        }
        return std::nullopt;
    }
    auto parameters = makeReconnectionParameters();
    if (parameters) {
        cancel(wakeReconnectFallback_);
        cancel(nextStep_);
    }
    return parameters;
}

std::optional<TellunReconnectionHandler::Parameters> TellunTunnelManager::makeReconnectionParameters() {
    const auto gateway = surroundings_.defaultGateway();
    logTunnel("Refreshed physical gateway: {}", gateway.value_or("nil"));
    const bool sameNetwork = network_.beginSession(currentNetwork());
    const auto& context = session_->context();
    if (!context) {
        logTunnelError("Cannot reconnect - no stored dynamic options");
        return std::nullopt;
    }
    return TellunReconnectionHandler::Parameters{context->vpnOptions.dynamicOptions, context->serverIP, gateway,
                                                 context->dnsServers, !sameNetwork};
}

void TellunTunnelManager::reconnectDidSucceed(ControlTransportPreference usedTransport) {
    onSerialQueue([this, usedTransport] {
        if (isPaused()) {
            logTunnelWarning("Reconnect finished while paused — disconnecting client");
            return session_->close();
        }
        logTunnel("Reconnect succeeded - resuming no-net pinger");
        s_.vpnSessionInfoManager->setUsedTellunControlTransport(usedTransport);
        isRecoveringFromFullRestart_ = false;
        resumePinger();
        restartNetworkMonitoring();
    });
}

void TellunTunnelManager::reconnectDidFail() {
    onSerialQueue([this] {
        if (isPaused() || isConnectingAnew_) return logTunnel("Reconnect failed, and another connection is to come");
        if (waitForNetwork(&TellunTunnelManager::performReconnect)) return;
        logTunnelError("Reconnect failed, escalating to full client restart");
        s_.reconnectionHandler->cancelPendingWork();
        stopWatching();
        fullRestartRetryCount_ = 0;
        performFullClientRestart();
    });
}

void TellunTunnelManager::linkMTUDidChange(std::int32_t mtu) {
    onSerialQueue([this, mtu] {
        logTunnel("Session link MTU set to {}", mtu);
        session_->useLinkMTU(mtu);
        s_.vpnSessionInfoManager->setDiscoveredLinkMTU(mtu);
    });
}

// MARK: self-healing

void TellunTunnelManager::attemptSelfhealOrReconnect() {
    logTunnel("Attempting selfheal or reconnect");
    session_->onConnectionQueue(whileAlive([this] {
        if (!s_.vpnClient->triggerSelfhealingCheck()) onSerialQueue([this] { performReconnect(); });
    }));
}

void TellunTunnelManager::handleSelfhealingReconnect() {
    onSerialQueue([this] {
        if (isPaused()) return logTunnel("Selfhealing reconnect skipped — VPN is paused");
        logTunnel("Selfhealing reconnect initiated");
        performReconnect();
    });
}

void TellunTunnelManager::selfhealingServerDidChange(const std::string& hostname,
                                                     const std::optional<std::string>& resolvedIP) {
    if (!resolvedIP) return; // the server known so far is better than none
    onSerialQueue([this, hostname, address = *resolvedIP] { session_->useServer(hostname, address); });
}

// MARK: restart of the client

void TellunTunnelManager::performFullClientRestart() {
    if (isPaused()) return logTunnel("Full client restart skipped — VPN is paused");
    isRecoveringFromFullRestart_ = isConnectingAnew_ = true;
    logTunnel("Full client restart: scheduling after cleanup delay");
    after(cleanUpDelay, &TellunTunnelManager::executeFullClientRestart);
}

void TellunTunnelManager::executeFullClientRestart() {
    logTunnel("Full client restart: disconnecting...");
    session_->close(whileAlive([this](const Result<>& closed) {
        if (TunnelSession::isPast(closed)) return;
        logTunnel("Full client restart: disconnect result Optional({})", closed.has_value());
        connectFreshSession("Full client restart");
    }));
}

void TellunTunnelManager::connectFreshSession(const std::string& reason, std::function<void()> whenTrafficIsIn) {
    if (isPaused()) return logTunnel("{}: skipped — VPN is paused", reason);
    isConnectingAnew_ = true;
    session_->keepTrafficIn(whileAlive([this, reason, whenTrafficIsIn](const Result<>& kept) {
        if (whenTrafficIsIn) whenTrafficIsIn();
        if (TunnelSession::isPast(kept)) return;
        if (kept) return openFreshSession(reason);
        logTunnelError("{}: failed to apply settings: {}", reason, kept.error().text());
        scheduleFullClientRestartRetry();
    }));
}

void TellunTunnelManager::openFreshSession(const std::string& reason) {
    const auto tunnel = surroundings_.acquireTunnel();
    if (!tunnel) {
        logTunnelError("{}: could not acquire tunnel fd", reason);
        s_.packetTunnelInterface->endProcess(fail("its device is gone"));
    }
    if (!session_->context()) {
        logTunnelError("{}: missing stored options", reason);
        s_.packetTunnelInterface->endProcess(fail("it has never been started"));
    }
    network_.beginSession(currentNetwork());
    s_.reconnectionHandler->resetLinkMTUCandidate(reason);
    setTunnelInterfaceName(tunnel->interfaceName);
    session_->open(*tunnel, whileAlive([this, reason](const Result<>& opened) {
        if (TunnelSession::isPast(opened)) return;
        if (opened) return freshSessionConnected(reason);
        if (opened.error().code() == TunnelSession::connectFailed)
            logTunnelError("{}: connect failed, scheduling retry", reason);
        else
            logTunnelError("{}: failed to apply settings: {}", reason, opened.error().text());
        scheduleFullClientRestartRetry();
    }));
}

void TellunTunnelManager::freshSessionConnected(const std::string& reason) {
    fullRestartRetryCount_ = 0;
    isConnectingAnew_ = false;
    logTunnel("{}: succeeded, resuming monitoring", reason);
    s_.vpnSessionInfoManager->saveSession();
    configureWebContentBlockerOnTunnelStart();
    if (tunnelNoNetPingManager_) {
        resumePinger();
    } else { // the start was paused before it came to these
        surroundings_.startIpRotationListener();
        startNoNetPinger();
    }
    restartNetworkMonitoring();
    s_.sdnManager->wake(tunnelInterfaceName());
}

void TellunTunnelManager::scheduleFullClientRestartRetry() {
    if (isPaused()) return logTunnel("Full client restart retry skipped — VPN is paused");
    if (waitForNetwork(&TellunTunnelManager::performFullClientRestart)) return;
    if (++fullRestartRetryCount_ > mostRetries) {
        logTunnelError("Full client restart: exhausted {} retries, exiting", mostRetries);
        s_.packetTunnelInterface->endProcess(fail("no connection to its server"));
    }
    logTunnel("Full client restart: scheduling retry {}/{}", fullRestartRetryCount_, mostRetries);
    restartNetworkMonitoring();
    after(retryDelay, &TellunTunnelManager::performFullClientRestart);
}

/// Without a physical network a failed attempt says nothing about the server: it doesn't count, and the next one comes
/// with the network. Some networks are of a kind that we don't recognise, so there is one every now and then, too.
bool TellunTunnelManager::waitForNetwork(void (TellunTunnelManager::*next)()) {
    if (currentNetwork()) return false;
    logTunnel("No physical network, waiting");
    network_.wait();
    if (!networkMonitor_) restartNetworkMonitoring();
    after(longestWaitForNetwork, next);
    return true;
}

// MARK: the physical network

std::optional<NetworkFingerprint> TellunTunnelManager::currentNetwork() const {
    return surroundings_.networkFingerprint(networkMonitor_.get());
}

void TellunTunnelManager::handleNetworkPathUpdate() {
    onSerialQueue([this] {
        const auto current = currentNetwork();
        if (!isPaused()) {
            if (network_.update(current)) scheduleReconnect();
        } else if (network_.updateInPause(current)) {
            // The content blocker passes names on to the network's own servers: another network has others.
            startNonVpnWebContentBlocker(true);
        }
    });
}

void TellunTunnelManager::handleNetworkChange() {
    onSerialQueue([this] {
        logTunnel("Network change detected");
        if (wakeReconnectFallback_) scheduleWakeReconnectFallback();
    });
}

void TellunTunnelManager::handleNetworkRestored() {
    onSerialQueue([this] {
        logTunnel("Network connectivity restored");
        if (!isPaused()) resumePinger();
        if (wakeReconnectFallback_) scheduleReconnect();
    });
}

void TellunTunnelManager::handleNetworkLost() {
    onSerialQueue([this] {
        logTunnel("Network connectivity lost");
        if (wakeReconnectFallback_) scheduleWakeReconnectFallback();
        stopPinger();
        session_->onConnectionQueue([client = s_.vpnClient] {
            logTunnel("Network availability through tunnel: {}", coding::caseName(client->isNetworkAvailable()));
        });
    });
}

// MARK: the checks through the tunnel

void TellunTunnelManager::noNetDetected(const std::vector<platform::Error>& with) {
    onSerialQueue([this, with] {
        if (isPaused()) return;
        logTunnelError("No-net ping: connectivity loss detected");
        s_.vpnSessionInfoManager->noNetDetected(with);
        s_.vpnSessionInfoManager->saveSession();
        if (!isRecoveringFromFullRestart_) return attemptSelfhealOrReconnect();
        logTunnelError("No-net after full restart — retrying restart directly");
        s_.reconnectionHandler->cancelPendingWork();
        stopWatching();
        performFullClientRestart();
    });
}

void TellunTunnelManager::noNetCheckSuccessful() {
    onSerialQueue([this] {
        logTunnel("No-net ping: connectivity check passed");
        s_.vpnSessionInfoManager->noNetCheckSuccessful();
        s_.vpnSessionInfoManager->saveSession();
        if (!isRecoveringFromFullRestart_) return;
        logTunnel("Full restart recovery confirmed — data plane operational");
        isRecoveringFromFullRestart_ = false;
    });
}

} // namespace kestovane
