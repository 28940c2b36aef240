#pragma once

#include "platform/Error.h"

#include <set>
#include <string_view>

namespace platform::host {

/// The kinds of device that lead into a tunnel. What goes there comes by again, in that tunnel's own packets.
inline constexpr std::string_view tunnelKinds[] = {"tun", "wireguard"};

/// All such devices, ours included, by their interface's index. For the network of the calling thread.
Result<std::set<int>> tunnelDevices();

} // namespace platform::host
