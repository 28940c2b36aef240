#pragma once

#include "platform/Queue.h"

namespace kestovane {

/// The queue that writes all logs of the process, in the order of the calls. When the process ends by exit(),
/// on whatever thread, what was logged before is still written, for one second at the most.
platform::Queue& logWriter();

} // namespace kestovane
