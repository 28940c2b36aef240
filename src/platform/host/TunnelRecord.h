#pragma once

#include "platform/Clock.h"
#include "platform/tunnel/KnownServers.h"

#include <atomic>
#include <cstring>
#include <string>

namespace platform::host {

/// What a tunnel's process tells its supervisor, and the process that comes after it. Lies in memory that they share,
/// so it's also there when one of them has crashed.
struct TunnelRecord {
    std::atomic<bool> isStopping = false;    // as somebody wished: whatever happens now, it's no loss
    std::atomic<bool> hasBeenUp = false;     // this process, or one before it: connected, or paused from the start
    std::atomic<Instant> connected = never;  // when this process did, not counting a pause
    std::atomic<bool> beganOffline = false;  // this process's start
    std::atomic<double> pausedUntil = 0;     // seconds since 1970; a pause may last a little longer. 0: no pause
    std::atomic<Instant> pauseEnd = never;   // the same, should somebody set the clock back
    tunnel::KnownServers servers;            // for this process alone, until it has ended
    std::atomic<Instant> nextAttempt{{}};    // to connect; long ago once that has begun
    char loss[256] = "";                     // why the tunnel is lost
    std::atomic<bool> isEnding = false;      // this process: it must not take long now
    std::atomic<bool> isOver = false;        // nothing is left for it but to exit

    void setLoss(const std::string& why) { std::strncpy(loss, why.c_str(), sizeof loss - 1); }
    /// 0 when it is not paused.
    double pauseLeft() const {
        double left = pausedUntil - Clock::system().date().secondsSince1970;
        if (const Instant end = pauseEnd; end != never)
            left = std::min(left, std::chrono::duration<double>(end - Clock::system().now()).count());
        return std::max(0., left);
    }
};

} // namespace platform::host
