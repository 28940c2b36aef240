#pragma once

#include "platform/Error.h"

namespace platform::host {

/// Empties the name caches that run on this machine: the system resolver's and the name service's. None at all is a
/// success. Blocks for as long as they take.
Result<> flushDnsCaches();

} // namespace platform::host
