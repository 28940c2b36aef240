#pragma once
// Threads that somebody owns, also when the owner is released on the thread itself.

#include <chrono>
#include <functional>
#include <string>
#include <thread>

namespace platform {

/// Starts a thread under a name (shown by debuggers; the system keeps 15 bytes of it).
std::thread startThread(const std::string& name, std::function<void()> body);

/// Joins `thread`, which `startThread` has made. Called on that very thread, it instead leaves the joining to a later
/// call, from any other thread, once the thread has ended.
void joinOrLeave(std::thread thread);

/// Joins the threads that were left, as far as they end within `limit`.
void joinThoseLeft(std::chrono::milliseconds limit);

} // namespace platform
