// What runs beside a connected tunnel, and how the tunnel stops, sleeps and wakes.

#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::fail;
using platform::Result;
using platform::tunnel::StopReason;

namespace {

// How long after a wake the session is left as it is before `wakeReconnectFallbackFired` renews
// it. Entering any other state within that time drops the planned step.
constexpr auto wakeGrace = 5s;
/// From the announcement of a sleep, by a clock that stands still in it.
constexpr auto longestWayToSleep = 30s;

} // namespace

void TellunTunnelManager::applyNetworkSettings(const platform::tunnel::NetworkSettings& settings,
                                               Completion completion) {
    onSerialQueue(
        [this, settings, completion] {
            // A reconnect may deliver its settings after a pause has begun. Applying them would
            // draw traffic back into the tunnel, so they are refused with error 6 and the session
            // is closed.
            if (!isPaused()) return session_->apply(settings, completion);
            logTunnelWarning("Network settings update refused — VPN is paused");
            session_->close();
            completion(fail(providerError(6, "VPN is paused")));
        },
        [completion] { completion(fail(providerError(1, "Manager deallocated"))); });
}

void TellunTunnelManager::sessionDidOpen() {
    // True for the first session alone. With 40 seconds left of a stored pause, `pauseVPN(40)` is
    // called at once and the method returns, so the state never becomes `connected` and none of
    // the watching below begins.
    if (!std::exchange(isConnectionRecorded_, true)) {
        s_.vpnSessionInfoManager->vpnConnected(activationAttemptId_);
        if (const auto remaining = s_.tunnelPauseVpnManager->takeStoredPause()) {
            logTunnel("Resuming paused state with {}s remaining", *remaining);
            return pauseVPN(*remaining);
        }
    }
    enter(State::connected);
    configureWebContentBlockerOnTunnelStart();
    restartNetworkMonitoring();
    s_.sdnManager->stop(); // a connection that it has belongs to the last session
    // The pinger outlives its session: `stopPinger` halts it but keeps the object. Its presence
    // therefore means that the one-time start below has been done, and a later session only wakes
    // and resumes. If `makePinger` gave none, the next session takes the lower path again.
    if (tunnelNoNetPingManager_) {
        s_.sdnManager->wake(tunnelInterfaceName());
        return resumePinger();
    }
    s_.sdnManager->start(tunnelInterfaceName());
    surroundings_.startIpRotationListener();
    startNoNetPinger();
}

void TellunTunnelManager::configureWebContentBlockerOnTunnelStart() {
    logTunnel("WCB configureWebContentBlockerOnTunnelStart called");
    if (!s_.tunnelPreferences->isWebContentBlockerEnabled.get())
        return logTunnel("WCB skipped — not enabled in tunnel preferences");
    const auto categories = s_.tunnelPreferences->webContentBlockerCategories.get();
    if (!categories) return logTunnel("WCB skipped — no categories in tunnel preferences");
    logTunnel("WCB starting on tunnel connect with categories: {}", *categories);
    // The mask is copied, so a later change of the preferences doesn't alter this start. The flush
    // is requested only after the start call has returned, and moves to the serial queue by
    // itself.
    session_->onConnectionQueue(whileAlive([this, mask = *categories] {
        s_.webContentBlockerManager->startVpnWebContentBlocker(s_.packetTunnelInterface->protocolConfiguration(), mask);
        refreshTunnelNetworkSettingsForWebContentBlocker({});
    }));
}

