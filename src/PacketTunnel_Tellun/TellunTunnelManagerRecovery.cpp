// How a broken tunnel is mended, in steps of growing weight: a reconnect of the session, a self-healing check, a
// restart of the engine's client. And what the physical network has to do with it.

#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TunnelManagerLog.h"
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::fail;
using platform::Result;

namespace {

constexpr auto cleanUpDelay = 1s, retryDelay = 2s, longestWaitForNetwork = 30s;
constexpr int mostRetries = 5;
constexpr std::int32_t defaultLinkMTU = 1440;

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
        wakeReconnectFallback_.cancel();
        wakeReconnectFallback_ = {};
        nextStep_.cancel();
        nextStep_ = {};
    }
    return parameters;
}

std::optional<TellunReconnectionHandler::Parameters> TellunTunnelManager::makeReconnectionParameters() {
    storedPhysicalGateway_ = surroundings_.defaultGateway();
    logTunnel("Refreshed physical gateway: {}", storedPhysicalGateway_.value_or("nil"));
    const bool sameNetwork = refreshNetworkFingerprint();
    if (!storedDynamicOptions_) {
        logTunnelError("Cannot reconnect - no stored dynamic options");
        return std::nullopt;
    }
    return TellunReconnectionHandler::Parameters{*storedDynamicOptions_, storedServerIP_, storedPhysicalGateway_,
                                                 storedDNSServers_, !sameNetwork};
}

