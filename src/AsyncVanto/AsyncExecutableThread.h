#pragma once
// A thread with an event loop of its own, for work that is served by one: descriptors to watch, timers.

#include "AsyncVanto/SequenceOperations.h"
#include "platform/Promise.h"

#include <unordered_map>

namespace kestovane {

/// Safe from any thread. Releasing it cancels it and joins the thread, unless that happens on the thread.
class AsyncExecutableThread {
public:
    /// The thread's name is `name` with "-AsyncExecutableThread" behind it.
    explicit AsyncExecutableThread(const std::string& name, platform::Clock& clock = platform::Clock::system());

    /// Runs `body` on the thread, waits for it and returns its result; bodies run one at a time. Fails with
    /// `cancelled` when the thread is cancelled before the body began.
    template <class Body>
    auto execute(Body&& body) {
        auto run = [&] { return outcomeOf(body); };
        if (loop_.isCurrent()) return run();
        platform::Promise<typename decltype(run())::value_type> outcome(loop_.clock());
        // Goes with the closure, which a cancelled thread releases without running it.
        std::shared_ptr<void> released(nullptr, [outcome](void*) { outcome.reject(cancelled); });
        loop_.async([&run, outcome, released = std::move(released)] { outcome.settle(run()); });
        return outcome.wait();
    }

    /// Returns at once. The body under way is the last one; nothing that was added to the loop is served any
    /// more.
    void cancel() { loop_.stop(); }

    /// Where bodies add what the thread is to serve.
    platform::Queue& runLoop() { return loop_; }

    static const platform::Error cancelled;

private:
    platform::Queue loop_;
};

/// A key names its thread by a function beside it: `std::string threadName(Key)`.
template <class Key>
concept AsyncExecutableThreadName = std::equality_comparable<Key> && requires(const Key& key) {
    { std::hash<Key>()(key) } -> std::convertible_to<std::size_t>;
    { threadName(key) } -> std::convertible_to<std::string>;
};

/// One thread per key, made at the first request and kept as long as the provider.
template <AsyncExecutableThreadName Key>
class AsyncExecutableThreadProvider {
public:
    std::shared_ptr<AsyncExecutableThread> thread(const Key& named) {
        std::lock_guard guard(mutex_);
        auto& thread = threads_[named];
        if (!thread) thread = std::make_shared<AsyncExecutableThread>(threadName(named));
        return thread;
    }

private:
    std::mutex mutex_;
    std::unordered_map<Key, std::shared_ptr<AsyncExecutableThread>> threads_;
};

} // namespace kestovane
