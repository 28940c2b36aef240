#pragma once
// Two limits for values that arrive too fast: Throttler delays and keeps the newest, AsyncThrottledSequence
// drops. Both measure monotonic time.

#include "AsyncVanto/AsyncSequence.h"

#include <mutex>

namespace kestovane {

/// Runs an action with the newest value, at most about once per interval. Safe from any thread.
template <class T>
class Throttler {
public:
    explicit Throttler(platform::Duration interval) : interval_(interval) {}

    /// After a quiet interval, calls `perform(value)` at once. Else the first caller sleeps until the interval
    /// since the last action is over (or `context` has ended) and performs then, with the value that is newest
    /// by that time; callers that come meanwhile only leave their value and return.
    template <class Perform>
    void update(const platform::Context& context, T value, Perform&& perform) {
        platform::Duration delay;
        {
            std::lock_guard guard(mutex_);
            latestValue_ = std::move(value);
            if (isPending_) return;
            delay = nextAction_ - context.clock().now();
            isPending_ = delay > platform::Duration::zero();
        }
        if (delay > platform::Duration::zero()) context.sleep(delay);
        T latest = [&] {
            std::lock_guard guard(mutex_);
            return *latestValue_;
        }();
        perform(std::move(latest));
        std::lock_guard guard(mutex_);
        nextAction_ = context.clock().after(interval_);
        isPending_ = false;
    }

private:
    const platform::Duration interval_;
    std::mutex mutex_;
    std::optional<T> latestValue_;
    platform::Instant nextAction_; // an interval after the end of the last one
    bool isPending_ = false;
};

/// Passes an element on when at least the interval has gone by since the last one it passed on.
template <AsyncSequence Base>
class AsyncThrottledSequence {
public:
    AsyncThrottledSequence(Base base, platform::Duration interval) : base_(std::move(base)), interval_(interval) {}

    auto next(const platform::Context& context) {
        for (;;) {
            auto element = base_.next(context);
            if (!hasElement(element)) return element;
            if (context.clock().now() < nextElement_) continue;
            nextElement_ = context.clock().after(interval_);
            return element;
        }
    }

private:
    Base base_;
    platform::Duration interval_;
    platform::Instant nextElement_;
};

template <AsyncSequence Base>
AsyncThrottledSequence<Base> throttle(Base sequence, platform::Duration interval) {
    return {std::move(sequence), interval};
}

} // namespace kestovane
