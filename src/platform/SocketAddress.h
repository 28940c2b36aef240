#pragma once

#include "platform/Error.h"

#include <cstdint>
#include <netinet/in.h>
#include <optional>
#include <span>

namespace platform {

/// An IPv4 or IPv6 address with a port, as sockets take it.
class SocketAddress {
public:
    SocketAddress(const sockaddr_in& address);
    /// As the system's calls give it: the beginning of a sockaddr_in or a sockaddr_in6.
    explicit SocketAddress(const sockaddr* address);

    /// From an address literal. That of an IPv6 address may end with "%" and its zone: an interface's name or
    /// index. A zone that is neither counts as none. Names are not looked up.
    static std::optional<SocketAddress> from(const std::string& literal, std::uint16_t port);
    /// "192.0.2.1:53" or "[fe80::1%eth0]:53".
    static Result<SocketAddress> parse(const std::string& text);

    /// The address as a literal, with its zone.
    std::string host() const;
    std::uint16_t port() const;
    /// As `parse` takes it.
    std::string text() const;
    /// The address alone, 4 or 16 bytes. An IPv4 address has 4 in its mapped form, "::ffff:192.0.2.1", too.
    std::span<const std::uint8_t> ip() const;
    /// Of this very machine.
    bool isLoopback() const;
    /// "0.0.0.0" or "::": any address of a machine.
    bool isUnspecified() const;

    int family() const { return storage_.ss_family; }
    const sockaddr* data() const { return reinterpret_cast<const sockaddr*>(&storage_); }
    socklen_t size() const { return family() == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6); }

    /// The same address and port, in whatever form.
    friend bool operator==(const SocketAddress&, const SocketAddress&);

private:
    SocketAddress() = default;
    sockaddr_storage storage_{};
};

} // namespace platform
