#pragma once
// Work that must outlive whoever starts it, such as telling a server goodbye.

#include "platform/Context.h"

#include <functional>
#include <string>

namespace platform {

/// What the end of the process does about work that still runs.
enum class AtExit {
    wait,   // for 2 seconds at the most; then its context ends
    abandon, // its context ends at once, and it has half a second to take notice
};

/// Runs `body` on a thread of its own and returns at once.
void runInBackground(const std::string& name, AtExit atExit, std::function<void(const Context&)> body);

/// Waits until no work of the first kind is left, or `limit` has passed: then false.
bool waitForBackgroundWork(Duration limit);

} // namespace platform
