#pragma once
// Work that must outlive whoever starts it, such as telling a server goodbye.

#include "platform/Context.h"

#include <functional>
#include <string>

namespace platform {

/// Runs `body` on a thread of its own and returns at once. The end of the process waits for it, for 2 seconds at
/// the most; then its context ends.
void runInBackground(const std::string& name, std::function<void(const Context&)> body);

/// Waits until no such work is left, or `limit` has passed: then false.
bool waitForBackgroundWork(Duration limit);

} // namespace platform
