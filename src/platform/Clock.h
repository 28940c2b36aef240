#pragma once
// Time as a parameter. Everything that waits takes a Clock; tests hand in one that they move.

#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>

namespace platform {

using Duration = std::chrono::nanoseconds;

/// A number of seconds as a duration: negative counts and no number give 0, too large ones the longest there
/// is.
Duration fromSeconds(double);

/// Monotonic time, as nanoseconds since an unspecified start. Stands still while the machine sleeps.
struct MonotonicTime {
    using rep = Duration::rep;
    using period = Duration::period;
    using duration = Duration;
    using time_point = std::chrono::time_point<MonotonicTime, Duration>;
    static constexpr bool is_steady = true;
};
using Instant = MonotonicTime::time_point;

/// "No deadline". Adding to an instant saturates here: use `Clock::after`.
inline constexpr Instant never = Instant::max();

/// A date on the wall clock, in seconds since 1970 (a double, so that any stored or received value fits).
struct Date {
    double secondsSince1970 = 0;

    static constexpr double referenceOffset = 978307200; // 2001-01-01 00:00:00 UTC
    static Date fromReference(double secondsSince2001) { return {secondsSince2001 + referenceOffset}; }
    double secondsSinceReference() const { return secondsSince1970 - referenceOffset; }

    friend auto operator<=>(const Date&, const Date&) = default;
    friend double operator-(const Date& a, const Date& b) { return a.secondsSince1970 - b.secondsSince1970; }
    friend Date operator+(const Date& a, double seconds) { return {a.secondsSince1970 + seconds}; }
};

/// Where time comes from. Use `Clock::system()` unless a caller handed in another one.
class Clock {
public:
    virtual ~Clock() = default;

    virtual Instant now() const = 0;
    virtual Date date() const = 0;

    /// now() + delay, `never` when that overflows; a negative delay counts as 0.
    Instant after(Duration delay) const;

    /// Sleeps until `deadline`; returns false when `stop` was requested first.
    bool sleepUntil(Instant deadline, std::stop_token stop = {});
    bool sleepFor(Duration delay, std::stop_token stop = {}) { return sleepUntil(after(delay), std::move(stop)); }

    /// Waits on `condition` until `ready()` or the deadline, whichever is first; returns ready(). All
    /// waiting types are built on this one. `ready` is called with `lock` held.
    virtual bool waitUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& condition, Instant deadline,
                           const std::function<bool()>& ready) = 0;

    /// Milliseconds for poll(2) until `deadline`, rounded up; -1 for none.
    virtual int pollTimeout(Instant deadline) const = 0;

    /// Lets a virtual clock know of a thread that waits by other means than `waitUntil`: when it next has
    /// something to do, and whether it is at work now. Both are called from the clock's thread and must not
    /// call the clock back. The returned handle ends the registration. A real clock needs none of this.
    struct Poller {
        std::function<Instant()> nextDeadline;
        std::function<bool()> busy;
    };
    virtual std::shared_ptr<void> registerPoller(Poller) { return nullptr; }

    /// Called by a thread that will wait on this clock: a virtual clock then gives it a moment to reach its
    /// next wait before time moves on. The handle must be released on the same thread.
    virtual std::shared_ptr<void> enterThread() { return nullptr; }

    static Clock& system();
};

} // namespace platform
