#pragma once
// Remembers until when the VPN is paused, also over a restart of the tunnel, and tells when the time is over.

#include "KRVPNShared/TunnelPreferences.h"

namespace kestovane {

class TunnelPauseVpnManagerDelegate {
public:
    virtual ~TunnelPauseVpnManagerDelegate() = default;
    /// Called on the timer's queue, every few seconds until the pause is ended.
    virtual void pauseDidEnd() = 0;
};

class TunnelPauseVpnManager {
public:
    explicit TunnelPauseVpnManager(platform::Clock& clock = platform::Clock::system());

    std::weak_ptr<TunnelPauseVpnManagerDelegate> delegate;

    /// Starts a pause; there must be none.
    void pauseVpn(std::uint64_t seconds);
    /// Of a stored pause; nothing when there is none or its time is over.
    std::optional<std::uint64_t> remainingPauseSeconds() const;
    /// Those of an earlier process's pause, which is to go on now. One that can't be ended doesn't: on a full disk, it
    /// may have been ended before.
    std::optional<std::uint64_t> takeStoredPause();
    bool isVpnPaused() const { return tunnelPreferences_.isVpnPaused.get().value_or(false); }
    /// Ends the pause and tells the product's other programs.
    void resumeVpn();
    /// Ends the pause and tells nobody.
    void cancelTimerOnly();

private:
    void savePauseState(std::uint64_t seconds);
    void clearPauseState();
    void stopPauseIfNeeded(platform::Instant end);

    platform::Clock& clock_;
    TunnelPreferences tunnelPreferences_;
    std::optional<double> storedEnd_; // of an earlier process's pause that is about to go on
    std::mutex mutex_;
    platform::Source timer_;
    platform::Queue timerQueue_; // last: its thread ends first
};

} // namespace kestovane
