/*
 * Finds where the headers of a TCP or UDP packet lie, and computes, writes and verifies internet
 * checksums. `parse` accepts whole packets whose lengths agree, and `hasRightChecksums` relies on
 * the offsets it gives. The checksums share one path: `addToSum` gathers bytes in a wide sum and
 * `foldSum` brings it down to 16 bits, which the writers invert and the check compares with
 * 0xFFFF.
 */
#include "platform/packets/IpPacket.h"

#include <cstring>

namespace platform {

namespace {

constexpr std::size_t ipv6HeaderSize = 40;

bool isIPv6(const std::uint8_t* packet) { return packet[0] >> 4 == 6; }
std::size_t ipv4HeaderSize(const std::uint8_t* packet) { return (packet[0] & 0x0F) * std::size_t{4}; }
std::size_t checksumOffset(std::uint8_t protocol) { return protocol == IpPacket::tcp ? 16 : 6; }

} // namespace

std::optional<IpPacket> IpPacket::parse(ByteView packet) {
    IpPacket layout;
    if (packet.size() < 20) return std::nullopt;
    if (layout.isIPv6 = platform::isIPv6(packet.data()); layout.isIPv6) {
        if (packet.size() < ipv6HeaderSize || get16(&packet[4]) + ipv6HeaderSize != packet.size()) return std::nullopt;
        layout.protocol = packet[6];
        layout.transport = ipv6HeaderSize;
    } else {
        // The mask takes the more-fragments bit and the 13 bits of offset, but not the
        // don't-fragment bit: 0x4000 passes, 0x2000 is a fragment.
        const bool isFragment = (get16(&packet[6]) & 0x3FFF) != 0;
        if (packet[0] >> 4 != 4 || ipv4HeaderSize(packet.data()) < 20 || isFragment ||
            get16(&packet[2]) != packet.size())
            return std::nullopt;
        layout.protocol = packet[9];
        layout.transport = static_cast<std::uint16_t>(ipv4HeaderSize(packet.data()));
    }

    // An IPv4 header may claim up to 60 bytes in a packet of 20: the room is then 0, not a wrapped
    // difference, and no transport byte is read.
    const std::size_t room = packet.size() - std::min<std::size_t>(packet.size(), layout.transport);
    const std::uint8_t* header = packet.data() + layout.transport;
    std::size_t headerSize = 0;
    if (layout.protocol == tcp && room >= 20)
        headerSize = (header[12] >> 4) * std::size_t{4};
    else if (layout.protocol == udp && room >= 8 && get16(header + 4) == room)
        headerSize = 8;
    // Other protocols and a wrong UDP length have left 0 here, and fail too.
    if (headerSize < (layout.protocol == tcp ? 20 : 8) || headerSize > room) return std::nullopt;
    layout.payload = static_cast<std::uint16_t>(layout.transport + headerSize);
    return layout;
}

// Every data packet is summed twice on its way: worth the wider registers where the processor has them.
#if defined(__x86_64__) && !defined(__SANITIZE_THREAD__) && !defined(__SANITIZE_ADDRESS__)
[[gnu::target_clones("avx2", "default")]]
#endif
std::uint64_t addToSum(std::uint64_t sum, ByteView bytes) {
    typedef std::uint64_t Words [[gnu::vector_size(32)]];
    Words low{}, high{};
    const std::uint8_t* from = bytes.data();
    std::size_t left = bytes.size();
    for (; left >= sizeof(Words); left -= sizeof(Words), from += sizeof(Words)) {
        Words words;
        std::memcpy(&words, from, sizeof words);
        // The halves of each 64-bit lane are summed apart, so that carries gather in the upper 32
        // bits instead of being lost.
        low += words & 0xFFFFFFFF;
        high += words >> 32;
    }
    low += high; // at most 2^11 words of 32 bits each: far from overflowing
    for (int i = 0; i < 4; ++i) sum += low[i];
    for (; left >= 4; left -= 4, from += 4) {
        std::uint32_t word;
        std::memcpy(&word, from, sizeof word);
        sum += word;
    }
    // The 0 to 3 bytes left get zeros behind them, as the checksum wants for an odd length. So of
    // several pieces added to one sum, only the last may have an odd length.
    std::uint32_t last = 0;
    std::memcpy(&last, from, left);
    return sum + last;
}

// Each step adds the carries back in at the low end: 0x12345FFFF becomes 0x23460000, then 0x2346.
// Only a sum of 0 gives 0.
std::uint16_t foldSum(std::uint64_t sum) {
    sum = (sum & 0xFFFFFFFF) + (sum >> 32);
    sum = (sum & 0xFFFF) + (sum >> 16 & 0xFFFF) + (sum >> 32);
    sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<std::uint16_t>(sum + (sum >> 16));
}

// The length has 32 bits in IPv6, but up to 65535 the upper half is 0 and adds nothing, so one
// form serves both.
std::uint64_t pseudoHeaderSum(const std::uint8_t* packet, std::uint8_t protocol, std::size_t size) {
    std::uint8_t rest[4] = {0, protocol};
    put16(rest + 2, size);
    const ByteView addresses = isIPv6(packet) ? ByteView(packet + 8, 32) : ByteView(packet + 12, 8);
    return addToSum(addToSum(0, addresses), rest);
}

void writeChecksum(std::span<std::uint8_t> bytes, std::size_t offset) {
    put16(&bytes[offset], 0);
    const auto checksum = static_cast<std::uint16_t>(~foldSum(addToSum(0, bytes)));
    std::memcpy(&bytes[offset], &checksum, 2);
}

void writeIPv4Checksum(std::uint8_t* packet) { writeChecksum({packet, ipv4HeaderSize(packet)}, 10); }

void writeTransportChecksum(std::span<std::uint8_t> packet, std::size_t transport, std::uint8_t protocol) {
    const auto segment = packet.subspan(transport);
    std::uint8_t* field = &segment[checksumOffset(protocol)];
    put16(field, 0);
    auto checksum = static_cast<std::uint16_t>(
        ~foldSum(addToSum(pseudoHeaderSum(packet.data(), protocol, segment.size()), segment)));
    if (checksum == 0 && protocol == IpPacket::udp) checksum = 0xFFFF; // 0 would say that there is none
    std::memcpy(field, &checksum, 2);
}

// A right checksum is the inverse of the rest, so the sum of both is all ones: 0x1234 and 0xEDCB
// make 0xFFFF.
bool hasRightChecksums(ByteView packet, const IpPacket& layout) {
    if (!layout.isIPv6 && foldSum(addToSum(0, packet.first(layout.transport))) != 0xFFFF) return false;
    const ByteView segment = packet.subspan(layout.transport);
    if (layout.protocol == IpPacket::udp && get16(&segment[6]) == 0) return false; // it has none
    return foldSum(addToSum(pseudoHeaderSum(packet.data(), layout.protocol, segment.size()), segment)) == 0xFFFF;
}

} // namespace platform
