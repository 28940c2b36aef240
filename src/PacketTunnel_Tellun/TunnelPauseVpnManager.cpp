#include "PacketTunnel_Tellun/TunnelPauseVpnManager.h"

#include "KRModels/Settings/SettingsVPN.h"
#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/LogTunnel.h"

namespace kestovane {

using namespace std::chrono_literals;

namespace {

constexpr auto firstCheck = 10s, checkInterval = 5s;
/// A pause beyond this is as good as one without an end, and still fits every number it goes through.
constexpr std::uint64_t longestPause = 10ull * 365 * 24 * 3600;

} // namespace

TunnelPauseVpnManager::TunnelPauseVpnManager(platform::Clock& clock) : clock_(clock), timerQueue_("pause", clock) {}

void TunnelPauseVpnManager::pauseVpn(std::uint64_t seconds) {
    logTunnel("Pause VPN {}", seconds);
    savePauseState(std::min(seconds, longestPause));
    const platform::Instant end = clock_.after(platform::fromSeconds(static_cast<double>(seconds)));
    std::lock_guard guard(mutex_);
    timer_ = timerQueue_.every(firstCheck, checkInterval, [this, end] { stopPauseIfNeeded(end); });
}

std::optional<std::uint64_t> TunnelPauseVpnManager::remainingPauseSeconds() const {
    const auto end = tunnelPreferences_.pauseVpnEndDateTimeInterval.get();
    const double now = clock_.date().secondsSince1970;
    if (!end || !(*end > now)) return std::nullopt;
    // After a restart the clock may be behind: then no more than the whole pause.
    const std::uint64_t whole = tunnelPreferences_.pauseVpnInterval.get().value_or(longestPause);
    return static_cast<std::uint64_t>(std::min(*end - now, static_cast<double>(whole)));
}

std::optional<std::uint64_t> TunnelPauseVpnManager::takeStoredPause() {
    const auto remaining = remainingPauseSeconds();
    if (!remaining) return std::nullopt;
    tunnelPreferences_.isVpnPaused.set(false); // until it goes on
    if (isVpnPaused()) {
        logTunnelWarning("The stored pause can't be ended, and may have been before");
        return std::nullopt;
    }
    if (*remaining == 0) return std::nullopt;
    storedEnd_ = tunnelPreferences_.pauseVpnEndDateTimeInterval.get();
    return remaining;
}

void TunnelPauseVpnManager::savePauseState(std::uint64_t seconds) {
    const auto uptime = std::chrono::duration_cast<std::chrono::seconds>(clock_.now().time_since_epoch());
    tunnelPreferences_.pauseVpnInterval.set(seconds);
    tunnelPreferences_.pauseVpnStartDispatchTime.set(static_cast<std::uint64_t>(uptime.count()));
    // One that goes on keeps its end: a clock that is behind may yet be set right.
    const double end = clock_.date().secondsSince1970 + static_cast<double>(seconds);
    tunnelPreferences_.pauseVpnEndDateTimeInterval.set(std::exchange(storedEnd_, std::nullopt).value_or(end));
    tunnelPreferences_.isVpnPaused.set(true);
}

void TunnelPauseVpnManager::clearPauseState() {
    {
        std::lock_guard guard(mutex_);
        timer_.cancel();
    }
    storedEnd_.reset();
    tunnelPreferences_.pauseVpnInterval.set(std::nullopt);
    tunnelPreferences_.pauseVpnStartDispatchTime.set(std::nullopt);
    tunnelPreferences_.pauseVpnEndDateTimeInterval.set(std::nullopt);
    tunnelPreferences_.isVpnPaused.set(false);
    KRSettings::standard().vpn.pauseVpnEndDate.set(std::nullopt);
}

void TunnelPauseVpnManager::resumeVpn() {
    logTunnel("resumeVpn VPN");
    clearPauseState();
    DarwinNotifications::vpnGotResumed.post();
}

void TunnelPauseVpnManager::cancelTimerOnly() {
    logTunnel("cancelTimerOnly - clearing pause state without resume notification");
    clearPauseState();
}

void TunnelPauseVpnManager::stopPauseIfNeeded(platform::Instant end) {
    const auto remaining = remainingPauseSeconds();
    logTunnel("stopPauseIfNeeded {}", remaining ? fmt::format("Optional({})", *remaining) : "nil");
    // Also when the clock was set back, or a full disk has kept nothing of the pause.
    if (clock_.now() < end && (!isVpnPaused() || remaining)) return;
    if (auto manager = delegate.lock()) manager->pauseDidEnd();
}

} // namespace kestovane
