/*
 * Checks how ping packets are built, summed and recognised, without sending anything. A reply is
 * made out of a request from the same builder: its type becomes 0, a case alters one thing, the
 * checksum is written anew and an IPv4 header goes in front before validateResponse judges the
 * whole. The checksum itself is pinned to a known value, since the reply cases lean on it.
 */
#include "Hex.h"
#include "VantoNetworking/ICMPUtils.h"
#include "platform/packets/IpPacket.h"

#include <cstring>
#include <gtest/gtest.h>

namespace kestovane::VantoNetworking {

namespace {

using platform::Bytes;

constexpr std::uint16_t identifier = 0x1234, sequenceIndex = 7;
const platform::Uuid fingerprint{{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}};

// Copies the two bytes as they lie in memory, so computeChecksum has to return them in wire order.
// When it returns no value, the message keeps the bytes it had.
void writeChecksum(Bytes& message) {
    auto checksum = ICMPUtils::computeChecksum(message);
    if (checksum) std::memcpy(&message[2], &*checksum, 2);
}

TEST(ICMPUtils, ChecksumIsThatOfTheStandard) {
    // The example of RFC 1071; the checksum's own place counts for nothing.
    Bytes message = {0x00, 0x01, 0xFF, 0xFF, 0xF2, 0x03, 0xF4, 0xF5, 0xF6, 0xF7};
    // The words beside the checksum's place, 0001, F203, F4F5 and F6F7, add up to 2DDF0; the carry
    // folds back to DDF2, whose complement is 220D.
    writeChecksum(message);
    EXPECT_EQ(platform::get16(&message[2]), 0x220D);
}

TEST(ICMPUtils, RequestsHaveTheirForm) {
    auto request = ICMPUtils::makeEchoRequest(identifier, sequenceIndex, fingerprint, 16);
    ASSERT_TRUE(request);
    EXPECT_EQ(platform::foldSum(platform::addToSum(0, *request)), 0xFFFF);
    EXPECT_EQ(
        *request,
        (Bytes{8,  0, (*request)[2], (*request)[3], 0x12, 0x34, 0, 7, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14,
               15, 16}));

    auto size = [](std::int64_t payload) {
        auto request = ICMPUtils::makeEchoRequest(identifier, sequenceIndex, fingerprint, payload);
        return request ? std::to_string(request->size()) : request.error().text();
    };
    // A payload below the fingerprint's 16 bytes is raised to that: -1 gives 8 + 16 = 24, while 18
    // gives 8 + 18 = 26. An odd length is refused.
    EXPECT_EQ(size(-1), "24");
    EXPECT_EQ(size(18), "26");
    EXPECT_EQ(size(17), "unexpectedPayloadLength");
    EXPECT_EQ(size(std::numeric_limits<std::int64_t>::max()), "unexpectedPayloadLength");
}

TEST(ICMPUtils, KnowsItsAnswers) {
    struct {
        const char* name;
        std::function<void(Bytes& ip, Bytes& icmp)> change;
        std::string expected;
        // When false, the checksum's place stays as `change` left it.
        bool rightChecksum = true;
    } cases[] = {
        {"answer", [](auto&, auto&) {}, "answer"},
        {"IP options", [](auto& ip, auto&) { ip.resize(24), ip[0] = 0x46; }, "answer"},
        {"too short for its IP header", [](auto& ip, auto&) { ip[0] = 0x46; }, "ignored"},
        {"short", [](auto&, auto& icmp) { icmp.pop_back(); }, "ignored"},
        {"TCP", [](auto& ip, auto&) { ip[9] = 6; }, "invalidHeaderOffset"},
        {"another pinger's, broken", [](auto&, auto& icmp) { icmp[8] = icmp[0] = 99; }, "ignored", false},
        {"odd length", [](auto&, auto& icmp) { icmp.push_back(0); }, "unexpectedPayloadLength"},
        {"request", [](auto&, auto& icmp) { icmp[0] = 8; }, "invalidType(received: 8)"},
        {"code", [](auto&, auto& icmp) { icmp[1] = 1; }, "invalidCode(received: 1)"},
        {"identifier", [](auto&, auto& icmp) { icmp[5] = 0x35; }, "identifierMismatch(received: 4661, expected: 4660)"},
        {"given up", [](auto&, auto& icmp) { icmp[7] = 5; }, "ignored"},
        {"answered before", [](auto&, auto& icmp) { icmp[7] = 6; }, "invalidSequenceIndex(received: 6, expected: 7)"},
        {"damaged", [](auto&, auto& icmp) { icmp[2] = icmp[3] = 0; }, "checksumMismatch", false},
    };
    for (const auto& [name, change, expected, rightChecksum] : cases) {
        Bytes icmp = *ICMPUtils::makeEchoRequest(identifier, sequenceIndex, fingerprint, 0);
        icmp[0] = 0;
        Bytes ip(20);
        // Version 4, a header of 5 words (20 bytes) and protocol 1, ICMP. 0x46 claims 24 bytes, so
        // without the resize 4 bytes of the message pass for header.
        ip[0] = 0x45, ip[9] = 1;
        change(ip, icmp);
        if (rightChecksum) writeChecksum(icmp);
        ip.insert(ip.end(), icmp.begin(), icmp.end());
        // Sequence 5 counts as given up and is passed over; 6 is neither that nor the expected 7,
        // so it is an error.
        auto isAnswer = ICMPUtils::validateResponse(ip, fingerprint, identifier, {3, 5}, sequenceIndex);
        std::string result = isAnswer ? (*isAnswer ? "answer" : "ignored") : isAnswer.error().text();
        EXPECT_EQ(result.substr(0, expected.size()), expected) << name;
    }
}

} // namespace

} // namespace kestovane::VantoNetworking
