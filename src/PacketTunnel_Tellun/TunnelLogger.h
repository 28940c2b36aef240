#pragma once

#include "KRLog/KRLogger.h"

namespace kestovane {

/// The extension's framework logger: for what is not the tunnel's own diagnosis.
const KRLogger& tunnelLogger();

} // namespace kestovane
