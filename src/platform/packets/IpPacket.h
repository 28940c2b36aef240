#pragma once
// Reading and patching the headers of IP packets.

#include "platform/Bytes.h"

#include <optional>

namespace platform {

inline std::uint16_t get16(const std::uint8_t* from) { return static_cast<std::uint16_t>(from[0] << 8 | from[1]); }
inline std::uint32_t get32(const std::uint8_t* from) { return std::uint32_t{get16(from)} << 16 | get16(from + 2); }
inline void put16(std::uint8_t* to, std::size_t value) {
    to[0] = static_cast<std::uint8_t>(value >> 8);
    to[1] = static_cast<std::uint8_t>(value);
}
inline void put32(std::uint8_t* to, std::uint32_t value) {
    put16(to, value >> 16);
    put16(to + 2, value);
}

/// Where the headers of a whole TCP or UDP packet lie.
struct IpPacket {
    static constexpr std::uint8_t tcp = 6, udp = 17;

    bool isIPv6 = false;
    std::uint8_t protocol = 0;
    std::uint16_t transport = 0; // offset of the TCP or UDP header
    std::uint16_t payload = 0;   // offset of what follows it

    /// Nothing for other protocols, fragments, IPv6 extension headers, and packets whose lengths don't agree.
    static std::optional<IpPacket> parse(ByteView packet);
};

/// The internet checksum (RFC 1071). Sums are kept in the order in which the bytes lie in memory; `foldSum`
/// makes one of them the 16 bits to store with memcpy, inverted or not.
std::uint64_t addToSum(std::uint64_t sum, ByteView bytes);
std::uint16_t foldSum(std::uint64_t sum);

/// Sum of addresses, protocol and length, with which the checksums of TCP and UDP begin. `transport` is the
/// offset of their header, and `size` counts from there.
std::uint64_t pseudoHeaderSum(const std::uint8_t* packet, std::uint8_t protocol, std::size_t size);

/// Sets the checksum, at `offset`, of bytes that are summed by themselves, such as an ICMP message.
void writeChecksum(std::span<std::uint8_t> bytes, std::size_t offset);

/// Sets the checksum of an IPv4 header.
void writeIPv4Checksum(std::uint8_t* packet);

/// Sets the checksum of a TCP or UDP packet from scratch.
void writeTransportChecksum(std::span<std::uint8_t> packet, std::size_t transport, std::uint8_t protocol);

/// Whether both the IPv4 header and the TCP or UDP part carry a right checksum.
bool hasRightChecksums(ByteView packet, const IpPacket& layout);

} // namespace platform
