/*
 * Checks, on packets written in hex, how a DNS query is found inside an IP packet and how its
 * answer is framed. IndexDNSMessage gives the offset of the message in a UDP packet to port 53, or
 * -1 for everything else. ResponseTo turns the request's addresses and ports round and puts
 * headers before the payload, either in new memory or in a buffer of the caller's, which may be
 * the one that holds the request.
 */
#include "engine/dns-filter/dnspacket/DNSPacket.h"

#include "Hex.h"
#include "platform/packets/IpPacket.h"

#include <gtest/gtest.h>

namespace engine::dnspacket {
namespace {

using platform::Bytes;
using platform::ByteView;
using platform::IpPacket;

const std::string ipv4 = "45 00 001C 0001 0000 40 11 0000 0A000001 0A000002";
// The low half of the first byte counts 32-bit words: 6 makes a header of 24 bytes, four of them
// options.
const std::string ipv4WithOptions = "46 00 0020 0001 0000 40 11 0000 0A000001 0A000002 01010101";
const std::string ipv6Addresses = "20010DB8000000000000000000000001 20010DB8000000000000000000000002";
const std::string udp = "C001 0035 0008 0000";

std::string ipv6(const std::string& nextHeader, const std::string& extensions = "") {
    // The payload length stays 0 whatever follows, so finding the message cannot depend on that
    // field.
    return "60000000 0000 " + nextHeader + " 40" + ipv6Addresses + extensions;
}

TEST(DNSPacketTest, FindsTheMessage) {
    // An IPv6 extension header with length byte n takes (n + 1) * 8 bytes, an authentication
    // header (n + 2) * 4. The fifth case is thus 40 + 8 + 12 + 8 = 68. With n = 2 the header would
    // need 24 bytes where 16 are left. Among the IPv4 cases, 44 claims a header of 16 bytes, too
    // short, and 4F one of 60, longer than the packet.
    const std::vector<std::pair<std::string, std::ptrdiff_t>> cases = {
        {ipv4 + udp, 28},
        {ipv4WithOptions + udp, 32},
        {ipv6("11") + udp, 48},
        {ipv6("00", "1100 000000000000") + udp, 56},
        {ipv6("2B", "3300 000000000000 1101 00000000 00000000 0000") + udp, 68}, // routing, then authentication
        {ipv6("2B", "1102 000000000000") + udp, -1},                             // past the end
        {ipv6("32", "1100 000000000000") + udp, -1},                             // encrypted
        {ipv6("00"), -1},
        {"45 00 001C 0001 0000 40 06 0000 0A000001 0A000002" + udp, -1}, // TCP
        {ipv4 + "C001 14E9 0008 0000", -1},                              // another port
        {ipv4 + "0035 C001 0008 0000", -1},                              // from port 53
        {ipv4 + "C001 0035 0008 00", -1},
        {"44" + ipv4.substr(2) + udp, -1},
        {"4F" + ipv4.substr(2) + udp, -1},
        {"55" + ipv4.substr(2) + udp, -1},
        {"45", -1},
        {"", -1},
    };
    for (const auto& [packet, index] : cases) EXPECT_EQ(IndexDNSMessage(hex(packet)), index) << packet;
}

// The last case is built so that the checksum comes out as 0: port 0x35, length 10, protocol 17
// and length 10 again add up to 0x5A, and with the payload FFA5 to 0xFFFF, whose complement is 0.
// It must be sent as FFFF.
TEST(DNSPacketTest, FramesTheAnswer) {
    const Bytes payload = hex("0102030405");
    for (const std::string& request : {ipv4 + udp, ipv4WithOptions + udp}) {
        const Bytes answer = ResponseTo(hex(request), payload).value();
        // 20 + 8 + 5 bytes for both requests: the options are not carried over. The total length
        // 0x0021 below is the same 33.
        ASSERT_EQ(answer.size(), 33u);
        EXPECT_EQ(coding::hex(ByteView(answer).first(10)), "45000021000040004011");
        // Starts at byte 12 to leave out the header checksum, which hasRightChecksums covers. The
        // UDP length 0x000d is 8 + 5.
        EXPECT_EQ(coding::hex(ByteView(answer).subspan(12, 14)), "0a0000020a0000010035c001000d");
        EXPECT_TRUE(hasRightChecksums(answer, IpPacket::parse(answer).value()));
    }
    const Bytes answer = ResponseTo(hex(ipv6("00", "1100 000000000000") + udp), payload).value();
    ASSERT_EQ(answer.size(), 53u);
    EXPECT_EQ(coding::hex(ByteView(answer).first(8)), "60000000000d1140");
    // Bytes 23 and 39 end the source and the destination address, which have changed places.
    EXPECT_EQ(answer[23], 2);
    EXPECT_EQ(answer[39], 1);
    EXPECT_EQ(coding::hex(ByteView(answer).last(5)), "0102030405");
    EXPECT_TRUE(hasRightChecksums(answer, IpPacket::parse(answer).value()));

    // A sum of 0 would mean "no checksum".
    EXPECT_EQ(
        coding::hex(ByteView(ResponseTo(hex("45 00 001C 0001 0000 40 11 0000 00000000 00000000 0000 0035 0008 0000"),
                                        hex("FFA5"))
                                 .value())
                        .last(4)),
        "ffffffa5");
}

TEST(DNSPacketTest, BuildsInTheRequestsPlace) {
    for (const std::string& request : {ipv4 + udp, ipv4WithOptions + udp, ipv6("11") + udp}) {
        Bytes buffer = hex(request);
        const ByteView packet(buffer.data(), buffer.size());
        const Bytes payload(17, 0xAB), expected = ResponseTo(packet, payload).value();
        Bytes place(200);
        // Request and answer begin at the same byte. With options in the request, the new UDP
        // header at bytes 20 to 27 covers the old ports at 24 to 27, so these must be read before
        // anything is written.
        std::ranges::copy(buffer, place.begin());
        auto answer = ResponseTo(place, ByteView(place).first(buffer.size()), payload);
        ASSERT_TRUE(answer) << answer.error().text();
        EXPECT_EQ(Bytes(answer->begin(), answer->end()), expected);
    }
}

TEST(DNSPacketTest, RefusesWhatItCannotBuild) {
    Bytes buffer = hex(ipv4 + udp);
    buffer.resize(100);
    const std::span<std::uint8_t> place(buffer);
    const ByteView request = place.first(28);
    const Bytes payload(10);
    // The answer needs 20 + 8 + 10 = 38 bytes, so 37 are too few. It may start exactly where the
    // request does, but not one byte later. The last payload begins at byte 37, the final byte of
    // the answer, and would be overwritten while it is copied.
    const std::tuple<std::span<std::uint8_t>, ByteView, ByteView, const char*> cases[] = {
        {place, request.first(19), payload, "invalid request packet ip header"},
        {place, request.first(27), payload, "invalid request packet transport header"},
        {place.first(37), request, payload, "invalid dst: content too long"},
        {place.subspan(1), request, payload, "invalid dst: invalid overlap with input"},
        {place, request, place.subspan(37, 10), "invalid dst: invalid overlap with input"},
    };
    for (const auto& [dst, asked, content, text] : cases)
        EXPECT_EQ(ResponseTo(dst, asked, content).error().text(), text);
    // This call succeeds and writes over the request, so it has to come after the refusals that
    // read it.
    EXPECT_TRUE(ResponseTo(place.first(38), request, payload));
    // With its headers the packet would be longer than a 16-bit length field can tell.
    EXPECT_FALSE(ResponseTo(request, Bytes(65'535)));
}

} // namespace
} // namespace engine::dnspacket
