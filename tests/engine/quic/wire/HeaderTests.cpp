/*
 * Checks reading and writing of packet headers: long, short, Retry and Version Negotiation. A long
 * header is read in two steps, ParsePacket for what is readable under header protection and
 * ParseExtended for the reserved bits and packet number; the examples are written unprotected, so
 * both steps can run directly. Valid headers are written again and compared byte for byte.
 * Malformed ones must fail with a given text, and some errors carry data that the caller still
 * needs.
 */
#include "Hex.h"
#include "engine/quic/wire/Header.h"

#include <gtest/gtest.h>

using namespace engine::quic;

namespace {

/// The text that `Log` writes, from the type on.
std::string describe(const ExtendedHeader& header) {
    // Log writes to standard error, so the output is captured around the call; the logger needs
    // level Debug for the line to appear. If the text had no "Type: ", substr would throw and the
    // test would fail.
    testing::internal::CaptureStderr();
    header.Log(Logger(LogLevel::Debug));
    std::string line = testing::internal::GetCapturedStderr();
    return line.substr(line.find("Type: "));
}

} // namespace

TEST(HeaderTest, LongHeadersBothWays) {
    // The low two bits of the first byte are the packet number's length less one: c3 means 4
    // bytes, c1 means 2. The type bits depend on the version: d3 is an Initial in v2, while d0 is
    // 0-RTT in v1, and Handshake is e0 in v1 but f0 in v2.
    struct {
        const char* bytes; // unprotected
        const char* text;
    } cases[] = {
        {"c3 00000001 08 8394c8f03e515708 00 00 449e 00000002",
         "Type: Initial, DestConnectionID: 8394c8f03e515708, SrcConnectionID: (empty), Token: (empty), PacketNumber: "
         "2, "
         "PacketNumberLen: 4, Length: 1182, Version: v1}\n"},
        {"c1 00000001 00 08 f067a5502a4262b5 02 abcd 4025 0001",
         "Type: Initial, DestConnectionID: (empty), SrcConnectionID: f067a5502a4262b5, Token: 2 bytes, PacketNumber: "
         "1, "
         "PacketNumberLen: 2, Length: 37, Version: v1}\n"},
        {"d3 6b3343cf 01 aa 01 bb 00 4025 00000002", "Type: Initial, DestConnectionID: aa, SrcConnectionID: bb, Token: "
                                                     "(empty), PacketNumber: 2, PacketNumberLen: 4, "
                                                     "Length: 37, Version: v2}\n"},
        {"e0 00000001 01 aa 01 bb 4025 07",
         "Type: Handshake, DestConnectionID: aa, SrcConnectionID: bb, PacketNumber: 7, "
         "PacketNumberLen: 1, Length: 37, Version: v1}\n"},
        {"f0 6b3343cf 01 aa 01 bb 4025 07",
         "Type: Handshake, DestConnectionID: aa, SrcConnectionID: bb, PacketNumber: 7, "
         "PacketNumberLen: 1, Length: 37, Version: v2}\n"},
        {"d0 00000001 01 aa 01 bb 4025 07", "Type: 0-RTT Protected, DestConnectionID: aa, SrcConnectionID: bb, "
                                            "PacketNumber: 7, PacketNumberLen: 1, Length: 37, Version: v1}\n"},
    };
    for (auto& [text, description] : cases) {
        Bytes header = hex(text);
        Bytes datagram = header;
        // Zeros stand in for the payload, as ParsePacket refuses a Length that goes beyond the
        // datagram. In the first case 18 bytes come before the packet number and Length is 1182,
        // so the packet takes 1200 bytes and 800 are left.
        datagram.resize(2000);
        auto parsed = ParsePacket(datagram);
        ASSERT_TRUE(parsed) << text << parsed.error().text();
        auto extended = ParseExtended(parsed->header, parsed->packet);
        ASSERT_TRUE(extended);
        EXPECT_TRUE(extended->validReservedBits);
        // Here the packet number is counted too: 22 in the first case, against 18 in the header
        // from ParsePacket.
        EXPECT_EQ(extended->header.parsedLen, ByteCount(header.size()));
        EXPECT_EQ(describe(extended->header), description);
        EXPECT_EQ(extended->header.GetLength(), ByteCount(header.size()));
        Bytes written;
        ASSERT_TRUE(extended->header.Append(written));
        // Length 37 would fit in one byte, but is expected as 4025: Append writes it in two.
        EXPECT_EQ(written, header);
        // The rest of the datagram is left for the next packet.
        EXPECT_EQ(parsed->packet.size() + parsed->rest.size(), datagram.size());
        EXPECT_EQ(ByteCount(parsed->packet.size()), parsed->header.parsedLen + parsed->header.Length);
    }

    // A Retry has no Length field. Its last 16 bytes are the integrity tag and what stands between
    // the IDs and the tag is the token, so nothing can follow it in the datagram.
    auto retry = ParsePacket(hex("ff000000010008f067a5502a4262b5746f6b656e04a265ba2eff4d829058fb3f0f2496ba"));
    ASSERT_TRUE(retry);
    EXPECT_EQ(retry->header.Type, PacketType::Retry);
    EXPECT_EQ(platform::textOf(retry->header.Token), "token");
    EXPECT_TRUE(retry->rest.empty());
}

