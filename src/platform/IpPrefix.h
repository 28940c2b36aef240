#pragma once

#include "platform/Error.h"

#include <array>
#include <compare>
#include <cstdint>
#include <netinet/in.h>
#include <optional>
#include <string>

namespace platform {

/// A block of addresses of either family, or one address with the block that it belongs to.
struct IpPrefix {
    int family = 0; // AF_INET or AF_INET6
    int length = 0;
    std::array<std::uint8_t, 16> address{};

    /// From "10.8.0.2/16" or "fd00::2/64".
    static std::optional<IpPrefix> parse(const std::string& text);
    /// A single address, alone in its block.
    static Result<IpPrefix> host(const std::string& address);
    static Result<IpPrefix> ipv4(const std::string& address, const std::string& mask);
    static Result<IpPrefix> ipv6(const std::string& address, int length);
    static IpPrefix of(int family, const void* address, int length);

    int bits() const;
    /// The address when it is an IPv4 one, also in the dress of an IPv6 address ("::ffff:10.8.0.2").
    std::optional<in_addr> asIPv4() const;
    /// Without the address's own bits.
    IpPrefix block() const;
    bool contains(const IpPrefix& other) const;
    std::string text() const;

    friend auto operator<=>(const IpPrefix&, const IpPrefix&) = default;
};

} // namespace platform
