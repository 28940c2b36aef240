#pragma once

#include "platform/Error.h"

#include <array>
#include <compare>
#include <cstdint>
#include <string>

namespace platform::host {

/// A block of addresses of either family, or one address with the block that it belongs to.
struct IpPrefix {
    int family = 0; // AF_INET or AF_INET6
    int length = 0;
    std::array<std::uint8_t, 16> address{};

    static Result<IpPrefix> ipv4(const std::string& address, const std::string& mask);
    static Result<IpPrefix> ipv6(const std::string& address, int length);
    static IpPrefix of(int family, const void* address, int length);

    int bits() const;
    /// Without the address's own bits.
    IpPrefix block() const;
    bool contains(const IpPrefix& other) const;
    std::string text() const;

    friend auto operator<=>(const IpPrefix&, const IpPrefix&) = default;
};

} // namespace platform::host
