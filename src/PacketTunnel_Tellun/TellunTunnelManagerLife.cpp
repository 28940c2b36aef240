// What runs beside a connected tunnel, and how the tunnel stops, sleeps and wakes.

#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TunnelManagerLog.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::fail;
using platform::Result;

namespace {

constexpr int userInitiated = 1; // a stop reason of the system's
constexpr auto wakeGrace = 5s;

} // namespace

void TellunTunnelManager::finalizeTunnelStart(const Settings& settings) {
    savedNetworkSettings_ = settings;
    isTrafficIn_ = true;
    s_.vpnSessionInfoManager->vpnConnected(activationAttemptId_);
    if (const auto remaining = s_.tunnelPauseVpnManager->remainingPauseSeconds(); remaining.value_or(0) > 0) {
        logTunnel("Resuming paused state with {}s remaining", *remaining);
        return pauseVPN(*remaining);
    }
    configureWebContentBlockerOnTunnelStart();
    restartNetworkMonitoring();
    s_.sdnManager->start(tunnelInterfaceName());
    surroundings_.startIpRotationListener();
    startNoNetPinger();
}

void TellunTunnelManager::applyNetworkSettings(const Settings& settings, Completion completion) {
    onSerialQueue(
        [this, settings, completion] {
            if (isPaused()) {
                logTunnelWarning("Network settings update refused — VPN is paused");
                disconnectVPNClientAsync();
                return completion(fail(providerError(6, "VPN is paused")));
            }
            s_.packetTunnelInterface->setTunnelNetworkSettings(
                settings, [this, weak = weak_from_this(), settings, completion](const Result<>& applied) {
                    if (auto self = weak.lock(); self && applied)
                        onSerialQueue([this, settings] { savedNetworkSettings_ = settings; });
                    completion(applied);
                });
        },
        [completion] { completion(fail(providerError(1, "Manager deallocated"))); });
}

void TellunTunnelManager::configureWebContentBlockerOnTunnelStart() {
    logTunnel("WCB configureWebContentBlockerOnTunnelStart called");
    if (!s_.tunnelPreferences->isWebContentBlockerEnabled.get())
        return logTunnel("WCB skipped — not enabled in tunnel preferences");
    const auto categories = s_.tunnelPreferences->webContentBlockerCategories.get();
    if (!categories) return logTunnel("WCB skipped — no categories in tunnel preferences");
    logTunnel("WCB starting on tunnel connect with categories: {}", *categories);
    onConnectionQueue([this, mask = *categories] {
        s_.webContentBlockerManager->startVpnWebContentBlocker(s_.packetTunnelInterface->protocolConfiguration(), mask);
        refreshTunnelNetworkSettingsForWebContentBlocker({});
    });
}

// The system may remember names from before the filter's change. Its memory is emptied; the routes stay, so that
// nothing leaves beside the tunnel meanwhile.
void TellunTunnelManager::refreshTunnelNetworkSettingsForWebContentBlocker(std::function<void()> completion) {
    auto done = [completion] {
        if (completion) completion();
    };
    onSerialQueue(
        [this, done] {
            if (!savedNetworkSettings_) {
                logTunnel("WCB DNS flush skipped: no cached tunnel network settings");
                return done();
            }
            logTunnel("WCB flushing DNS cache");
            s_.packetTunnelInterface->flushDnsCache([done](const Result<>& flushed) {
                if (flushed)
                    logTunnel("WCB DNS flush completed successfully");
                else
                    logTunnelError("WCB DNS flush failed: {}", flushed.error().text());
                done();
            });
        },
        done);
}

void TellunTunnelManager::restartNetworkMonitoring() {
    stopNetworkMonitoring();
    networkMonitor_ = surroundings_.startNetworkMonitor(weak_from_this());
}

void TellunTunnelManager::stopNetworkMonitoring() {
    if (networkMonitor_) networkMonitor_->stop();
    networkMonitor_ = nullptr;
}

void TellunTunnelManager::startNoNetPinger() {
    tunnelNoNetPingManager_ = surroundings_.makePinger(storedDNSServers_);
    if (tunnelNoNetPingManager_) tunnelNoNetPingManager_->_tunnelStarted(tunnelInterfaceName());
}

void TellunTunnelManager::stopPinger() {
    if (tunnelNoNetPingManager_) tunnelNoNetPingManager_->_stop();
}

void TellunTunnelManager::resumePinger() {
    if (tunnelNoNetPingManager_) tunnelNoNetPingManager_->_resume();
}

// MARK: stop

void TellunTunnelManager::stopTunnel(int reason, std::function<void()> completionHandler) {
    auto finish = [provider = s_.packetTunnelInterface, completionHandler] {
        completionHandler();
        provider->endProcess();
    };
    onSerialQueue(
        [this, reason, finish] {
            const bool paused = isPaused();
            if (reason == userInitiated && (paused || s_.tunnelPauseVpnManager->isVpnPaused())) {
                logTunnel("User-initiated stop while paused — clearing pause state");
                s_.tunnelPauseVpnManager->cancelTimerOnly();
            }
            setPaused(paused); // whatever is under way belongs to the past
            if (paused) s_.webContentBlockerManager->stopNonVpnWebContentBlocker();
            wakeReconnectFallback_.cancel();
            s_.reconnectionHandler->resetLinkMTUCandidate("tunnel stopped");
            stopPinger();
            stopNetworkMonitoring();
            s_.sdnManager->stop();
            s_.vpnSessionInfoManager->stopTunnel(reason);
            onConnectionQueue([this, paused, finish] {
                if (!paused) s_.webContentBlockerManager->stopVpnWebContentBlocker();
                if (std::exchange(isEngineConnected_, false)) s_.vpnClient->disconnect();
                finish();
            });
        },
        finish);
}

// MARK: sleep and wake

void TellunTunnelManager::sleep(std::function<void()> completionHandler) {
    onSerialQueue(
        [this, completionHandler] {
            wakeReconnectFallback_.cancel();
            wakeReconnectFallback_ = {};
            stopPinger();
            stopNetworkMonitoring();
            s_.sdnManager->stop();
            s_.vpnSessionInfoManager->sleep();
            completionHandler();
        },
        completionHandler);
}

void TellunTunnelManager::handleSystemWake() {
    onSerialQueue([this] {
        s_.vpnSessionInfoManager->wake();
        if (isPaused()) {
            restartNetworkMonitoring();
            return logTunnel("System wake while paused — skipping reconnect");
        }
        isRecoveringFromFullRestart_ = false;
        restartNetworkMonitoring();
        scheduleWakeReconnectFallback();
        s_.sdnManager->wake(tunnelInterfaceName());
    });
}

void TellunTunnelManager::scheduleWakeReconnectFallback() {
    wakeReconnectFallback_.cancel();
    wakeReconnectFallback_ = serialQueue_.after(wakeGrace, [weak = weak_from_this()] {
        if (auto self = weak.lock()) self->wakeReconnectFallbackFired();
    });
}

void TellunTunnelManager::wakeReconnectFallbackFired() {
    wakeReconnectFallback_ = {};
    logTunnel("Wake reconnect fallback fired — no network change observed after wake");
    performReconnect();
}

} // namespace kestovane
