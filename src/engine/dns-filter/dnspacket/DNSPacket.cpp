/*
 * Finds the DNS message in a raw IP packet and builds the packet that answers it. Both tasks start
 * with ipHeaderValues, which goes through the IPv4 or IPv6 header up to the transport header and
 * gives length 0 for what it can't follow. IndexDNSMessage then accepts only UDP to port 53, while
 * ResponseTo swaps the request's addresses and ports, writes new headers without options or
 * extensions, and fills in the checksums last, when the bytes they cover are final.
 */
#include "engine/dns-filter/dnspacket/DNSPacket.h"

#include "coding/ByteWriter.h"
#include "platform/packets/IpPacket.h"

#include <array>
#include <functional>

namespace engine::dnspacket {

using coding::ByteWriter;
using platform::Bytes;
using platform::ByteView;
using platform::fail;
using platform::Result;

namespace {

constexpr std::uint8_t udp = platform::IpPacket::udp;
constexpr std::uint8_t timeToLive = 64;
constexpr std::size_t ipv4HeaderLength = 20;
constexpr std::size_t ipv6HeaderLength = 40;
constexpr std::size_t udpHeaderLength = 8;
constexpr std::uint16_t dnsPort = 53;

/// Length 0 marks a packet that is of no use.
struct IPHeaderValues {
    std::size_t length = 0;
    std::uint8_t protocol = 0;
};

IPHeaderValues ipv4HeaderValues(ByteView packet) {
    if (packet.size() < ipv4HeaderLength) return {};
    // The low half of the first byte counts words of four bytes: 0x45 gives 20, 0x46 gives 24 with
    // one word of options.
    const std::size_t length = (packet[0] & 15) * 4u;
    if (length < ipv4HeaderLength || length > packet.size()) return {};
    return {length, packet[9]};
}

/// The length of an extension header whose second byte is `lengthField`; 0 for a protocol that is none. What
/// follows an encrypted payload's header (50) can't be read, so that one ends the walk too.
std::size_t ipv6ExtensionHeaderLength(std::uint8_t protocol, std::uint8_t lengthField) {
    switch (protocol) {
    case 51: return (lengthField + 2u) * 4; // authentication counts in words
    case 0:
    case 43:
    case 44:
    case 60:
    case 135:
    case 139:
    case 140:
    case 253:
    case 254: return (lengthField + 1u) * 8;
    default: return 0;
    }
}

// Each extension header begins with the protocol of what follows it, then its own length field.
// With 0 in byte 6, 17 in byte 40 and 0 in byte 41, the length goes from 40 to 48 and the protocol
// becomes 17, UDP, which ends the walk.
[[gnu::noinline]] IPHeaderValues ipv6HeaderValues(ByteView packet) {
    if (packet.size() < ipv6HeaderLength) return {};
    IPHeaderValues values{ipv6HeaderLength, packet[6]};
    // The 0 only serves to ask whether this is an extension header. Each kind takes at least 8
    // bytes, so every round moves forward and the loop ends.
    while (ipv6ExtensionHeaderLength(values.protocol, 0) > 0) {
        // The subtraction can't wrap: the length starts within the packet and grows only by what
        // has been found to fit.
        if (packet.size() - values.length < 2) return {};
        const std::size_t length = ipv6ExtensionHeaderLength(values.protocol, packet[values.length + 1]);
        if (length > packet.size() - values.length) return {};
        values = {values.length + length, packet[values.length]};
    }
    return values;
}

// Every packet that leaves the computer passes here: for IPv4, inlining saves a third of the instructions.
[[gnu::always_inline]] inline IPHeaderValues ipHeaderValues(ByteView packet) {
    if (packet.empty()) return {};
    switch (packet[0] >> 4) {
    case 4: return ipv4HeaderValues(packet);
    case 6: return ipv6HeaderValues(packet);
    default: return {};
    }
}

bool anyOverlap(ByteView a, ByteView b) {
    // Comparing pointers into different arrays with < gives no dependable result; std::less orders
    // them all.
    const std::less<const std::uint8_t*> before;
    return !a.empty() && !b.empty() && before(a.data(), b.data() + b.size()) && before(b.data(), a.data() + a.size());
}
// The same start is allowed, so an answer may be written over its own request.
bool inexactOverlap(ByteView a, ByteView b) { return a.data() != b.data() && anyOverlap(a, b); }

/// Source and destination as they stand in an IP header.
template <std::size_t size>
struct Addresses {
    // Copies, not views: writing the header in the request's place would otherwise change the
    // addresses while they are being swapped.
    std::array<std::uint8_t, size> source, destination;

