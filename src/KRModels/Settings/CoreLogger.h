#pragma once

#include "KRLog/KRLogger.h"

namespace kestovane {

/// The model framework's logger.
const KRLogger& coreLogger();

} // namespace kestovane
