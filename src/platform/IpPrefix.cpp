/*
 * Builds address blocks from text, a mask or raw bytes, and compares them. An address stands in
 * network byte order at the front of the 16-byte array; for IPv4 the other twelve bytes stay zero,
 * so that whole prefixes can be compared. The address keeps its host bits until `block` clears
 * them, which `contains` uses to compare two blocks.
 */
#include "platform/IpPrefix.h"

#include "platform/Number.h"

#include <arpa/inet.h>
#include <bit>
#include <cstring>

namespace platform {

std::optional<IpPrefix> IpPrefix::parse(const std::string& text) {
    const std::size_t slash = text.find('/');
    if (slash == text.npos) return std::nullopt;
    const std::string address = text.substr(0, slash);
    // A length that is no number becomes -1, which the range check below refuses.
    IpPrefix prefix{AF_INET, numberIn<int>(std::string_view(text).substr(slash + 1)).value_or(-1)};
    if (::inet_pton(AF_INET, address.c_str(), prefix.address.data()) != 1) {
        prefix.family = AF_INET6;
        if (::inet_pton(AF_INET6, address.c_str(), prefix.address.data()) != 1) return std::nullopt;
    }
    if (prefix.length < 0 || prefix.length > prefix.bits()) return std::nullopt;
    return prefix;
}

Result<IpPrefix> IpPrefix::host(const std::string& address) {
    const bool isIPv6 = address.find(':') != address.npos;
    return isIPv6 ? ipv6(address, 128) : ipv4(address, "255.255.255.255");
}

Result<IpPrefix> IpPrefix::ipv4(const std::string& address, const std::string& mask) {
    IpPrefix prefix{AF_INET};
    in_addr parsed{};
    if (::inet_pton(AF_INET, address.c_str(), prefix.address.data()) != 1) return fail("no IPv4 address: " + address);
    if (::inet_pton(AF_INET, mask.c_str(), &parsed) != 1) return fail("no IPv4 mask: " + mask);
    const std::uint32_t bits = ntohl(parsed.s_addr);
    prefix.length = std::countl_one(bits);
    if (std::popcount(bits) != prefix.length) return fail("no IPv4 mask: " + mask);
    return prefix;
}

Result<IpPrefix> IpPrefix::ipv6(const std::string& address, int length) {
    IpPrefix prefix{AF_INET6, length};
    if (::inet_pton(AF_INET6, address.c_str(), prefix.address.data()) != 1) return fail("no IPv6 address: " + address);
    if (length < 0 || length > 128) return fail("no IPv6 prefix length: " + std::to_string(length));
    return prefix;
}

// `address` must have 4 readable bytes for AF_INET, else 16.
IpPrefix IpPrefix::of(int family, const void* address, int length) {
    IpPrefix prefix{family, length};
    std::memcpy(prefix.address.data(), address, static_cast<std::size_t>(prefix.bits() / 8));
    return prefix;
}

int IpPrefix::bits() const { return family == AF_INET ? 32 : 128; }

std::optional<in_addr> IpPrefix::asIPv4() const {
    in6_addr whole{};
    std::memcpy(&whole, address.data(), sizeof whole);
    if (family == AF_INET6 && !IN6_IS_ADDR_V4MAPPED(&whole)) return std::nullopt;
    in_addr ipv4{};
    std::memcpy(&ipv4, address.data() + (family == AF_INET ? 0 : 12), sizeof ipv4);
    return ipv4;
}

IpPrefix IpPrefix::block() const {
    IpPrefix result = *this;
    for (int bit = length; bit < bits(); ++bit)
        result.address[static_cast<std::size_t>(bit / 8)] &= static_cast<std::uint8_t>(~(0x80 >> bit % 8));
    return result;
}

bool IpPrefix::contains(const IpPrefix& other) const {
    IpPrefix shortened = other;
    shortened.length = length;
    return family == other.family && length <= other.length && block() == shortened.block();
}

std::string IpPrefix::text() const {
    char buffer[INET6_ADDRSTRLEN];
    ::inet_ntop(family, address.data(), buffer, sizeof buffer);
    return std::string(buffer) + "/" + std::to_string(length);
}

} // namespace platform
