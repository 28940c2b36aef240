#pragma once
// A record of settings that may change while the server runs.

#include "platform/Error.h"

#include <mutex>

namespace peer {

/// Safe from any thread. Adjustable.cpp lists the records that it is used with.
template <class T>
class Adjustable {
public:
    T get() const {
        std::lock_guard guard(mutex_);
        return value_;
    }
    void set(T value) {
        std::lock_guard guard(mutex_);
        value_ = std::move(value);
    }
    /// Changes what a JSON object names: {"status": 500}; null brings back the value of an empty record.
    platform::Result<> change(std::string_view json);

private:
    mutable std::mutex mutex_;
    T value_;
};

} // namespace peer
