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

/// In seconds.
std::uint64_t uptime(const platform::Clock& clock) {
    return static_cast<std::uint64_t>(clock.now().time_since_epoch() / 1s);
}

} // namespace

TunnelPauseVpnManager::TunnelPauseVpnManager(platform::Clock& clock) : clock_(clock), timerQueue_("pause", clock) {}

void TunnelPauseVpnManager::pauseVpn(std::uint64_t seconds) {
    logTunnel("Pause VPN {}", seconds);
    savePauseState(std::min(seconds, longestPause));
    std::lock_guard guard(mutex_);
    timer_ = timerQueue_.every(firstCheck, checkInterval, [this] { stopPauseIfNeeded(); });
}

std::optional<std::uint64_t> TunnelPauseVpnManager::remainingPauseSeconds() const {
    const auto end = tunnelPreferences_.pauseVpnEndDateTimeInterval.get();
    if (!end) return std::nullopt;
    // The clock may have been set back, and would make the pause longer. Since a restart of the machine, its uptime
    // tells less than what has passed.
    const double now = uptime(clock_), start = tunnelPreferences_.pauseVpnStartDispatchTime.get().value_or(now);
    const double length = tunnelPreferences_.pauseVpnInterval.get().value_or(longestPause);
    const double left = std::min(*end - clock_.date().secondsSince1970, length - std::max(now - start, 0.));
    return left > 0 ? std::optional(static_cast<std::uint64_t>(left)) : std::nullopt;
}

void TunnelPauseVpnManager::savePauseState(std::uint64_t seconds) {
    tunnelPreferences_.pauseVpnInterval.set(seconds);
    tunnelPreferences_.pauseVpnStartDispatchTime.set(uptime(clock_));
    tunnelPreferences_.pauseVpnEndDateTimeInterval.set(clock_.date().secondsSince1970 + static_cast<double>(seconds));
    tunnelPreferences_.isVpnPaused.set(true);
}

void TunnelPauseVpnManager::clearPauseState() {
    {
        std::lock_guard guard(mutex_);
        timer_.cancel();
    }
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

void TunnelPauseVpnManager::stopPauseIfNeeded() {
    const auto remaining = remainingPauseSeconds();
    logTunnel("stopPauseIfNeeded {}", remaining ? fmt::format("Optional({})", *remaining) : "nil");
    if (!isVpnPaused() || remaining) return;
    if (auto manager = delegate.lock()) manager->pauseDidEnd();
}

} // namespace kestovane
