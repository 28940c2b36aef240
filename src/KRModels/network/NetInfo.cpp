/*
 * Parses addresses and netmasks into bytes in network order and answers questions about them by
 * counting and comparing bits. fromCIDR() writes its length out as a netmask text and hands it to
 * from(), so both ways go through the same checks and fill the same fields.
 */
#include "KRModels/network/NetInfo.h"

#include "platform/Number.h"

#include <algorithm>
#include <arpa/inet.h>
#include <bit>
#include <bitset>
#include <charconv>
#include <numeric>

namespace kestovane {

using platform::Bytes;

namespace {

std::string leadingBits(const Bytes& bytes, std::size_t count) {
    std::string bits;
    for (std::uint8_t byte : bytes) bits += std::bitset<8>(byte).to_string();
    return bits.substr(0, count);
}

/// "255.255.0.0", "ffff:ffff:0:0:0:0:0:0"
std::string netmaskText(std::int64_t length, bool isIPv4) {
    const int groups = isIPv4 ? 4 : 8, width = isIPv4 ? 8 : 16;
    std::string text;
    for (int group = 0; group < groups; ++group) {
        // How many low bits of this group are cleared. For a length of 20 in IPv4, group 2 has 20
        // - 16 = 4 bits set, so zeros is 4 and 255 becomes 240: 255.255.240.0. The clamp makes
        // groups wholly before the end full and those after it 0.
        const auto zeros = width - std::clamp<std::int64_t>(length - group * width, 0, width);
        const unsigned bits = ((1u << width) - 1) >> zeros << zeros;
        char digits[8];
        const auto end = std::to_chars(digits, std::end(digits), bits, isIPv4 ? 10 : 16).ptr;
        if (group > 0) text += isIPv4 ? '.' : ':';
        text.append(digits, end);
    }
    return text;
}

} // namespace

std::optional<Bytes> NetUtils::parseIP(const std::string& string) {
    const bool isIPv4 = string.find(':') == string.npos;
    Bytes bytes(isIPv4 ? sizeof(in_addr) : sizeof(in6_addr));
    if (::inet_pton(isIPv4 ? AF_INET : AF_INET6, string.c_str(), bytes.data()) != 1) return std::nullopt;
    return bytes;
}

std::optional<NetInfo> NetInfo::from(std::optional<std::string> name, std::string ip, std::string netmask) {
    auto address = NetUtils::parseIP(ip), mask = NetUtils::parseIP(netmask);
    // The masking below reads one mask byte for each address byte, so a shorter mask would be read
    // past its end.
    if (!address || !mask || mask->size() < address->size()) return std::nullopt;
    NetInfo info;
    info.name_ = std::move(name);
    info.ip_ = std::move(ip);
    info.netmask_ = std::move(netmask);
    info.network_ = *address;
    std::ranges::transform(*address, *mask, info.network_.begin(), std::bit_and<std::uint8_t>());
    info.ipBinary_ = std::move(*address);
    info.netmaskBinary_ = std::move(*mask);
    return info;
}

std::optional<NetInfo> NetInfo::fromCIDR(const std::string& cidr) {
    const std::size_t slash = cidr.find('/');
    if (slash == cidr.npos) return std::nullopt;
    std::string ip = cidr.substr(0, slash);
    const auto length = platform::signedNumberIn<std::uint64_t>(cidr.substr(slash + 1));
    if (!length) return std::nullopt;
    const bool isIPv4 = ip.find(':') == ip.npos;
    // The cap keeps a huge length within the signed parameter; netmaskText() then clamps to the
    // family, so 40 for IPv4 gives 255.255.255.255.
    return from(std::nullopt, std::move(ip), netmaskText(std::min<std::uint64_t>(*length, 128), isIPv4));
}

std::size_t NetInfo::cidr() const {
    return std::accumulate(netmaskBinary_.begin(), netmaskBinary_.end(), std::size_t(0),
                           [](std::size_t sum, std::uint8_t byte) { return sum + std::popcount(byte); });
}

bool NetInfo::contains(const NetInfo& network) const {
    return network.cidr() >= cidr() && leadingBits(network_, cidr()) == leadingBits(network.network_, cidr());
}

} // namespace kestovane