// The system may remember names from before the filter's change. Its memory is emptied; the routes stay, so that
// nothing leaves beside the tunnel meanwhile.
void TellunTunnelManager::refreshTunnelNetworkSettingsForWebContentBlocker(std::function<void()> completion) {
    // Callers may pass an empty function, as the blocker's start does. The same wrapper answers
    // when the manager is gone, so whoever waits is told either way.
    auto done = [completion] {
        if (completion) completion();
    };
    onSerialQueue(
        [this, done] {
            if (!session_->hasSettings()) {
                logTunnel("WCB DNS flush skipped: no cached tunnel network settings");
                return done();
            }
            logTunnel("WCB flushing DNS cache");
            s_.packetTunnelInterface->flushDnsCache([done](const Result<>& flushed) {
                // A failed flush is logged only; the completion carries no result and comes
                // regardless.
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
    if (networkMonitor_) networkMonitor_->stop();
    networkMonitor_ = surroundings_.startNetworkMonitor(weak_from_this());
}

// The monitor is discarded and made anew, while the pinger is kept for `sessionDidOpen` to find.
void TellunTunnelManager::stopWatching() {
    stopPinger();
    if (networkMonitor_) networkMonitor_->stop();
    networkMonitor_ = nullptr;
}

void TellunTunnelManager::startNoNetPinger() {
    // Needs an open session, whose context supplies the DNS servers.
    tunnelNoNetPingManager_ = surroundings_.makePinger(session_->context()->dnsServers);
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
    // Holds the provider rather than the manager, since it must also run when the manager is gone.
    // The completion goes first because the process ends after it.
    auto finish = [provider = s_.packetTunnelInterface, completionHandler] {
        completionHandler();
        provider->endProcess();
    };
    onSerialQueue(
        [this, reason, finish] {
            // Read before `enter(State::stopped)` replaces the state; it decides below which of
            // the two blockers is stopped.
            const bool paused = isPaused();
            if (paused) s_.webContentBlockerManager->stopNonVpnWebContentBlocker();
            enter(State::stopped);
            // After a stop for another reason the pause is left alone, and what remains of it may
            // go on after the next start, through `takeStoredPause`.
            if (reason == StopReason::userInitiated && (paused || s_.tunnelPauseVpnManager->isVpnPaused())) {
                logTunnel("User-initiated stop while paused — clearing pause state");
                s_.tunnelPauseVpnManager->cancelTimerOnly();
            }
            s_.reconnectionHandler->resetLinkMTUCandidate("tunnel stopped");
            stopWatching();
            s_.sdnManager->stop();
            s_.vpnSessionInfoManager->stopTunnel(reason);
            if (!paused)
                session_->onConnectionQueue(
                    [blocker = s_.webContentBlockerManager] { blocker->stopVpnWebContentBlocker(); });
            // The result is ignored: the provider must hear of the stop even if closing failed.
            session_->close([finish](const auto&) { finish(); });
        },
        finish);
}

// MARK: sleep and wake

void TellunTunnelManager::sleep(std::function<void()> completionHandler) {
    onSerialQueue(
        [this, completionHandler] {
            // Entering `doubtful` again drops the planned reconnect. If the machine sleeps 2
            // seconds after a wake, the step due in 3 seconds is gone, and the next wake grants
            // the full 5.
            if (isWaking()) enter(State::doubtful); // the wake decides anew
            stopWatching();
            s_.sdnManager->stop();
            s_.vpnSessionInfoManager->sleep();
            // With two sleeps in a row, the 30 seconds count from the second.
            missingWake_.cancel();
            missingWake_ = serialQueue_->after(longestWayToSleep, whileAlive([this] {
                                                   logTunnel("The machine is awake, and nobody has said so");
                                                   handleSystemWake();
                                               }));
            completionHandler();
        },
        completionHandler);
}

void TellunTunnelManager::handleSystemWake() {
    onSerialQueue([this] {
        missingWake_.cancel();
        s_.vpnSessionInfoManager->wake();
        // Also in a pause, because `sleep` stopped the monitor there too.
        restartNetworkMonitoring();
        if (isPaused()) return logTunnel("System wake while paused — skipping reconnect");
        // In the other states a connect or reconnect may be under way, which entering `doubtful`
        // would abandon.
        if (isAtRest()) scheduleWakeReconnectFallback();
        s_.sdnManager->wake(tunnelInterfaceName());
    });
}

void TellunTunnelManager::scheduleWakeReconnectFallback() {
    // Must precede `after`, since entering a state clears what was planned.
    enter(State::doubtful);
    after(wakeGrace, &TellunTunnelManager::wakeReconnectFallbackFired);
}

void TellunTunnelManager::wakeReconnectFallbackFired() {
    logTunnel("Wake reconnect fallback fired — no network change observed after wake");
    performReconnect();
}

} // namespace kestovane
