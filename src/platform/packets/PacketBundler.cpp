/*
 * Groups packets into bundles that the kernel can take as one, and rewrites the first header to
 * describe the whole. `add` records each packet and either chains it to the newest bundle of its
 * flow, found by `newestOf` and approved by `continues`, or starts a new one. The chain runs
 * through `packets_` by index. On `take`, `finish` turns each bundle into pieces, one full packet
 * and then bare payloads, with the offload header that belongs to them.
 */
#include "platform/packets/PacketBundler.h"

#include <cstring>

namespace platform {

namespace {

constexpr std::size_t mostPackets = 1024;
constexpr std::size_t largestBundle = 65535;
constexpr std::size_t mostJoined = 64; // the kernel drops a UDP bundle of more
/// How far back a flow's bundle is looked for. One that is further away is left alone, which only joins less.
constexpr std::size_t mostFlows = 32;

constexpr std::uint8_t psh = 0x08, ack = 0x10;

std::size_t addressesAt(const IpPacket& layout) { return layout.isIPv6 ? 8 : 12; }
std::size_t addressesSize(const IpPacket& layout) { return layout.isIPv6 ? 32 : 8; }

/// Never 0.
std::uint32_t flowOf(const std::uint8_t* packet, const IpPacket& layout) {
    std::uint64_t hash = layout.protocol;
    auto mix = [&hash](const std::uint8_t* from) {
        std::uint32_t word;
        std::memcpy(&word, from, sizeof word);
        hash = (hash ^ word) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    };
    for (std::size_t i = 0; i < addressesSize(layout); i += 4) mix(packet + addressesAt(layout) + i);
    mix(packet + layout.transport); // the ports
    // 0 marks packets that `parse` refused, so the lowest bit is set. Different flows can still
    // share a value, which is why `newestOf` compares the bytes as well.
    return static_cast<std::uint32_t>(hash) | 1;
}

bool same(const std::uint8_t* a, const std::uint8_t* b, std::size_t from, std::size_t to) {
    return std::memcmp(a + from, b + from, to - from) == 0;
}

} // namespace

PacketBundler::PacketBundler(bool joinsUdp) : joinsUdp_(joinsUdp) {
    packets_.reserve(mostPackets);
    bundles_.reserve(mostPackets);
    pieces_.reserve(mostPackets + 1);
}

bool PacketBundler::add(std::span<std::uint8_t> packet) {
    if (packets_.size() == mostPackets) return false;
    const auto index = static_cast<std::int32_t>(packets_.size());
    packets_.push_back({packet.data(), static_cast<std::uint32_t>(packet.size()), -1});

    // Stays like this for a packet that can't be parsed: flow 0, closed, and passed on alone and
    // unchanged.
    Bundle bundle{.size = static_cast<std::uint32_t>(packet.size()), .first = index, .last = index};
    if (const auto layout = IpPacket::parse(packet)) {
        bundle.flow = flowOf(packet.data(), *layout);
        bundle.layout = *layout;
        bundle.segmentSize = bundle.size - layout->payload;
        // The kernel does not look at the data of a bundle again, so a spoiled packet must not get into one.
        bundle.isValid = hasRightChecksums(packet, *layout);

        // Only the newest bundle of the flow will do: joining an older one would put this packet
        // ahead of those in between.
        Bundle* previous = newestOf(bundle.flow, packet.data(), *layout);
        if (previous && bundle.isValid && continues(*previous, packet, *layout)) {
            packets_[static_cast<std::size_t>(previous->last)].next = index;
            previous->last = index;
            previous->size += bundle.segmentSize;
            previous->nextSequence += bundle.segmentSize;
            ++previous->count;
            // All packets but the last must have the same size: after 1400, 1400 and 600 bytes the
            // bundle is closed.
            previous->isOpen = bundle.segmentSize == previous->segmentSize;
            // Only the first header is written out, so it has to carry the flag; `finish` renews
            // its checksum.
            if (layout->protocol == IpPacket::tcp && packet[layout->transport + 13u] & psh) {
                packets_[static_cast<std::size_t>(previous->first)].data[layout->transport + 13] |= psh;
                previous->isOpen = false;
            }
            return true;
        }
        const std::uint8_t* transport = &packet[layout->transport];
        const bool isPlain = layout->isIPv6 || layout->transport == 20; // without IP options
        if (layout->protocol == IpPacket::tcp) {
            bundle.nextSequence = get32(transport + 4) + bundle.segmentSize;
            // Exactly ACK: a packet with SYN, FIN or PSH opens no bundle, and neither does one
            // without data.
            bundle.isOpen = isPlain && bundle.isValid && bundle.segmentSize > 0 && transport[13] == ack;
        } else {
            bundle.isOpen = isPlain && bundle.isValid && bundle.segmentSize > 0 && joinsUdp_;
        }
    }
    bundles_.push_back(bundle);
    return true;
}

PacketBundler::Bundle* PacketBundler::newestOf(std::uint32_t flow, const std::uint8_t* packet, const IpPacket& layout) {
    const std::size_t oldest = bundles_.size() - std::min(bundles_.size(), mostFlows);
    for (std::size_t i = bundles_.size(); i-- > oldest;) {
        Bundle& bundle = bundles_[i];
        if (bundle.flow != flow || bundle.layout.isIPv6 != layout.isIPv6 || bundle.layout.protocol != layout.protocol)
            continue;
        const std::uint8_t* first = packets_[static_cast<std::size_t>(bundle.first)].data;
        // The ports are looked up by each packet's own offset, as IPv4 options may move them.
        if (same(first, packet, addressesAt(layout), addressesAt(layout) + addressesSize(layout)) &&
            std::memcmp(first + bundle.layout.transport, packet + layout.transport, 4) == 0)
            return &bundle;
    }
    return nullptr;
}

/// Whether `packet`, of the same flow, could have been cut from the same bundle, right after what is in it.
bool PacketBundler::continues(const Bundle& bundle, std::span<const std::uint8_t> packet,
                              const IpPacket& layout) const {
    const std::uint32_t payload = static_cast<std::uint32_t>(packet.size()) - layout.payload;
    if (!bundle.isOpen || bundle.count == mostJoined || payload == 0 || payload > bundle.segmentSize ||
        bundle.size + payload > largestBundle || bundle.layout.transport != layout.transport ||
        bundle.layout.payload != layout.payload)
        return false;

    const std::uint8_t* first = packets_[static_cast<std::size_t>(bundle.first)].data;
    const std::uint8_t* next = packet.data();
    // Version, traffic class, flow label and hop limit in IPv6; version, header size, type of
    // service, fragment bits and TTL in IPv4. The IPv4 identification may differ.
    const bool sameHop = layout.isIPv6 ? same(first, next, 0, 4) && first[7] == next[7]
                                       : same(first, next, 0, 2) && same(first, next, 6, 9);
    if (!sameHop || layout.protocol == IpPacket::udp) return sameHop;

    const std::size_t tcp = layout.transport;
    // After sequence number 1000 with 1400 bytes, only 2400 will do. Acknowledgement, window,
    // urgent pointer and options must equal those of the first packet, whose header stands for
    // all. The checksum is left out, as it depends on the data.
    return get32(next + tcp + 4) == bundle.nextSequence && (next[tcp + 13] & ~psh) == ack &&
           same(first, next, tcp + 8, tcp + 13) && same(first, next, tcp + 14, tcp + 16) &&
           same(first, next, tcp + 18, layout.payload);
}

OffloadHeader PacketBundler::finish(Bundle& bundle) {
    // Keeps the caller's piece at the front and drops those of the bundle before.
    pieces_.resize(1);
    const Packet& first = packets_[static_cast<std::size_t>(bundle.first)];
    pieces_.push_back({first.data, first.size});
    // A single packet goes out as it came, with its own checksums.
    if (bundle.count == 1) return {.flags = bundle.isValid ? OffloadHeader::dataIsValid : OffloadHeader::nothing};

    const IpPacket& layout = bundle.layout;
    for (auto i = first.next; i >= 0; i = packets_[static_cast<std::size_t>(i)].next) {
        const Packet& packet = packets_[static_cast<std::size_t>(i)];
        pieces_.push_back({packet.data + layout.payload, packet.size - layout.payload});
    }
    std::uint8_t* ip = first.data;
    if (layout.isIPv6) {
        put16(ip + 4, bundle.size - 40);
    } else {
        put16(ip + 2, bundle.size);
        writeIPv4Checksum(ip);
    }
    // The kernel finishes the checksum if the bundle leaves the machine again.
    const std::size_t transportSize = bundle.size - layout.transport;
    const bool isTcp = layout.protocol == IpPacket::tcp;
    const std::uint16_t checksumOffset = isTcp ? 16 : 6;
    // Not inverted: this is only the start of the sum, to which the segment is still to be added.
    const std::uint16_t sum = foldSum(pseudoHeaderSum(ip, layout.protocol, transportSize));
    std::memcpy(ip + layout.transport + checksumOffset, &sum, 2);
    if (!isTcp) put16(ip + layout.transport + 4, transportSize);
    // UDP payloads of 1200, 1200 and 500 bytes over IPv4 give a bundle of 2928 bytes, a UDP length
    // of 2908, a header size of 28 and a segment size of 1200.
    return {
        .flags = OffloadHeader::needsChecksum,
        .bundle = !isTcp          ? OffloadHeader::udp
                  : layout.isIPv6 ? OffloadHeader::tcpIPv6
                                  : OffloadHeader::tcpIPv4,
        .headerSize = layout.payload,
        .segmentSize = static_cast<std::uint16_t>(bundle.segmentSize),
        .checksumStart = layout.transport,
        .checksumOffset = checksumOffset,
    };
}

} // namespace platform
