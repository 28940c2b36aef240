#pragma once
// Connected sockets, and their use by threads that may wait.

#include "platform/Bytes.h"
#include "platform/Context.h"
#include "platform/Descriptor.h"
#include "platform/SocketAddress.h"

#include <functional>
#include <string>

namespace platform {

struct DialOptions {
    /// Gets the socket before it binds and connects. An error ends the dial.
    std::function<Result<>(int descriptor)> control;
    /// The IPv4 address to come from; any when 0.0.0.0.
    in_addr source{};
};

/// Blocks until the connection stands, or the context ends. The socket is non-blocking.
Result<Descriptor> dialTcp(const SocketAddress& address, const DialOptions& options, const Context& context);

/// A UDP socket that only exchanges datagrams with `address`; non-blocking.
Result<Descriptor> dialUdp(const SocketAddress& address, const DialOptions& options);

/// An IPv4 UDP socket on a free port, for datagrams from and to anybody; non-blocking.
Result<Descriptor> listenUdp(const DialOptions& options);

/// Blocks until something arrives on a non-blocking socket, or the context ends. Reads one datagram, or what there
/// is of a stream; 0 is the stream's end.
Result<std::size_t> receive(const Descriptor& socket, std::span<std::uint8_t> buffer, const Context& context);

/// Sends all of `data`: one datagram, or a piece of a stream. Blocks while the socket has no room.
Result<> send(const Descriptor& socket, ByteView data, const Context& context);

/// Whether a text can be a host's name, or an IPv4 address. Nobody is asked.
bool isHostName(const std::string& text);
/// All addresses of a host, the preferred one first. `service` is a port's number or name; none when empty. Blocks for
/// as long as the system's resolver does.
Result<std::vector<SocketAddress>> lookUp(const std::string& host, const std::string& service, int family = AF_UNSPEC);
/// The address of a host: a literal as it stands, a name's first IPv4 address. Blocks likewise.
Result<in_addr> resolveHost(const std::string& host);
/// The same for "host:port"; waits no longer than the context.
Result<sockaddr_in> resolve(const std::string& hostAndPort, const Context& context);

/// A literal IPv4 address; nothing for anything else, names included.
std::optional<in_addr> parseIPv4(const std::string& text);
std::string textOf(in_addr address);

} // namespace platform
