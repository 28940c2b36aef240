// Pause and resume. A pause takes the network settings away, disconnects the engine and, when the user has the content
// blocker on, lets it filter names alone. Either command may come at any moment of the other, or of a connect: each
// continuation asks whether it still belongs to the present, on the queue that both begin on.

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::Context;
using platform::Result;

namespace {

constexpr double resumeRetryDelay = 10; // seconds
constexpr auto blockerRetryDelay = 15s;

} // namespace

bool TellunTunnelManager::whilePaused(const std::function<void()>& action) const {
    std::lock_guard guard(stateLock_);
    const bool isPaused = state_ == State::paused;
    if (isPaused) action();
    return isPaused;
}

void TellunTunnelManager::pauseVPN(std::uint64_t seconds, Completion completion) {
    onSerialQueue([this, seconds, completion] {
        if (state_ == State::paused && !nextStep_) {
            logTunnel("VPN already paused");
            return completion({});
        }
        if (state_ == State::stopped) return;
        logTunnel("Pausing VPN for {}s", seconds);
        enter(State::paused, {.pausedUntil = surroundings_.clock.date() + static_cast<double>(seconds)});
        session_->onConnectionQueue([blocker = s_.webContentBlockerManager] { blocker->stopVpnWebContentBlocker(); });
        s_.reconnectionHandler->cancelPendingWork();
        s_.reconnectionHandler->resetLinkMTUCandidate("VPN paused");
        stopWatching();
        network_.beginPause();
        session_->letTrafficOut(whileAlive([this, seconds, completion](const Result<>& removed) {
            if (TunnelSession::isPast(removed)) return completion({});
            if (removed) {
                pauseWithoutSettings(seconds);
                return completion({});
            }
            // The pause may have interrupted a connect or a recovery: a new session makes all whole.
            logTunnelError("Failed to pause VPN: {}", removed.error().text());
            const std::string obstacle = "it can't be paused: " + platform::tunnel::explanationOf(removed.error());
            endPause(obstacle, [] {});
            completion(platform::fail(obstacle));
        }));
    });
}

void TellunTunnelManager::pauseWithoutSettings(std::uint64_t seconds) {
    logTunnel("VPN paused successfully");
    s_.tunnelPauseVpnManager->pauseVpn(seconds);
    s_.sdnManager->stop();
    restartNetworkMonitoring();
    logTunnel("Disconnecting VPN client for pause");
    session_->close(whileAlive([this](const Result<>& closed) {
        if (!TunnelSession::isPast(closed)) startNonVpnWebContentBlocker(false);
    }));
}

void TellunTunnelManager::startNonVpnWebContentBlocker(bool anew, Completion tried) {
    onSerialQueue(
        [this, anew, tried] {
            nonVpnStart_.cancel();
            const auto categories = s_.tunnelPreferences->webContentBlockerCategories.get();
            const bool isWanted = s_.tunnelPreferences->isWebContentBlockerEnabled.get() && categories;
            if (state_ != State::paused || !isWanted) return tried({});
            if (anew) s_.webContentBlockerManager->stopNonVpnWebContentBlocker();
            nonVpnStart_ = Context(surroundings_.clock);
            const auto start = [tried, categories, blocker = s_.webContentBlockerManager](const Context& context) {
                auto started = blocker->startNonVpnWebContentBlocker(context, *categories);
                tried(started);
                // The service may be out of reach until the user has signed in to the network.
                while (!started && context.sleep(blockerRetryDelay))
                    started = blocker->startNonVpnWebContentBlocker(context, *categories);
            };
            nonVpnStartTask_.store(platform::Task<>("blocker start", nonVpnStart_, start));
        },
        [tried] { tried({}); });
}

void TellunTunnelManager::pauseDidEnd() {
    logTunnel("Pause timer expired, resuming VPN");
    resumeVPN();
}

void TellunTunnelManager::resumeVPN(std::function<void()> completion) {
    onSerialQueue([this, completion = completion ? std::move(completion) : [] {}] {
        // An earlier process's pause would go on once the start has succeeded.
        const bool isToGoOn = state_ == State::starting && s_.tunnelPauseVpnManager->remainingPauseSeconds();
        if (state_ != State::paused && !isToGoOn) {
            logTunnel("VPN not paused, nothing to resume");
            startNow();
            return completion();
        }
        logTunnel("Resuming VPN");
        endPause({}, completion);
    });
}

void TellunTunnelManager::endPause(const std::string& obstacle, const std::function<void()>& completion) {
    s_.tunnelPauseVpnManager->resumeVpn();
    // While it is still paused: afterwards the blocker leaves the network settings to the VPN.
    if (s_.tunnelPreferences->isWebContentBlockerEnabled.get())
        s_.webContentBlockerManager->stopNonVpnWebContentBlocker();
    change(session_->context() ? State::connectingAnew : State::starting);
    session_->keepTrafficIn(whileAlive([this, obstacle, completion](const Result<>& kept) {
        if (kept) tellHost({.obstacle = obstacle}); // that no traffic leaves any more
        if (!kept && !TunnelSession::isPast(kept)) {
            logTunnelError("Resume: failed to apply settings: {}", kept.error().text());
            // Traffic still leaves outside the VPN, and whoever asks must hear it.
            enter(State::paused, {.obstacle = "it can't be resumed: " + platform::tunnel::explanationOf(kept.error()),
                                  .pausedUntil = surroundings_.clock.date() + resumeRetryDelay});
            after(platform::fromSeconds(resumeRetryDelay), &TellunTunnelManager::pauseDidEnd);
        }
        completion();
        if (kept && state_ == State::connectingAnew) connectFreshSession("Resume");
    }));
}

} // namespace kestovane
