#include "AsyncVanto/AsyncQueue.h"

namespace kestovane {

AsyncQueue::AsyncQueue(platform::Clock& clock)
    : closures_(std::make_shared<platform::Channel<platform::Closure>>(SIZE_MAX, clock)),
      // Ends with its channel, not with its context: whoever waits for a closure gets the result.
      worker_("AsyncQueue", platform::Context(clock), [closures = closures_](const platform::Context&) {
          while (auto closure = closures->take()) (*closure)();
      }) {}

} // namespace kestovane
