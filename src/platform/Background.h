#pragma once
// Work that must outlive whoever starts it, such as telling a server goodbye.

#include "platform/Outcome.h"
#include "platform/Promise.h"

#include <functional>
#include <string>

namespace platform {

/// What the end of the process does about work that still runs.
enum class AtExit {
    wait,   // for 2 seconds at the most; then its context ends
    abandon, // its context ends at once, and it has half a second to take notice
};

/// Runs `body` on a thread of its own and returns at once. Throws when the system refuses the thread.
void runInBackground(const std::string& name, AtExit atExit, std::function<void(const Context&)> body);

/// For a call that can't be interrupted, such as a name lookup: its result or, when `context` ends first, that one's
/// error. `call` then goes on alone, so it must own what it uses.
template <class Call>
std::invoke_result_t<Call> waitFor(const Context& context, const std::string& name, Call call) {
    const Promise<typename std::invoke_result_t<Call>::value_type> result(context.clock());
    const Result<> started =
        contained([&] { runInBackground(name, AtExit::abandon, [=](const Context&) { result.settle(call()); }); });
    if (!started) return fail(started.error());
    return result.wait(context);
}

/// Waits until no work of the first kind is left, or `limit` has passed: then false.
bool waitForBackgroundWork(Duration limit);

} // namespace platform
