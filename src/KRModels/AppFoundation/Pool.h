#pragma once

#include "AsyncVanto/Atomic.h"
#include "KRModels/AppFoundation/Collections.h"

#include <condition_variable>
#include <deque>

namespace kestovane {

/// Anything that can be locked by one thread at a time.
template <class L>
concept LockProtocol = requires(L& lock) {
    lock.lock();
    lock.unlock();
    { lock.try_lock() } -> std::same_as<bool>;
};
using UnfairLock = Lock;

/// Objects that threads take turns with. Safe from any thread.
template <class T>
class Pool {
public:
    explicit Pool(std::vector<T> items)
        : items_(std::make_move_iterator(items.begin()), std::make_move_iterator(items.end())) {}

    /// Waits until one is free, for as long as that takes. They are handed out in the order in which they came.
    T acquire() {
        std::unique_lock lock(mutex_);
        released_.wait(lock, [&] { return !items_.empty(); });
        T item = std::move(items_.front());
        items_.pop_front();
        return item;
    }
    /// Gives one back, or adds one.
    void release(T item) {
        std::lock_guard guard(mutex_);
        items_.push_back(std::move(item));
        released_.notify_one();
    }
    /// Lets `body` change each free one, until it fails. It must not use the pool.
    template <class Body>
    platform::Result<> forEach(Body&& body) {
        std::lock_guard guard(mutex_);
        return forEachInOut(items_, body);
    }

private:
    std::mutex mutex_;
    std::condition_variable released_;
    std::deque<T> items_;
};

} // namespace kestovane
