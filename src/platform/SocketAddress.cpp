#include "platform/SocketAddress.h"

#include "platform/Number.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <net/if.h>
#include <netdb.h>

namespace platform {

namespace {

std::uint32_t zoneIndex(const std::string& zone) {
    const auto number = signedNumberIn<std::uint32_t>(zone);
    return number ? *number : if_nametoindex(zone.c_str());
}

} // namespace

SocketAddress::SocketAddress(const sockaddr_in& address) {
    std::memcpy(&storage_, &address, sizeof address);
    storage_.ss_family = AF_INET;
}

SocketAddress::SocketAddress(const sockaddr* address) {
    storage_.ss_family = address->sa_family;
    std::memcpy(&storage_, address, size());
}

std::optional<SocketAddress> SocketAddress::from(const std::string& literal, std::uint16_t port) {
    sockaddr_in ipv4{};
    ipv4.sin_port = htons(port);
    if (inet_pton(AF_INET, literal.c_str(), &ipv4.sin_addr) == 1) return SocketAddress(ipv4);

    const std::size_t sign = literal.find('%');
    sockaddr_in6 ipv6{};
    ipv6.sin6_family = AF_INET6;
    ipv6.sin6_port = htons(port);
    if (inet_pton(AF_INET6, literal.substr(0, sign).c_str(), &ipv6.sin6_addr) != 1) return std::nullopt;
    if (sign != literal.npos) ipv6.sin6_scope_id = zoneIndex(literal.substr(sign + 1));
    return SocketAddress(reinterpret_cast<const sockaddr*>(&ipv6));
}

Result<SocketAddress> SocketAddress::parse(const std::string& text) {
    const std::size_t colon = text.rfind(':');
    if (colon != text.npos) {
        std::string host = text.substr(0, colon);
        const bool bracketed = host.starts_with('[') && host.ends_with(']');
        if (bracketed) host = host.substr(1, host.size() - 2);
        const auto port = numberIn<std::uint16_t>(std::string_view(text).substr(colon + 1));
        const auto address = from(host, port.value_or(0));
        if (port && address && bracketed == (address->family() == AF_INET6)) return *address;
    }
    return fail("\"" + text + "\" is no IP address with a port");
}

std::string SocketAddress::host() const {
    char text[NI_MAXHOST];
    return getnameinfo(data(), size(), text, sizeof text, nullptr, 0, NI_NUMERICHOST) == 0 ? text : "";
}

std::uint16_t SocketAddress::port() const {
    return ntohs(family() == AF_INET6 ? reinterpret_cast<const sockaddr_in6&>(storage_).sin6_port
                                      : reinterpret_cast<const sockaddr_in&>(storage_).sin_port);
}

std::string SocketAddress::text() const {
    return (family() == AF_INET6 ? "[" + host() + "]" : host()) + ":" + std::to_string(port());
}

std::span<const std::uint8_t> SocketAddress::ip() const {
    if (family() == AF_INET)
        return {reinterpret_cast<const std::uint8_t*>(&reinterpret_cast<const sockaddr_in&>(storage_).sin_addr),
                sizeof(in_addr)};
    const in6_addr& address = reinterpret_cast<const sockaddr_in6&>(storage_).sin6_addr;
    const std::span all(address.s6_addr);
    return IN6_IS_ADDR_V4MAPPED(&address) ? all.last(sizeof(in_addr)) : all;
}

bool SocketAddress::isUnspecified() const {
    return std::ranges::all_of(ip(), [](std::uint8_t byte) { return byte == 0; });
}

bool operator==(const SocketAddress& a, const SocketAddress& b) {
    return a.port() == b.port() && std::ranges::equal(a.ip(), b.ip());
}

bool SocketAddress::isLoopback() const {
    if (family() == AF_INET6) return IN6_IS_ADDR_LOOPBACK(&reinterpret_cast<const sockaddr_in6&>(storage_).sin6_addr);
    const in_addr_t address = ntohl(reinterpret_cast<const sockaddr_in&>(storage_).sin_addr.s_addr);
    return address >> 24 == IN_LOOPBACKNET;
}

} // namespace platform
