/*
 * Turns delays into deadlines and deadlines into waits, saturating at `never` instead of
 * overflowing. A sleep is a wait on a private condition that only a stop request fulfils; it goes
 * through the virtual `waitUntil`, so the clock in use decides how time passes. The machine's
 * clock measures deadlines by steady_clock and reads system_clock for dates only.
 */
#include "platform/Clock.h"

#include <algorithm>

namespace platform {

using namespace std::chrono_literals;

Duration fromSeconds(double seconds) {
    double count = seconds * 1e9;
    // Negated so that NaN, which fails every comparison, lands here too.
    if (!(count > 0)) return Duration::zero();
    // 2^63 is the first double that the cast could not hold.
    return count >= 0x1p63 ? Duration::max() : Duration(static_cast<Duration::rep>(count));
}

Instant Clock::after(Duration delay) const {
    Instant start = now();
    if (delay <= Duration::zero()) return start;
    // Compares with the room left, because the sum itself could overflow.
    return delay > never - start ? never : start + delay;
}

bool Clock::sleepUntil(Instant deadline, std::stop_token stop) {
    std::mutex mutex;
    std::condition_variable condition;
    std::stop_callback wake(stop, [&] {
        // Without the lock, the notification could fall between the check of `ready` and the wait,
        // and be lost.
        std::lock_guard guard(mutex);
        condition.notify_all();
    });
    // Locked only now: if stop was already requested, the callback ran on this thread in its
    // constructor and took the mutex itself.
    std::unique_lock lock(mutex);
    return !waitUntil(lock, condition, deadline, [&] { return stop.stop_requested(); });
}

// MARK: the machine's clock

namespace {

int millisecondsUntil(Instant deadline, Instant now) {
    if (deadline == never) return -1;
    if (deadline <= now) return 0;
    // Rounded up: 0.3 ms left gives 1, where 0 would make poll return at once, over and over.
    auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - now).count();
    return static_cast<int>(std::min<decltype(left)>(left, 60'000));
}

class SystemClock final : public Clock {
public:
    Instant now() const override {
        return Instant(std::chrono::duration_cast<Duration>(std::chrono::steady_clock::now().time_since_epoch()));
    }
    Date date() const override {
        return {std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count()};
    }
    bool waitUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& condition, Instant deadline,
                   const std::function<bool()>& ready) override {
        if (deadline == never) {
            condition.wait(lock, ready);
            return true;
        }
        return condition.wait_until(lock, std::chrono::steady_clock::time_point(deadline.time_since_epoch()), ready);
    }
    int pollTimeout(Instant deadline) const override { return millisecondsUntil(deadline, now()); }
};

} // namespace

Clock& Clock::system() {
    static auto* clock = new SystemClock; // never destroyed: threads may still ask it while the process ends
    return *clock;
}

} // namespace platform
