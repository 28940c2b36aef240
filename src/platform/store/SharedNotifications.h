#pragma once
// Names that one program of the product calls out to the others of the same user: "the tunnel's interface has
// changed". A name carries nothing else; whoever hears it reads the shared preferences.

#include "platform/Queue.h"

namespace platform::store {

/// Reaches every process that observes the name now, once for each call.
void postShared(const std::string& name);

/// Calls `heard` on a queue of the system's own until the returned handle is released. Null when the system refuses.
[[nodiscard]] std::shared_ptr<void> observeShared(const std::string& name, std::function<void()> heard);

} // namespace platform::store
