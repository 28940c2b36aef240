#include "Hex.h"
#include "engine/dns/Message.h"

#include <array>
#include <gtest/gtest.h>

namespace engine::dns {
namespace {

using platform::Bytes;
using platform::ByteView;

Message reply(const std::string& name) {
    Message message;
    message.Identifier = 0x1234;
    message.Response = true;
    message.Question = {{name, 1, 1}};
    return message;
}

/// Packs into `limit` bytes; the failure's text when there is one.
std::string packed(const Message& message, std::size_t limit = 65'535) {
    Bytes buffer(limit);
    auto result = message.Pack(buffer);
    return result ? coding::hex(*result) : result.error().text();
}

Message unpacked(const std::string& bytes) {
    Message message;
    auto result = message.Unpack(hex(bytes));
    EXPECT_TRUE(result) << result.error().text();
    return message;
}

TEST(EngineDNSMessageTest, EveryRecordComesBackAsItWas) {
    Message sent = reply("w.ab.cd");
    sent.OpCode = 2;
    sent.AnswerAuthenticated = true;
    sent.ResponseCode = 3;
    const ResourceRecordHeader owner("w.ab.cd", 1, 60);
    sent.Answer = {CNAME{owner, "x.ab.cd"}, A{owner, hex("C0000201")}, AAAA{owner, Bytes(16, 7)},
                   TXT{owner, {"one", "", "two"}}};
    sent.Authority = {NS{owner, "ns.cd"}, SOA{owner, "ns.cd", "mail.cd", 1, 2, 3, 4, 5}, PTR{owner, ""}};
    sent.setOptUDPSize(1232);

    const std::string bytes = packed(sent);
    const Message read = unpacked(bytes);
    EXPECT_EQ(packed(read), bytes);
    EXPECT_EQ(read.OpCode, 2);
    EXPECT_EQ(read.ResponseCode, 3);
    EXPECT_EQ(std::get<CNAME>(read.Answer[0]).Name, "x.ab.cd");
    EXPECT_EQ(std::get<TXT>(read.Answer[3]).Text, (std::vector<std::string>{"one", "", "two"}));
    EXPECT_EQ(std::get<SOA>(read.Authority[1]).Minimum, 5u);
    EXPECT_EQ(std::get<OPT>(read.Additional[0]).UDPSize(), 1232);
    EXPECT_EQ(read.AuthorityCount(), 3);
}

TEST(EngineDNSMessageTest, NamesAreWrittenInLowerCaseAndOnce) {
    Message message = reply("Ab.CD");
    message.Answer = {A{{"aB.cd", 1, 5}, hex("00000000000000000000FFFF 7F000001")}, NS{{"CD", 1, 5}, "x.AB.cd"}};
    EXPECT_EQ(hex(packed(message)), hex("1234 8000 0001 0002 0000 0000  02 6162 02 6364 00 0001 0001"
                                        "C00C 0001 0001 00000005 0004 7F000001"
                                        "C00F 0002 0001 00000005 0004 01 78 C00C"));
    EXPECT_EQ(packed(reply("ab.")), packed(reply("ab")));
    EXPECT_EQ(packed(reply(".")), packed(reply("")));
    for (std::string bad : {"a..b", "a..", ".a"}) EXPECT_EQ(packed(reply(bad)), "no room to pack message") << bad;
}

TEST(EngineDNSMessageTest, PointersInOtherKindsStayRightWhenNamesMove) {
    // An alias written out in capitals, to which the mail server's name points; it gets shorter on the way.
    const std::string question = "1234 8000 0001 0002 0000 0000  02 6162 02 6364 00 0001 0001";
    const Message read = unpacked(question + "C00C 0005 0001 00000005 0009 01 77 02 4142 02 4344 00"
                                             "C023 000F 0001 00000005 0006 000A 01 6D C023");
    EXPECT_EQ(hex(packed(read)), hex(question + "C00C 0005 0001 00000005 0004 01 77 C00C"
                                                "C023 000F 0001 00000005 000D 000A 01 6D 01 77 02 4142 02 4344 00"));
}

TEST(EngineDNSMessageTest, WhatDoesNotFitIsLeftOut) {
    Message message = reply("ab");
    const ResourceRecordHeader owner("cd", 1, 5);
    message.Answer = {A{owner, Bytes(4)}, TXT{owner, {std::string(256, 'x')}}, A{owner, Bytes(4)}};
    message.Authority = {NS{{"ef", 1, 5}, ""}, NS{{"ef", 1, 5}, ""}};
    message.Additional = {A{owner, Bytes(4, 7)}, A{owner, Bytes(4, 7)}};
    // A record that can't be written ends its section; the next one starts in its place.
    Message read = unpacked(packed(message));
    EXPECT_TRUE(read.Truncated);
    EXPECT_EQ(read.Answer.size(), 1u);
    EXPECT_EQ(read.Authority.size(), 2u);
    EXPECT_EQ(read.Additional.size(), 2u);
    EXPECT_FALSE(message.Truncated);

    message.Answer.resize(1);
    const std::size_t whole = packed(message).size() / 2;
    for (auto [missing, truncated, authorities, additionals] :
         {std::tuple{0, false, 2, 2}, {1, false, 2, 1}, {16, false, 2, 1}, {17, false, 2, 0}, {33, true, 1, 0}}) {
        read = unpacked(packed(message, whole - missing));
        EXPECT_EQ(read.Truncated, truncated) << missing;
        EXPECT_EQ(read.Authority.size(), std::size_t(authorities)) << missing;
        EXPECT_EQ(read.Additional.size(), std::size_t(additionals)) << missing;
        for (const ResourceRecord& kept : read.Additional) EXPECT_EQ(std::get<A>(kept).IPv4, Bytes(4, 7)) << missing;
    }
    EXPECT_EQ(packed(message, 19), "no room to pack message");
    EXPECT_EQ(packed(message, 11), "buffer overflow while packing message header");
    EXPECT_EQ(packed(reply(std::string(64, 'a'))), "no room to pack message");
}

TEST(EngineDNSMessageTest, WhatIsNoMessage) {
    const std::string question = "0000 0000 0001 0000 0000 0000", answer = "0000 0000 0000 0001 0000 0000";
    const std::string label62 = "3E" + std::string(124, '6');
    // A name that is a chain of pointers, each to the next, and then the root.
    auto chain = [&](int length) {
        std::string bytes = question;
        for (int i = 1; i <= length; ++i)
            bytes += coding::hex(Bytes{std::uint8_t(0xC0 | (12 + 2 * i) >> 8), std::uint8_t(12 + 2 * i)});
        return bytes + "00 0001 0001 00";
    };
    const std::vector<std::pair<std::string, std::string>> cases = {
        {"0000 0000 0000 0000 0000 00", "buffer underflow while unpacking message header"},
        {question, "buffer unferflow while unpacking name"},
        {question + "02 61", "buffer underflow while unpacking name"},
        {question + "C0", "buffer underflow while unpacking name"},
        {question + "40 61", "unsupported label type"},
        {question + "C00E C00C 0001 0001", "number of compression pointers exceeded"},
        {chain(127), "number of compression pointers exceeded"},
        {question + label62 + label62 + label62 + label62 + "026161 00 0001 0001",
         "name size limits exceeded while unpacking name"},
        {question + "00 0001 00", "buffer underflow while unpacking questions"},
        {answer + "00 0001 0001 00000000 00", "buffer underflow while unpacking resource record's header"},
        {answer + "00 0001 0001 00000000 0004 000000", "underflow while unpacking A record"},
        {answer + "00 0001 0001 00000000 0003 000000", "unknown address format for unpacking A record"},
        {answer + "00 001C 0001 00000000 0004 00000000", "unknown address format for unpacking AAAA record"},
        {answer + "00 0006 0001 00000000 0004 00000000", "underflow while unpacking SOA record"},
        {answer + "00 0010 0001 00000000 0003 01 61 02 61", "invalid TXT entry"},
        {answer + "00 0029 0001 00000000 0003 00", "underflow while unpacking OPT record"},
        {answer + "00 0063 0001 00000000 0003 00", "underflow while unpacking UnknownGenericRecord"},
        {"0000 0000 0000 0002 0000 0000 00 0001 0001 00000000 0004 00000000", "buffer unferflow while unpacking name"},
    };
    for (const auto& [bytes, text] : cases) {
        Message message;
        auto result = message.Unpack(hex(bytes));
        ASSERT_FALSE(result) << bytes;
        EXPECT_EQ(result.error().text(), text) << bytes;
        EXPECT_TRUE(message.Question.empty() && message.Answer.empty());
    }
    EXPECT_TRUE(Message().Unpack(hex(chain(126))));
}

TEST(EngineDNSMessageTest, OptionsAreSkipped) {
    const Message message = unpacked("0000 0000 0000 0000 0000 0002  00 0029 04D0 00000000 0004 00030000"
                                     "00 0063 0001 00000000 0001 07  FFFF");
    EXPECT_EQ(std::get<OPT>(message.Additional[0]).UDPSize(), 1232);
    EXPECT_EQ(std::get<UnknownGenericRecord>(message.Additional[1]).Data, Bytes{7});
    // A record without a kind of its own keeps its type.
    EXPECT_EQ(packed(message).substr(24 + 22), "00006300010000000000"
                                               "0107");
}

} // namespace
} // namespace engine::dns
