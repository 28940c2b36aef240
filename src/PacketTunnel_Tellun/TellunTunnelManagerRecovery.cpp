// How a broken tunnel is mended, in steps of growing weight: a reconnect of the session, a self-healing check, a
// restart of the engine's client. And what the physical network has to do with it.

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"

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

void TellunTunnelManager::startNow() {
    if (state_ == State::starting && !session_->context()) tellHost({});
}

void TellunTunnelManager::scheduleReconnect() {
    if (auto parameters = beginReconnect("Reconnect schedule")) s_.reconnectionHandler->scheduleReconnect(*parameters);
}

void TellunTunnelManager::performReconnect() {
    auto parameters = beginReconnect("Reconnect");
    if (!parameters) return;
    parameters->reprobeLinkMTU = true; // something is wrong, perhaps that
    s_.reconnectionHandler->performReconnect(*parameters);
}

std::optional<TellunReconnectionHandler::Parameters> TellunTunnelManager::beginReconnect(const char* name) {
    switch (state_) {
    case State::connected:
    case State::doubtful:
    case State::reconnecting: enter(State::reconnecting); return makeReconnectionParameters();
    case State::connectingAnew:
        // An attempt under way shows by itself how things stand; one that waits comes now.
        if (!nextStep_) break;
        network_.beginSession(currentNetwork()); // or each look at it would bring new retries until one gets that far
        failures_ = 0;
        performFullClientRestart();
        break;
    case State::paused: logTunnel("{} skipped — VPN is paused", name); break;
    case State::starting:
        logTunnel("{} skipped — VPN has not started", name);
        startNow();
        break;
    case State::stopped: break;
    }
    return std::nullopt;
}

TellunReconnectionHandler::Parameters TellunTunnelManager::makeReconnectionParameters() {
    const auto gateway = surroundings_.defaultGateway();
    logTunnel("Refreshed physical gateway: {}", gateway.value_or("nil"));
    const bool sameNetwork = network_.beginSession(currentNetwork());
    if (!sameNetwork) session_->forgetLinkMTU();
    const TellunConnectionContext& context = session_->context().value();
    const auto& options = context.vpnOptions.dynamicOptions;
    reconnectedServer_ = options.serverAddress;
    // The one that this takes the place of may have been about to measure.
    const bool isUnmeasured = s_.reconnectionHandler->isBusy() && !context.knownLinkMTU();
    return {options, options.serverAddress, gateway, context.dnsServers, !sameNetwork || isUnmeasured};
}

void TellunTunnelManager::reconnectDidSucceed(ControlTransportPreference usedTransport) {
    onSerialQueue([this, usedTransport] {
        if (state_ != State::reconnecting || s_.reconnectionHandler->isBusy()) return;
        logTunnel("Reconnect succeeded - resuming no-net pinger");
        s_.vpnSessionInfoManager->setUsedTellunControlTransport(usedTransport);
        enter(State::connected);
        s_.sdnManager->stop(); // a connection that it has may belong to the last session
        s_.sdnManager->wake(tunnelInterfaceName());
        resumePinger();
        restartNetworkMonitoring();
    });
}

void TellunTunnelManager::reconnectDidFail() {
    onSerialQueue([this] {
        if (state_ != State::reconnecting || s_.reconnectionHandler->isBusy())
            return logTunnel("Reconnect failed, and another connection is to come");
        logTunnelError("Reconnect failed, escalating to full client restart");
        stopWatching();
        enter(State::connectingAnew);
        performFullClientRestart();
    });
}

void TellunTunnelManager::linkMTUDidChange(std::int32_t mtu) {
    onSerialQueue([this, mtu] {
        if (!isAtRest()) return; // it belongs to the past
        logTunnel("Session link MTU set to {}", mtu);
        session_->useLinkMTU(mtu, reconnectedServer_);
        s_.vpnSessionInfoManager->setDiscoveredLinkMTU(mtu);
    });
}

// MARK: self-healing

void TellunTunnelManager::attemptSelfhealOrReconnect() {
    logTunnel("Attempting selfheal or reconnect");
    session_->onConnectionQueue(whileAlive([this] {
        if (s_.vpnClient->triggerSelfhealingCheck()) return;
        onSerialQueue([this] {
            if (state_ == State::doubtful) performReconnect();
        });
    }));
}

