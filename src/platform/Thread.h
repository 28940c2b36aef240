#pragma once
// Threads that somebody owns, also when the owner is released on the thread itself.

#include <functional>
#include <string>
#include <thread>

namespace platform {

/// Starts a thread under a name (shown by debuggers; the system keeps 15 bytes of it).
std::thread startThread(const std::string& name, std::function<void()> body);

/// Joins `thread`. Called on that very thread, it instead leaves the joining to a later call, from any other
/// thread; the thread must then be about to end.
void joinOrLeave(std::thread thread);

} // namespace platform