void TellunTunnelManager::reconnectDidSucceed(ControlTransportPreference usedTransport) {
    onSerialQueue([this, usedTransport] {
        if (isPaused()) {
            logTunnelWarning("Reconnect finished while paused — disconnecting client");
            return disconnectVPNClientAsync();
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
        stopPinger();
        stopNetworkMonitoring();
        fullRestartRetryCount_ = 0;
        performFullClientRestart();
    });
}

void TellunTunnelManager::linkMTUDidChange(std::int32_t mtu) {
    onSerialQueue([this, mtu] {
        logTunnel("Session link MTU set to {}", mtu);
        storedLinkMTU_ = mtu;
        if (storedDynamicOptions_) storedDynamicOptions_->linkMTU = mtu;
        s_.vpnSessionInfoManager->setDiscoveredLinkMTU(mtu);
    });
}

// MARK: self-healing

void TellunTunnelManager::attemptSelfhealOrReconnect() {
    logTunnel("Attempting selfheal or reconnect");
    onConnectionQueue([this] {
        if (!s_.vpnClient->triggerSelfhealingCheck()) onSerialQueue([this] { performReconnect(); });
    });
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
    onSerialQueue([this, hostname, address = *resolvedIP] {
        storedServerIP_ = address;
        if (!storedDynamicOptions_) return;
        if (address != hostname) storedDynamicOptions_->serverHostname = hostname;
        storedDynamicOptions_->serverAddress = address;
    });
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
    onConnectionQueue([this, begun = epoch()] {
        isEngineConnected_ = false;
        logTunnel("Full client restart: disconnect result Optional({})", s_.vpnClient->disconnect());
        onSerialQueue([this, begun] {
            if (epoch() == begun) connectFreshSession("Full client restart");
        });
    });
}

/// Until a new session brings settings of its own, the last ones take all traffic.
void TellunTunnelManager::keepTrafficIn(std::function<void(const Result<>&)> completion) {
    s_.packetTunnelInterface->setTunnelNetworkSettings(
        savedNetworkSettings_.value_or(Settings::nothingLeaves()),
        [this, weak = weak_from_this(), completion = std::move(completion)](const Result<>& applied) {
            if (auto self = weak.lock()) onSerialQueue([applied, completion] { completion(applied); });
        });
}

void TellunTunnelManager::connectFreshSession(const std::string& reason, std::function<void()> whenTrafficIsIn) {
    if (isPaused()) return logTunnel("{}: skipped — VPN is paused", reason);
    isConnectingAnew_ = true;
    if (!isTrafficIn_)
        return keepTrafficIn([=, this, begun = epoch()](const Result<>& applied) {
            if (whenTrafficIsIn) whenTrafficIsIn();
            if (epoch() != begun) return;
            isTrafficIn_ = applied.has_value();
            if (applied) return connectFreshSession(reason);
            logTunnelError("{}: failed to apply settings: {}", reason, applied.error().text());
            scheduleFullClientRestartRetry();
        });

    const auto tunnel = surroundings_.acquireTunnel();
    if (!tunnel) {
        logTunnelError("{}: could not acquire tunnel fd", reason);
        s_.packetTunnelInterface->endProcess(fail("its device is gone"));
    }
    if (!storedDynamicOptions_) {
        logTunnelError("{}: missing stored options", reason);
        s_.packetTunnelInterface->endProcess(fail("it has never been started"));
    }
    storedPhysicalGateway_ = surroundings_.defaultGateway();
    refreshNetworkFingerprint();
    s_.reconnectionHandler->resetLinkMTUCandidate(reason);
    setTunnelInterfaceName(tunnel->interfaceName);

    const TellunVPNClient::Options options{*storedDynamicOptions_, tunnel->interfaceName,
                                           storedWorkerCount_.value_or(1)};
    const std::int32_t linkMTU = storedLinkMTU_.value_or(defaultLinkMTU);
    onConnectionQueue([this, begun = epoch(), reason, tunnel = *tunnel, options, linkMTU, serverIP = storedServerIP_,
                       dnsServers = storedDNSServers_] {
        const auto connected = connectTunnel(tunnel.fd, options);
        // As at the start: what is applied, and whether it still may be, is settled on the serial queue.
        onSerialQueue([=, this] {
            if (epoch() != begun) return;
            if (!connected) {
                logTunnelError("{}: connect failed, scheduling retry", reason);
                return scheduleFullClientRestartRetry();
            }
            s_.vpnSessionInfoManager->setUsedTellunControlTransport(connected->usedTransport);
            const Settings settings = makeNetworkSettings(connected->routingData, serverIP, dnsServers, linkMTU);
            s_.packetTunnelInterface->setTunnelNetworkSettings(
                settings, [=, this, weak = weak_from_this()](const Result<>& applied) {
                    auto self = weak.lock();
                    if (!self) return;
                    onSerialQueue([=, this] {
                        if (epoch() != begun) return;
                        if (applied) return freshSessionConnected(reason, settings, tunnel.interfaceName);
                        logTunnelError("{}: failed to apply settings: {}", reason, applied.error().text());
                        scheduleFullClientRestartRetry();
                    });
                });
        });
    });
}

void TellunTunnelManager::freshSessionConnected(const std::string& reason, const Settings& settings,
                                                const std::string& interfaceName) {
    fullRestartRetryCount_ = 0;
    isConnectingAnew_ = false;
    savedNetworkSettings_ = settings;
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
    s_.sdnManager->wake(interfaceName);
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
    isWaitingForPhysicalNetwork_ = true;
    if (!networkMonitor_) restartNetworkMonitoring();
    after(longestWaitForNetwork, next);
    return true;
}

// MARK: the physical network

std::optional<NetworkFingerprint> TellunTunnelManager::currentNetwork() const {
    return surroundings_.networkFingerprint(networkMonitor_.get());
}

bool TellunTunnelManager::isSameNetwork(const std::optional<NetworkFingerprint>& current) const {
    return current && storedNetworkFingerprint_ && storedNetworkFingerprint_->isSameNetwork(*current);
}

bool TellunTunnelManager::refreshNetworkFingerprint() {
    const auto current = currentNetwork();
    const bool same = isSameNetwork(current);
    // The stored one may know more about the same router.
    if (current && !(same && !current->gateway.identity)) storedNetworkFingerprint_ = current;
    logTunnel("Network: {}, same as before: {}", current ? current->description() : "nil", same);
    return same;
}

void TellunTunnelManager::handleNetworkPathUpdate() {
    onSerialQueue([this] {
        if (isPaused()) return followNetworkInPause();
        const auto current = currentNetwork();
        if (!current) {
            logTunnel("No physical network, waiting");
            isWaitingForPhysicalNetwork_ = true;
            return;
        }
        const bool wasWaiting = std::exchange(isWaitingForPhysicalNetwork_, false);
        if (!storedNetworkFingerprint_) {
            storedNetworkFingerprint_ = current;
            if (wasWaiting) scheduleReconnect();
            return;
        }
        if (!isSameNetwork(current)) {
            logTunnel("Network changed from {} to {}, reconnecting", storedNetworkFingerprint_->description(),
                      current->description());
            return scheduleReconnect();
        }
        if (current->gateway.identity) storedNetworkFingerprint_ = current;
        if (!wasWaiting) return;
        logTunnel("Network {} is back, reconnecting", current->description());
        scheduleReconnect();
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
        onConnectionQueue([this] {
            logTunnel("Network availability through tunnel: {}", coding::caseName(s_.vpnClient->isNetworkAvailable()));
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
        stopPinger();
        stopNetworkMonitoring();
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
