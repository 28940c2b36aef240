/*
 * Turns DNS messages into bytes and back and checks what the reader refuses. The tests build
 * messages with query or raw hex with answer, then compare the output of serialize with
 * hand-counted bytes, or feed bytes to deserialize and look at the fields, the description or the
 * error. Pointers in these bytes are offsets from the start of the 12-byte header, so lengthening
 * an early name shifts the pointers after it. Addresses are tested on their own at the end.
 */
#include "Hex.h"
#include "PacketTunnel_Tellun/dns/Message.h"
#include "PacketTunnel_Tellun/dns/Vocabulary.h"

#include <gmock/gmock.h>

namespace kestovane {
namespace {

using platform::Bytes;
using testing::HasSubstr;

Message query(std::vector<std::string> names) {
    Message message{.id = 0x1234, .recursionDesired = true};
    for (auto& name : names) message.questions.push_back({.name = name});
    return message;
}

// The first name sits at offset 12. In the second case x takes bytes 12 and 13 and ab.cd starts at
// 14, hence C00E. In the third the first root name stands at 30, so the later one becomes C01E,
// and the empty label of "a..b" is dropped.
TEST(TunnelDNSMessageTest, QueriesOnTheWire) {
    EXPECT_EQ(query({"ab.cd"}).serialize(), hex("1234 0100 0001 0000 0000 0000  02 6162 02 6364 00 0001 0001"));
    // Endings written before become pointers.
    EXPECT_EQ(query({"x.ab.cd.", "y.ab.cd."}).serialize().value(),
              hex("1234 0100 0002 0000 0000 0000  01 78 02 6162 02 6364 00 0001 0001  01 79 C00E 0001 0001"));
    // A whole name is remembered with its final dot, its endings are not.
    EXPECT_EQ(query({"w.ab.", "ab.", ".", "a..b", "."}).serialize().value(),
              hex("1234 0100 0005 0000 0000 0000  01 77 02 6162 00 0001 0001  02 6162 00 0001 0001  00 0001 0001"
                  "01 61 01 62 00 0001 0001  C01E 0001 0001"));
    // Over TCP the length goes first: 12 bytes of header, 13 of name and 4 of type and class make
    // 29, or 001d.
    EXPECT_EQ(coding::hex(*query({"ab.cd.ef.gh"}).serializeTCP()).substr(0, 8), "001d1234");
}

TEST(TunnelDNSMessageTest, NothingIsCutToFit) {
    // A length byte from 192 up has both top bits set, the mark of a pointer, so 191 is the
    // longest label that can be told from one.
    EXPECT_TRUE(query({std::string(191, 'a')}).serialize());
    // The second name has labels that fit, but takes 1 + 127 + 1 + 127 + 1 = 257 bytes on the
    // wire, and the protocol allows 255.
    for (const std::string& name : {std::string(192, 'a'), std::string(127, 'a') + "." + std::string(127, 'a')})
        EXPECT_FALSE(query({name}).serialize()) << name.size();
    // Names beyond the reach of a pointer are written out.
    std::vector<std::string> many;
    for (int i = 0; i < 1500; ++i) many.push_back(std::to_string(i) + ".abcdefgh");
    many.push_back("1499.abcdefgh");
    auto read = Message::deserialize(*query(many).serialize());
    ASSERT_TRUE(read);
    EXPECT_EQ(read->questions.back().name, "1499.abcdefgh.");
    // The header counts questions in 16 bits, which end at 65,535.
    EXPECT_FALSE(query(std::vector<std::string>(70'000, "a")).serialize());

    Message reply = query({});
    // "key=" and 252 letters make 256 bytes, one more than the length byte of a text can tell.
    reply.answers = {TextRecord{{"a"}, {{"key", std::string(252, 'v')}}, {}}};
    EXPECT_FALSE(reply.serialize());
    reply.answers = {Record{{"a"}, 99, Bytes(65'536)}};
    EXPECT_FALSE(reply.serialize());
}

TEST(TunnelDNSMessageTest, EveryRecordComesBackAsItWas) {
    Message sent = query({"ab.cd."});
    sent.type = MessageType::response;
    sent.returnCode = ReturnCode::nonExistentDomain;
    sent.recursionAvailable = true;
    sent.answers = {AliasRecord{{"ab.cd.", false, 1, 60}, "w.ab.cd."},
                    HostRecord<IPv4>{{"w.ab.cd.", true, 1, 60}, *IPv4::fromText("192.0.2.1")},
                    HostRecord<IPv6>{{"w.ab.cd.", false, 1, 60}, *IPv6::fromText("2001:db8::1")}};
    sent.authorities = {StartOfAuthorityRecord{{"cd.", false, 1, 5}, "ns.cd.", "mail.cd.", 1, -2, 3, 4, 0xFFFFFFFF}};
    // The pairs of a text are printed sorted by key, so the empty key comes first. The MX data
    // holds what looks like a pointer to offset 12, yet it must stay raw bytes.
    sent.additional = {
        PointerRecord{{"1.", false, 1, 5}, "ab.cd."}, TextRecord{{"t.", false, 1, 5}, {{"k", "v=w"}, {"", "x"}}, {}},
        ServiceRecord{{"s.", false, 1, 5}, 1, 2, 443, "s."}, Record{{"r.", false, 3, 5}, 15, hex("00C00C")}};

    auto bytes = sent.serialize();
    ASSERT_TRUE(bytes) << bytes.error().text();
    auto read = Message::deserialize(*bytes);
    ASSERT_TRUE(read) << read.error().text();
    // Comparing bytes also covers what the description leaves out, such as the class and the SOA
    // numbers.
    EXPECT_EQ(read->serialize().value(), *bytes);
    EXPECT_EQ(read->debugDescription(),
              "DNS Response(id: 4660, returnCode: 3, authoritativeAnswer: false, truncation: false, recursionDesired: "
              "true, recursionAvailable: true, questions: [A(ab.cd.)], answers: [CNAME(ab.cd., 60, w.ab.cd.), "
              "A(w.ab.cd., 60, 192.0.2.1), AAAA(w.ab.cd., 60, 2001:db8::1)], authorities: [SOA(cd., 5, ns.cd. "
              "mail.cd.)], additional: [PTR(1., 5, ab.cd.), TXT(t., 5, =x k=v=w), SRV(s., 5, s.:443), MX(r., 5, 3 "
              "bytes)])");
    EXPECT_TRUE(fieldsOf(read->answers[1]).unique);
    EXPECT_EQ(std::get<StartOfAuthorityRecord>(read->authorities[0]).refresh, -2);
}

// One answer after a header: a root name, then type, class, TTL and the rest as given.
std::string answer(const std::string& rest, int count = 1) {
    // The count fills the last hex digit of its field, so it must stay below 10.
    return "0000 8000 0000 000" + std::to_string(count) + " 0000 0000 00" + rest;
}

TEST(TunnelDNSMessageTest, WhatIsNoMessage) {
    using enum DecodeError;
    const std::string oneQuestion = "0000 0000 0001 0000 0000 0000";
    const std::string label62 = "3E" + std::string(124, '6');
    // An answer whose data is a chain of pointers, each to the one before, and an answer named by the last.
    std::string chain = answer("0063 0001 00000000 00FF 00", 2);
    // The first record's data starts at 23 with a root name, followed by 127 pointers of two
    // bytes: 255 bytes, the 00FF given as its length. The case below enters at C112, offset 274,
    // and needs 127 jumps to reach the root. They all lead backwards, so it is their number that
    // is refused.
    for (int at = 24; at < 278; at += 2) {
        const int before = std::max(at - 2, 23);
        chain += coding::hex(Bytes{std::uint8_t(0xC0 | before >> 8), std::uint8_t(before)});
    }
    // The long name takes 4 * 63 + 3 + 1 = 256 bytes, one too many. For the SOA record two root
    // names and 20 bytes of numbers make 22, but the length says 23; the SRV record needs 7 and
    // says 6.
    const std::vector<std::pair<std::string, DecodeError>> cases = {
        {"", invalidMessageSize},
        {"0000 0000 0000 0000 0000 00", invalidMessageSize},
        {oneQuestion, invalidLabelOffset},
        {oneQuestion + "00 000100", invalidQuestion},
        {oneQuestion + "05 616161", invalidLabelSize},
        {oneQuestion + "02 FFFE 00 0001 0001", unicodeDecodingError},
        {oneQuestion + "C00C 0001 0001", invalidLabelOffset},       // to itself
        {oneQuestion + "01 61 C00C 0001 0001", invalidLabelOffset}, // into the name being read
        {oneQuestion + "C010 0001 0001", invalidLabelOffset},       // ahead
        {oneQuestion + "C0", invalidIntegerSize},
        {chain + "C112 0063 0001 00000000 0000", invalidLabelOffset},
        {oneQuestion + label62 + label62 + label62 + label62 + "026161 00 0001 0001", invalidLabelSize},
        {answer("0001 0001 00000000 0005 0102030405"), invalidIPAddress},
        {answer("0001 0001 00000000 0004 010203"), invalidDataSize},
        {answer("0001 0001 0000"), invalidIntegerSize},
        {answer("0063 0001 00000000 0002 01"), invalidDataSize},
        {answer("0006 0001 00000000 0017 00 00" + std::string(40, '0') + "00"), invalidDataSize},
        {answer("0021 0001 00000000 0006 0001 0002 0003 00"), invalidDataSize},
        {answer("0010 0001 00000000 0004 03 6161"), invalidLabelSize},
    };
    for (const auto& [bytes, error] : cases) {
        auto message = Message::deserialize(hex(bytes));
        ASSERT_FALSE(message) << bytes;
        EXPECT_EQ(*message.error().as<DecodeError>(), error) << bytes << ": " << message.error().text();
    }
    // The last one announces 13 bytes and brings 12. Surplus bytes after the announced length, as
    // below, do no harm.
    for (auto bytes : {"", "00", "000D 0000 0000 0000 0000 0000 0000"})
        EXPECT_FALSE(Message::deserializeTCP(hex(bytes))) << bytes;
    EXPECT_TRUE(Message::deserializeTCP(hex("000C 0000 0000 0000 0000 0000 0000 FF")));
}

TEST(TunnelDNSMessageTest, WhatStillPasses) {
    // Flags, and bytes after the last record.
    auto message = Message::deserialize(hex("0000 400A 0000 0000 0000 0000 FF"));
    ASSERT_TRUE(message);
    EXPECT_EQ(message->operationCode, 8);
    EXPECT_EQ(message->returnCode, 10);
    // A label longer than the protocol allows; a dot in a label is a border only when a pointer leads there.
    message = Message::deserialize(hex("0000 0000 0003 0000 0000 0000  64" + std::string(200, '6') +
                                       "00 0001 8001"
                                       "03 612E2E 00 0001 0001  C076 0001 0001"));
    ASSERT_TRUE(message);
    EXPECT_EQ(message->questions[0].name, std::string(100, 'f') + ".");
    // The top bit of the class 8001 is the unique flag; the class itself is 1.
    EXPECT_TRUE(message->questions[0].unique);
    EXPECT_EQ(message->questions[1].name, "a...");
    EXPECT_EQ(message->questions[2].name, "a.");

    // An alias is as long as its name, a text ends at an empty string: the next record follows there.
    message = Message::deserialize(hex(answer("0005 0001 00000000 00FF 0161 00"
                                              "00 0010 0001 00000000 0010 0161 033D623D 02613D 00"
                                              "00 0001 0001 00000000 0004 C0000201",
                                              3)));
    // The alias claims 255 bytes and takes 3, the text claims 16 and takes 10. Following the
    // claimed lengths would miss the next record.
    ASSERT_TRUE(message) << message.error().text();
    EXPECT_THAT(message->debugDescription(), HasSubstr("[CNAME(., 0, a.), TXT(., 0, =b= a= a), A(., 0, 192.0.2.1)]"));
}

TEST(TunnelDNSAddressTest, TextBytesAndNumbers) {
    EXPECT_EQ(IPv4::fromNumber(0xC0000201), IPv4::fromText("192.0.2.1"));
    EXPECT_EQ(IPv4::fromNetworkBytes(hex("C0000201"))->presentation(), "192.0.2.1");
    EXPECT_EQ(IPv6::fromText("2001:db8::1"), IPv6::fromText("2001:0db8:0:0:0:0:0:1"));
    EXPECT_FALSE(IPv4::fromText("256.1.1.1"));
    EXPECT_FALSE(IPv4::fromNetworkBytes(hex("C000020100")));
    EXPECT_FALSE(IPv6::fromNetworkBytes(Bytes(15)));
}

} // namespace
} // namespace kestovane
