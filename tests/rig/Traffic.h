#pragma once
// Traffic between hosts of a test network, checked at its end.

#include "platform/packets/Tun.h"
#include "rig/Network.h"

#include <chrono>

namespace rig {

/// Makes a TUN device on a host, gives it an IPv4 and an IPv6 address with their prefix lengths, and brings it up.
platform::Descriptor tunDevice(const Host&, const std::string& name, const std::string& ipv4, const std::string& ipv6,
                               int mtu);

struct Transfer {
    std::size_t received = 0; // bytes, as far as they were the right ones
    double seconds = 0;
    std::string failure; // empty when all arrived
};

/// Sends `size` bytes over one TCP connection to `address`, which belongs to the second host.
Transfer sendTcp(const Host& from, const Host& to, const std::string& address, std::size_t size,
                 std::chrono::seconds limit = std::chrono::seconds(20));

/// Sends `count` datagrams of `size` bytes, handing many at once to the kernel when `joined`. Those that arrive
/// whole are counted in bytes; a lost one is no failure, an altered or doubled one is.
Transfer sendUdp(const Host& from, const Host& to, const std::string& address, std::size_t size, std::size_t count,
                 bool joined);

} // namespace rig
