#pragma once

#include <memory>
#include <mutex>

namespace kestovane {

/// The process's one object of a type, made on first use and replaceable. Safe from any thread, and never
/// destroyed: anybody may log until the process is gone.
template <class T>
class SharedInstance {
public:
    static std::shared_ptr<T> get() {
        SharedInstance& shared = instance();
        std::lock_guard guard(shared.mutex_);
        if (!shared.object_) shared.object_ = std::make_shared<T>();
        return shared.object_;
    }
    static void set(std::shared_ptr<T> object) {
        SharedInstance& shared = instance();
        std::lock_guard guard(shared.mutex_);
        shared.object_.swap(object); // the old one goes without the lock
    }

private:
    static SharedInstance& instance() {
        static auto& shared = *new SharedInstance;
        return shared;
    }
    std::mutex mutex_;
    std::shared_ptr<T> object_;
};

} // namespace kestovane
