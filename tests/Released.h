#pragma once

#include "platform/Thread.h"

#include <memory>

/// For an object that was released on a thread of its own, and held `part`: waits until it is gone, then joins the
/// thread, which could not join itself.
template <class T>
void waitUntilReleased(const std::shared_ptr<T>& part) {
    while (part.use_count() > 1) std::this_thread::yield();
    platform::joinThoseLeft(std::chrono::seconds(10));
}