    Addresses(ByteView header, std::size_t position) {
        std::ranges::copy(header.subspan(position, size), source.begin());
        std::ranges::copy(header.subspan(position + size, size), destination.begin());
    }
};

void putResponseHeaderIPv4(ByteWriter& writer, const Addresses<4>& request, std::size_t contentLength) {
    writer.write(std::uint16_t{0x4500});
    // IPv4 counts its own header here, IPv6 doesn't: for a DNS message of 100 bytes, contentLength
    // is 108, and the two fields hold 128 and 108.
    writer.write(static_cast<std::uint16_t>(ipv4HeaderLength + contentLength));
    writer.write(std::uint16_t{0});
    writer.write(std::uint16_t{0x4000}); // don't fragment
    writer.write(timeToLive);
    writer.write(udp);
    writer.write(std::uint16_t{0});
    writer.write(request.destination);
    writer.write(request.source);
}

void putResponseHeaderIPv6(ByteWriter& writer, const Addresses<16>& request, std::size_t contentLength) {
    writer.write(std::uint32_t{0x60000000});
    writer.write(static_cast<std::uint16_t>(contentLength));
    writer.write(udp);
    writer.write(timeToLive);
    writer.write(request.destination);
    writer.write(request.source);
}

} // namespace

// Gives 28 for IPv4 without options and 48 for IPv6 without extensions, or -1. The index equals
// the packet's size when nothing follows the UDP header.
std::ptrdiff_t IndexDNSMessage(ByteView packet) {
    const IPHeaderValues ip = ipHeaderValues(packet);
    if (ip.length == 0 || ip.protocol != udp || packet.size() - ip.length < udpHeaderLength) return -1;
    if (platform::get16(&packet[ip.length + 2]) != dnsPort) return -1;
    return static_cast<std::ptrdiff_t>(ip.length + udpHeaderLength);
}

Result<std::span<std::uint8_t>> ResponseTo(std::span<std::uint8_t> dst, ByteView request, ByteView payload) {
    const IPHeaderValues ip = ipHeaderValues(request);
    if (ip.length == 0) return fail("invalid request packet ip header");
    if (request.size() - ip.length < udpHeaderLength) return fail("invalid request packet transport header");

    const bool isIPv4 = request[0] >> 4 == 4;
    const std::size_t ipLength = isIPv4 ? ipv4HeaderLength : ipv6HeaderLength;
    const std::size_t udpLength = udpHeaderLength + payload.size();
    const std::size_t total = ipLength + udpLength;
    // The second limit keeps the 16-bit length fields from being cut off by the casts.
    if (total > dst.size() || total > 65'535) return fail("invalid dst: content too long");
    // Only the part that gets written counts for the overlap. The payload must lie wholly outside
    // it, as the headers are written before the payload is read.
    dst = dst.first(total);
    if (inexactOverlap(request, dst) || anyOverlap(payload, dst))
        return fail("invalid dst: invalid overlap with input");

    // Everything is taken from the request before its place is written.
    const std::uint16_t senderPort = platform::get16(&request[ip.length]);
    const std::uint16_t ownPort = platform::get16(&request[ip.length + 2]);
    ByteWriter writer(dst);
    if (isIPv4)
        putResponseHeaderIPv4(writer, Addresses<4>(request, 12), udpLength);
    else
        putResponseHeaderIPv6(writer, Addresses<16>(request, 8), udpLength);
    // The port that was asked becomes the source. The last 0 holds the checksum's place.
    for (std::size_t word : {std::size_t(ownPort), std::size_t(senderPort), udpLength, std::size_t(0)})
        writer.write(static_cast<std::uint16_t>(word));
    writer.write(payload);

    if (isIPv4) platform::writeIPv4Checksum(dst.data());
    platform::writeTransportChecksum(dst, ipLength, udp);
    return dst;
}

Result<Bytes> ResponseTo(ByteView request, ByteView payload) {
    // Room for the longer IPv6 header. With a payload of 100 bytes that makes 148, of which an
    // IPv4 answer keeps 128.
    Bytes packet(ipv6HeaderLength + udpHeaderLength + payload.size());
    auto written = ResponseTo(packet, request, payload);
    if (!written) return fail(written.error());
    packet.resize(written->size());
    return packet;
}

} // namespace engine::dnspacket
