#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// Of the web content blocker's service.
CODING_ENUM_NAMES(WebContentBlockerState, active, error)

} // namespace kestovane