void TellunTunnelManager::handleSelfhealingReconnect() {
    onSerialQueue([this] {
        if (isPaused()) return logTunnel("Selfhealing reconnect skipped — VPN is paused");
        // An attempt under way goes on with the other server by itself. Were there another for each that fails, nobody
        // would ever give up.
        if (!isAtRest()) return logTunnel("Selfhealing reconnect skipped — VPN is connecting");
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
    logTunnel("Full client restart: scheduling after cleanup delay");
    session_->forgetLinkMTU();
    after(cleanUpDelay, &TellunTunnelManager::executeFullClientRestart);
}

void TellunTunnelManager::executeFullClientRestart() {
    logTunnel("Full client restart: disconnecting...");
    session_->close(whileAlive([this](const Result<>& closed) {
        if (TunnelSession::isPast(closed)) return;
        logTunnel("Full client restart: disconnect result Optional({})", closed.has_value());
        session_->keepTrafficIn(whileAlive([this](const Result<>& kept) {
            if (kept) return connectFreshSession("Full client restart");
            if (!TunnelSession::isPast(kept)) scheduleFullClientRestartRetry(kept.error());
        }));
    }));
}

void TellunTunnelManager::connectFreshSession(const std::string& reason) {
    const auto tunnel = surroundings_.acquireTunnel();
    if (!tunnel) {
        logTunnelError("{}: could not acquire tunnel fd", reason);
        s_.packetTunnelInterface->endProcess(fail("its device is gone"));
    }
    if (!network_.beginSession(currentNetwork())) session_->forgetLinkMTU();
    s_.reconnectionHandler->resetLinkMTUCandidate(reason);
    setTunnelInterfaceName(tunnel->interfaceName);
    session_->open(*tunnel, whileAlive([this, reason](const Result<>& opened) {
        if (TunnelSession::isPast(opened)) return;
        if (!opened) {
            logTunnelError("{}: connect failed, scheduling retry: {}", reason, opened.error().text());
            return scheduleFullClientRestartRetry(opened.error());
        }
        logTunnel("{}: succeeded, resuming monitoring", reason);
        s_.vpnSessionInfoManager->saveSession();
        sessionDidOpen();
    }));
}

/// Without a physical network a failed attempt says nothing about the server: it doesn't count, and the next one comes
/// with the network. Some networks are of a kind that we don't recognise, so there is one every now and then, too.
void TellunTunnelManager::scheduleFullClientRestartRetry(const platform::Error& failure) {
    const auto network = currentNetwork();
    const std::string obstacle = network ? platform::tunnel::explanationOf(failure) : missingNetwork();
    if (!network) {
        network_.update(network);
        session_->repeatServer();
    } else if (++failures_ > mostRetries) {
        logTunnelError("Full client restart: exhausted {} retries, exiting", mostRetries);
        s_.packetTunnelInterface->endProcess(fail(obstacle));
    } else {
        logTunnel("Full client restart: scheduling retry {}/{}", failures_, mostRetries);
    }
    enter(State::connectingAnew, {.obstacle = obstacle});
    restartNetworkMonitoring();
    after(network ? retryDelay : longestWaitForNetwork, &TellunTunnelManager::performFullClientRestart);
}

// MARK: the physical network

std::optional<NetworkFingerprint> TellunTunnelManager::currentNetwork() const {
    return surroundings_.networkFingerprint(networkMonitor_.get());
}

const char* TellunTunnelManager::missingNetwork() const {
    return surroundings_.isOnlineWithoutIPv4() ? NetworkUtilities::noIPv4 : NetworkUtilities::noNetwork;
}

void TellunTunnelManager::handleNetworkPathUpdate() {
    onSerialQueue([this] {
        const auto current = currentNetwork();
        if (isPaused()) {
            // The content blocker passes names on to the network's own servers: another network has others.
            if (network_.updateInPause(current)) startNonVpnWebContentBlocker(true);
        } else if (network_.update(current)) {
            scheduleReconnect();
        } else if (!current && isAtRest() && !isWaking()) {
            enter(State::doubtful, {.obstacle = missingNetwork()});
        }
    });
}

void TellunTunnelManager::handleNetworkChange() {
    onSerialQueue([this] {
        logTunnel("Network change detected");
        if (isWaking()) scheduleWakeReconnectFallback();
    });
}

void TellunTunnelManager::handleNetworkRestored() {
    onSerialQueue([this] {
        logTunnel("Network connectivity restored");
        if (!isPaused()) resumePinger();
        if (isWaking()) scheduleReconnect();
    });
}

void TellunTunnelManager::handleNetworkLost() {
    onSerialQueue([this] {
        logTunnel("Network connectivity lost");
        if (isWaking()) scheduleWakeReconnectFallback();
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
        if (!isAtRest() || isWaking()) return; // a reconnect is under way, or comes soon
        enter(State::doubtful, {.obstacle = "nothing answers through the tunnel"});
        attemptSelfhealOrReconnect();
    });
}

void TellunTunnelManager::noNetCheckSuccessful() {
    onSerialQueue([this] {
        logTunnel("No-net ping: connectivity check passed");
        s_.vpnSessionInfoManager->noNetCheckSuccessful();
        s_.vpnSessionInfoManager->saveSession();
        if (state_ == State::doubtful) enter(State::connected);
    });
}

} // namespace kestovane
