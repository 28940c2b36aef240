#pragma once

#include "platform/Error.h"

#include <cstdint>

namespace platform {

/// The mark on packets of sockets that `bindToInterface` has bound. While the tunnel is up, only these may pass it by.
inline constexpr std::uint32_t ownTrafficMark = 0x3017;

/// Makes a socket send and receive through one interface only, whatever the routes say. Fails when the socket is
/// not of this address family. The index 0 binds it to none.
Result<> bindToInterface(int descriptor, int family, std::uint32_t index);

} // namespace platform
