#pragma once
// Two questions about the road to the outside: does the tunnel carry anything, and does a server answer when
// asked around the tunnel? Both block for 2 seconds at the most, or until their context ends.

#include "platform/Context.h"

#include <functional>
#include <string>

namespace engine::status {

using SocketHook = std::function<bool(int descriptor)>;

/// True when one of the deployment's check targets accepts a TCP connection made from `localAddress` (with or without a
/// prefix length) through the interface; where there is none of that name, the connection takes the machine's usual
/// way. Posts `nonetCheckSuccess` or `nonetCheckFailure`; neither when `context` ended before an answer.
platform::Result<bool> IsNetworkAvailable(const std::string& localAddress, const std::string& interfaceName,
                                          const platform::Context& context = platform::Context());

/// True when the server answers on the port of a control transport: 443 over TCP for 2, 443 over QUIC for 3,
/// 17000 over TCP for any other. `hook` keeps the socket out of the tunnel.
platform::Result<bool> IsAddressReachable(const std::string& address, const std::string& serverName, int transport,
                                          const SocketHook& hook,
                                          const platform::Context& context = platform::Context());

} // namespace engine::status