TEST(HeaderTest, RefusesMalformedLongHeaders) {
    // 80 lacks the bit 0x40 that QUIC packets set, and 15 is an ID length of 21, above the maximum
    // of 20. The 16 bytes after f0 are just enough for a Retry's tag, which leaves no token.
    for (auto [bytes, message] : std::vector<std::pair<std::string, std::string>>{
             {"", "not a long header packet"},
             {"40 00", "not a long header packet"},
             {"c0 000000", "EOF"},
             {"80 00000001", "EOF"},
             {"80 00000001 00 00 00 00", "not a QUIC packet"},
             {"c0 00000001 15 00", "invalid Connection ID length"},
             {"c0 00000001 00 15 00", "invalid Connection ID length"},
             {"c0 00000001 02 aa", "EOF"},
             {"c0 00000001 00 00 40", "unexpected EOF"},
             {"c0 00000001 00 00 05 aabb", "EOF"},
             {"c0 00000001 00 00 ffffffffffffffff aabb", "EOF"},
             {"c0 00000001 00 00 00 05 aabb", "packet length (2 bytes) is smaller than the expected length (5 bytes)"},
             {"f0 00000001 00 00 000102030405060708090a0b0c0d0e0f", "EOF"}}) {
        auto parsed = ParsePacket(hex(bytes));
        ASSERT_FALSE(parsed) << bytes;
        EXPECT_EQ(parsed.error().text(), message) << bytes;
    }
    // The connection IDs have the same place in every version, so they are read before the version
    // is refused. The error is the header itself, for a caller that wants to know the sender. Its
    // parsedLen is 1 + 4 + 2 + 2 = 9; the last byte is left unread.
    auto future = ParsePacket(hex("c0 0000000a 01 aa 01 bb 00"));
    ASSERT_FALSE(future);
    EXPECT_TRUE(future.error().is(ErrUnsupportedVersion));
    EXPECT_EQ(future.error().as<Header>()->SrcConnectionID, ConnectionID(Bytes{0xbb}));
    EXPECT_EQ(future.error().as<Header>()->parsedLen, 9);

    // ec sets the two reserved bits 0x0c. That does not fail the parse; it is only reported, and
    // the caller has to act on it.
    Bytes packet = hex("ec 00000001 00 00 01 07");
    auto reserved = ParsePacket(packet);
    ASSERT_TRUE(reserved);
    EXPECT_FALSE(ParseExtended(reserved->header, reserved->packet)->validReservedBits);
}

TEST(HeaderTest, ShortHeadersBothWays) {
    ConnectionID id(Bytes{0xde, 0xad});
    Bytes packet;
    AppendShortHeader(packet, id, 0x1234567, 3, KeyPhaseBit::One);
    // 46 is the fixed bit 40, the key phase 04 and length 3 less one. Only the low three bytes of
    // 0x1234567 are sent, so the parser returns 0x234567 and the full number has to be worked out
    // elsewhere.
    EXPECT_EQ(packet, hex("46 dead 234567"));
    auto header = ParseShortHeader(packet, 2);
    ASSERT_TRUE(header);
    EXPECT_EQ(header->PacketNumber, 0x234567);
    EXPECT_EQ(header->length, 6);
    EXPECT_EQ(header->KeyPhase, KeyPhaseBit::One);
    EXPECT_TRUE(header->validReservedBits);
    // 50 sets the reserved bit 0x10.
    EXPECT_FALSE(ParseShortHeader(hex("50 dead 01"), 2)->validReservedBits);
    for (auto [bytes, message] :
         std::vector<std::pair<std::string, std::string>>{{"", "EOF"},
                                                          {"c0 dead 01", "not a short header packet"},
                                                          {"00 dead 01", "not a QUIC packet"},
                                                          {"41 dead 01", "EOF"}})
        EXPECT_EQ(ParseShortHeader(hex(bytes), 2).error().text(), message);

    // A short header does not say how long its ID is, so the caller must. A long header does, even
    // in an unknown version, and the 0 passed there has no effect.
    EXPECT_EQ(*ParseConnectionID(packet, 2), id);
    EXPECT_EQ(*ParseConnectionID(hex("c0 0000000a 02 dead"), 0), id);
    EXPECT_EQ(ParseConnectionID(hex("c0 0000000a 15 dead"), 0).error().text(), "invalid Connection ID length");
    EXPECT_EQ(ParseConnectionID(hex("40 de"), 2).error().text(), "EOF");
}

TEST(HeaderTest, VersionNegotiation) {
    // The first ID has 21 bytes, more than other long headers may have, but is accepted here,
    // since the limit of 20 belongs to particular versions.
    Bytes packet = hex("ff 00000000 15 000102030405060708090a0b0c0d0e0f1011121314 01 bb 00000001 6b3343cf");
    EXPECT_TRUE(IsVersionNegotiationPacket(packet));
    auto parsed = ParseVersionNegotiationPacket(packet);
    ASSERT_TRUE(parsed);
    EXPECT_EQ(parsed->DestConnectionID.bytes.size(), 21u);
    EXPECT_EQ(parsed->SrcConnectionID.String(), "bb");
    EXPECT_EQ(parsed->Versions, (std::vector{Version::V1, Version::V2}));
    // The two versions take 8 bytes. Without 2 of them the list is no multiple of 4; without the
    // next 6 it is empty; at 12 bytes the packet ends inside the first ID.
    packet.resize(packet.size() - 2);
    EXPECT_EQ(ParseVersionNegotiationPacket(packet).error().text(),
              "Version Negotiation packet has a version list with an invalid length");
    packet.resize(packet.size() - 6);
    EXPECT_EQ(ParseVersionNegotiationPacket(packet).error().text(),
              "Version Negotiation packet has empty version list");
    packet.resize(12);
    EXPECT_EQ(ParseVersionNegotiationPacket(packet).error().text(), "EOF");
}
