/*
 * Feeds TCP packets of three interleaved flows to a PacketBundler, then takes the bundles and
 * compares a short text for each with what is expected. The packets are built with right
 * checksums, so a single flipped bit makes a damaged one.
 */
#include "platform/packets/PacketBundler.h"

#include <gmock/gmock.h>

using namespace platform;
using testing::ElementsAre;

namespace {

constexpr std::uint8_t ack = 0x10, psh = 0x18, fin = 0x11;

std::vector<std::uint8_t> tcp(std::uint8_t port, std::uint32_t sequence, std::size_t payload,
                              std::uint8_t flags = ack) {
    std::vector<std::uint8_t> packet(40 + payload, port);
    // An IPv4 header of 20 bytes and a TCP header of 20. Length and sequence number are put in
    // afterwards, and the checksums last, because they cover the other fields.
    const std::uint8_t headers[] = {0x45, 0,    0, 0,   0, 0, 0x40, 0, 64, 6, 0, 0, 10,   8,     0, 1, 10, 8, 0, 2,
                                    0,    port, 1, 187, 0, 0, 0,    0, 0,  0, 0, 1, 0x50, flags, 1, 0, 0,  0, 0, 0};
    std::ranges::copy(headers, packet.begin());
    put16(&packet[2], packet.size());
    put32(&packet[24], sequence);
    writeIPv4Checksum(packet.data());
    writeTransportChecksum(packet, 20, IpPacket::tcp);
    return packet;
}

} // namespace

TEST(PacketBundlerTest, JoinsOnlyWhatFollowsWithinAFlow) {
    std::vector<std::vector<std::uint8_t>> packets{
        tcp(1, 0, 100),   tcp(2, 0, 100),        tcp(1, 100, 100),      tcp(2, 100, 60), // a shorter one ends a bundle
        tcp(2, 160, 100), tcp(1, 200, 100, psh), tcp(1, 300, 100), // and so does a push
        tcp(1, 500, 100), // after a gap
        tcp(1, 600, 0),   tcp(1, 600, 100),      tcp(1, 700, 100, fin), // nothing passes an acknowledgement
        tcp(3, 0, 100),   tcp(3, 100, 100),      tcp(3, 200, 100),
    };
    // This is sequence 100 of flow 3. It has to stay alone, since a new checksum over a bundle
    // would hide the damage.
    packets[12].back() ^= 1; // damaged on its way: the receiver must find out
    PacketBundler bundler(true);
    for (auto& packet : packets) ASSERT_TRUE(bundler.add(packet));

    std::vector<std::string> bundles;
    bundler.take([&](const OffloadHeader& offload, std::span<iovec> pieces) {
        // The packet starts at the second piece; the first is not part of its length.
        const auto* first = static_cast<const std::uint8_t*>(pieces[1].iov_base);
        // The text is flow:sequence+payload, with /segment size for a bundle. Flow 1 has 100 bytes
        // each at 0, 100 and 200, which gives 1:0+300/100.
        std::string text = std::to_string(first[21]) + ":" + std::to_string(get32(first + 24)) + "+";
        std::size_t size = 0;
        for (const iovec& piece : pieces.subspan(1)) size += piece.iov_len;
        // The length in the IPv4 header must have grown to that of the whole bundle.
        EXPECT_EQ(size, get16(first + 2));
        text += std::to_string(size - 40);
        if (offload.bundle == OffloadHeader::tcpIPv4) text += "/" + std::to_string(offload.segmentSize);
        if (offload.flags == OffloadHeader::nothing) text += " unchecked";
        bundles.push_back(text);
    });
    EXPECT_THAT(bundles, ElementsAre("1:0+300/100", "2:0+160/100", "2:160+100", "1:300+100", "1:500+100", "1:600+0",
                                     "1:600+100", "1:700+100", "3:0+100", "3:100+100 unchecked", "3:200+100"));
}
