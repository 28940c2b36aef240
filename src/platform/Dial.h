#pragma once
// Connected IPv4 sockets. The server's network is IPv4 only.

#include "platform/Context.h"
#include "platform/Descriptor.h"

#include <functional>
#include <netinet/in.h>
#include <string>

namespace platform {

struct DialOptions {
    /// Gets the socket before it binds and connects. An error ends the dial.
    std::function<Result<>(int descriptor)> control;
    /// The address to come from; any when 0.0.0.0.
    in_addr source{};
};

/// Blocks until the connection stands, or the context ends. The socket is non-blocking.
Result<Descriptor> dialTcp(const sockaddr_in& address, const DialOptions& options, const Context& context);

/// A UDP socket that only exchanges datagrams with `address`; non-blocking.
Result<Descriptor> dialUdp(const sockaddr_in& address, const DialOptions& options);

/// The address of "host:port": a literal as it stands, a name's first IPv4 address. Blocks for as long as the
/// system's resolver does.
Result<sockaddr_in> resolve(const std::string& hostAndPort);

/// A literal IPv4 address; nothing for anything else, names included.
std::optional<in_addr> parseIPv4(const std::string& text);
std::string textOf(in_addr address);

} // namespace platform
