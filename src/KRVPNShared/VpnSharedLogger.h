#pragma once

#include "KRLog/KRLogger.h"

namespace kestovane {

/// The logger of the services that application and tunnels share.
const KRLogger& vpnSharedLogger();

} // namespace kestovane
