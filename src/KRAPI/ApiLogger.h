#pragma once

#include "KRLog/KRLogger.h"

namespace kestovane {

/// The API framework's logger.
const KRLogger& apiLogger();

} // namespace kestovane
