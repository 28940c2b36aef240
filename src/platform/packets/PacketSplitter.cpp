/*
 * Cuts a large packet from the kernel into packets of its segment size, or finishes the checksum
 * of a single one. `start` checks the offload header against the packet and keeps a copy of the
 * original headers; `next` lays that copy in front of each later payload and corrects lengths,
 * sequence number, flags and checksums. A bundle that fails the checks leaves `bundle_` empty, so
 * `next` gives nothing.
 */
#include "platform/packets/PacketSplitter.h"

#include "platform/packets/IpPacket.h"

#include <cstring>
#include <utility>

namespace platform {

namespace {

constexpr std::uint8_t fin = 0x01, psh = 0x08, cwr = 0x80;

/// The field holds the sum of the pseudo-header; the rest is added here, whatever the protocol.
bool finishChecksum(const OffloadHeader& offload, std::span<std::uint8_t> packet) {
    const std::size_t field = std::size_t{offload.checksumStart} + offload.checksumOffset;
    // Also keeps `checksumStart` within the packet, which `subspan` needs.
    if (field + 2 > packet.size()) return false;
    auto checksum = static_cast<std::uint16_t>(~foldSum(addToSum(0, packet.subspan(offload.checksumStart))));
    if (checksum == 0) checksum = 0xFFFF; // the same value to TCP, and to UDP not "none"
    std::memcpy(&packet[field], &checksum, 2);
    return true;
}

/// Whether the IP header really ends where the kernel says. A container may have written both.
bool endsAt(std::size_t transport, ByteView packet) {
    if (packet[0] >> 4 == 6) return transport >= 40;
    return transport >= 20 && transport == (packet[0] & 0x0F) * std::size_t{4};
}

} // namespace

void PacketSplitter::start(const OffloadHeader& offload, std::span<std::uint8_t> bundle) {
    bundle_ = {};
    segmentSize_ = done_ = count_ = 0;
    const int kind = offload.bundle & ~OffloadHeader::withCongestionMark;
    if (kind == OffloadHeader::none) {
        if (!(offload.flags & OffloadHeader::needsChecksum) || finishChecksum(offload, bundle)) bundle_ = bundle;
        return;
    }
    protocol_ = kind == OffloadHeader::udp ? IpPacket::udp : IpPacket::tcp;
    transport_ = offload.checksumStart;
    const std::size_t shortest = protocol_ == IpPacket::udp ? 8 : 20;
    if (offload.segmentSize == 0 || transport_ + shortest > bundle.size() || !endsAt(transport_, bundle)) return;
    headerSize_ = transport_ + shortest;
    if (protocol_ == IpPacket::tcp) headerSize_ = transport_ + (bundle[transport_ + 12] >> 4) * std::size_t{4};
    if (headerSize_ < transport_ + shortest || headerSize_ > header_.size() || headerSize_ >= bundle.size()) return;
    // `next` patches the first header in place, so the later ones must start from this copy.
    std::memcpy(header_.data(), bundle.data(), headerSize_);
    segmentSize_ = offload.segmentSize;
    bundle_ = bundle;
}

std::span<std::uint8_t> PacketSplitter::next() {
    if (segmentSize_ == 0) return std::exchange(bundle_, {});
    const std::size_t left = bundle_.size() - headerSize_ - done_;
    if (left == 0) return {};

    const std::size_t size = std::min(left, segmentSize_);
    // With 40 bytes of headers and segments of 1400, the second packet begins at 1400, and its
    // payload at 1440, where it already lies.
    const std::span<std::uint8_t> packet = bundle_.subspan(done_, headerSize_ + size);
    std::uint8_t* ip = packet.data();
    std::uint8_t* transport = ip + transport_;
    if (done_ > 0) std::memcpy(ip, header_.data(), headerSize_);

    if (ip[0] >> 4 == 6) {
        put16(ip + 4, packet.size() - 40);
    } else {
        put16(ip + 2, packet.size());
        // Counts up from the identification of the bundle, so that the packets differ in it.
        put16(ip + 4, get16(ip + 4) + count_);
        writeIPv4Checksum(ip);
    }
    if (protocol_ == IpPacket::udp) {
        put16(transport + 4, 8 + size);
    } else {
        put32(transport + 4, get32(transport + 4) + static_cast<std::uint32_t>(done_));
        // CWR stays on the first packet alone; FIN and PSH belong behind the last byte, so only
        // the last packet keeps them.
        if (done_ > 0) transport[13] &= static_cast<std::uint8_t>(~cwr);
        if (size < left) transport[13] &= static_cast<std::uint8_t>(~(fin | psh));
    }
    // Sums the transport header and the payload, so it must follow all changes to them.
    writeTransportChecksum(packet, transport_, protocol_);
    done_ += size;
    ++count_;
    return packet;
}

} // namespace platform
