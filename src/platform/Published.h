#pragma once
// An object that is replaced as a whole while others use it.

#include <memory>
#include <mutex>

namespace platform {

/// Holds the current object, or none. Whoever loaded it keeps it alive, also after it was replaced. Safe from
/// any thread. (std::atomic<std::shared_ptr> does the same, but g++ 12's has a data race of its own.)
template <class T>
class Published {
public:
    Published() = default;
    explicit Published(std::shared_ptr<T> initial) : current_(std::move(initial)) {}

    std::shared_ptr<T> load() const {
        std::lock_guard guard(mutex_);
        return current_;
    }
    void store(std::shared_ptr<T> next) { exchange(std::move(next)); }
    /// Returns the one that was current.
    std::shared_ptr<T> exchange(std::shared_ptr<T> next) {
        std::lock_guard guard(mutex_);
        current_.swap(next);
        return next;
    }
    /// Only when `expected` is current; says whether it was.
    bool replace(const std::shared_ptr<T>& expected, std::shared_ptr<T> next) {
        std::lock_guard guard(mutex_);
        if (current_ != expected) return false;
        current_.swap(next);
        return true;
    }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<T> current_;
};

} // namespace platform
