#pragma once
// A bounded queue between threads.

#include "platform/Context.h"

#include <deque>

namespace platform {

/// First in, first out; `capacity` values at the most. After `close` nothing more goes in, and takers get
/// what is left, then nothing.
template <class T>
class Channel {
public:
    explicit Channel(size_t capacity, Clock& clock = Clock::system()) : capacity_(capacity), clock_(clock) {}

    /// False, with `value` untouched, when the channel is full or closed.
    bool tryPut(T&& value) {
        std::lock_guard guard(mutex_);
        return add(value);
    }
    bool tryPut(const T& value) { return tryPut(T(value)); }

    /// Waits for room; false when the channel was closed or the context ended first.
    bool put(T value, const Context& context) {
        std::stop_callback wake(context.token(), [this] { wakeAll(); });
        std::unique_lock lock(mutex_);
        clock_.waitUntil(lock, changed_, context.deadline(),
                         [&] { return closed_ || values_.size() < capacity_ || context.token().stop_requested(); });
        return !context.token().stop_requested() && add(value);
    }

    std::optional<T> tryTake() {
        std::lock_guard guard(mutex_);
        return remove();
    }

    /// Waits for a value; nothing when the channel is closed and empty, or the context ended first.
    std::optional<T> take(const Context& context) {
        std::stop_callback wake(context.token(), [this] { wakeAll(); });
        std::unique_lock lock(mutex_);
        clock_.waitUntil(lock, changed_, context.deadline(),
                         [&] { return closed_ || !values_.empty() || context.token().stop_requested(); });
        return context.token().stop_requested() ? std::nullopt : remove();
    }
    std::optional<T> take() { return take(Context(clock_)); }

    void close() {
        std::lock_guard guard(mutex_);
        closed_ = true;
        changed_.notify_all();
    }
    bool isClosed() const {
        std::lock_guard guard(mutex_);
        return closed_;
    }
    size_t size() const {
        std::lock_guard guard(mutex_);
        return values_.size();
    }

private:
    bool add(T& value) {
        if (closed_ || values_.size() >= capacity_) return false;
        values_.push_back(std::move(value));
        changed_.notify_all();
        return true;
    }
    std::optional<T> remove() {
        if (values_.empty()) return std::nullopt;
        std::optional<T> value(std::move(values_.front()));
        values_.pop_front();
        changed_.notify_all();
        return value;
    }
    void wakeAll() {
        std::lock_guard guard(mutex_);
        changed_.notify_all();
    }

    const size_t capacity_;
    Clock& clock_;
    mutable std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<T> values_;
    bool closed_ = false;
};

} // namespace platform
