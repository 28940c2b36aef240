#pragma once
// The smallest tools for state that several threads share: a lock, a guarded value, and a callback that
// lets only its first call through. Safe from any thread.

#include <functional>
#include <memory>
#include <mutex>
#include <utility>

namespace kestovane {

/// Plain exclusion, not recursive. `std::lock_guard` and its siblings take it.
class Lock {
public:
    static std::unique_ptr<Lock> make() { return std::make_unique<Lock>(); }

    void lock() { mutex_.lock(); }
    void unlock() { mutex_.unlock(); }
    bool try_lock() { return mutex_.try_lock(); }

private:
    std::mutex mutex_;
};

/// A value behind a lock. Actions run with the lock held: they must not use the same box again, nor wait for
/// a thread that does. An action that can fail returns a Result, which reaches the caller.
///
///     Atomic<int> count(0);
///     count.modify([](int& n) { ++n; });
template <class Value>
class Atomic {
public:
    explicit Atomic(Value value = Value()) : value_(std::move(value)) {}

    /// A copy. What is read here and written back by `setValue` is two steps: use `modify` for one.
    Value value() const {
        std::lock_guard guard(lock_);
        return value_;
    }
    void setValue(Value newValue) { swap(std::move(newValue)); }

    template <class Action>
    auto withValue(Action&& action) const {
        std::lock_guard guard(lock_);
        return std::forward<Action>(action)(value_);
    }
    template <class Action>
    auto modify(Action&& action) {
        std::lock_guard guard(lock_);
        return std::forward<Action>(action)(value_);
    }
    /// Returns the value it replaced.
    Value swap(Value newValue) {
        std::lock_guard guard(lock_);
        return std::exchange(value_, std::move(newValue));
    }

private:
    mutable Lock lock_;
    Value value_;
};

/// Calls its handler the first time it is called, on the caller's thread, and never again. Copies are the
/// same completion.
template <class Value>
class OneShotCompletion {
public:
    using Handler = std::function<void(Value)>;

    explicit OneShotCompletion(Handler handler) : handler_(std::make_shared<Atomic<Handler>>(std::move(handler))) {}

    void operator()(Value value) const {
        if (Handler handler = handler_->swap(nullptr)) handler(std::move(value));
    }

private:
    std::shared_ptr<Atomic<Handler>> handler_;
};

} // namespace kestovane
