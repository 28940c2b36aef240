#pragma once
// IPv4 and IPv6 addresses as plain values. Any thread.

#include "platform/Bytes.h"

#include <arpa/inet.h>
#include <cstring>
#include <optional>
#include <string>

namespace kestovane {

/// An address of one family, in network order.
template <int family, class Address>
struct IP {
    Address address{};

    /// Nothing when the length is wrong for the family.
    static std::optional<IP> fromNetworkBytes(platform::ByteView bytes) {
        if (bytes.size() != sizeof(Address)) return std::nullopt;
        IP ip;
        std::memcpy(&ip.address, bytes.data(), sizeof(Address));
        return ip;
    }
    /// Nothing when the text is no address of the family.
    static std::optional<IP> fromText(const std::string& text) {
        IP ip;
        if (inet_pton(family, text.c_str(), &ip.address) != 1) return std::nullopt;
        return ip;
    }
    /// From a number whose most significant byte comes first in the text: 0x7F000001 is 127.0.0.1.
    static IP fromNumber(std::uint32_t number)
        requires(family == AF_INET)
    {
        return {.address = {htonl(number)}};
    }

    platform::ByteView bytes() const { return {reinterpret_cast<const std::uint8_t*>(&address), sizeof(Address)}; }
    std::string presentation() const {
        char text[INET6_ADDRSTRLEN];
        if (inet_ntop(family, &address, text, sizeof(text))) return text;
        return family == AF_INET ? "Invalid IPv4 address" : "Invalid IPv6 address";
    }

    friend bool operator==(const IP& a, const IP& b) { return std::memcmp(&a, &b, sizeof(IP)) == 0; }
};

using IPv4 = IP<AF_INET, in_addr>;
using IPv6 = IP<AF_INET6, in6_addr>;

} // namespace kestovane

template <int family, class Address>
struct std::hash<kestovane::IP<family, Address>> {
    std::size_t operator()(const kestovane::IP<family, Address>& ip) const {
        return std::hash<std::string_view>()(platform::textOf(ip.bytes()));
    }
};
