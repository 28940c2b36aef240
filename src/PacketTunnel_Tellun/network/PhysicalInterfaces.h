#pragma once

#include "platform/network/NetworkConfiguration.h"

namespace kestovane {

/// The physical interfaces that are up and, when a family is given, have an address of it. The one that carries the
/// machine's network comes first: those of the path, then the primary one, then the rest with cellular ones at the
/// end.
std::vector<platform::NetworkInterface> orderedPhysicalInterfaces(const platform::NetworkConfiguration&,
                                                                  const std::optional<platform::NetworkPath>& path,
                                                                  std::optional<int> addressFamily);

} // namespace kestovane
