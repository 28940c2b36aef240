/*
 * Checks how handshake bytes are put back in order on arrival and how a client's first message is
 * cut up for sending. The sorter tests push overlapping or sparse pieces and compare what comes
 * out, or the refusal, with what is expected. The sending tests write a built ClientHello to a
 * stream and pop its frames until none is left, looking at their bounds and contents. The last
 * test feeds a client's stream manager offsets at, below and beyond its limits, before and after a
 * level is dropped.
 */
#include "engine/quic/streams/CryptoStream.h"

#include <gtest/gtest.h>
#include <random>

using namespace engine::quic;

namespace {

Bytes numbered(std::size_t size) {
    Bytes bytes(size);
    // Multiplying by 7 alone would repeat every 256 bytes; the added i / 256 shifts each block by
    // one, so byte 0 is 0 but byte 256 is 1, and data misplaced by 256 bytes shows.
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 7 + i / 256);
    return bytes;
}

Bytes popAll(FrameSorter& sorter) {
    Bytes all;
    // An empty piece means the next byte in order has not arrived, so this stops at the first gap
    // and leaves later data in the sorter.
    for (Bytes piece = sorter.PopNext(); !piece.empty(); piece = sorter.PopNext()) append(all, piece);
    return all;
}

/// A ClientHello with the extensions before, around and after the two that tell.
struct ClientHello {
    static constexpr std::string_view host = "secret.example";
    Bytes message;
    // Offset within the whole message of the two type bytes of the ECH extension. Without that
    // extension it is where the following one starts, and the tests do not look at it.
    std::size_t echAt = 0;

    ClientHello(bool hasHost, bool hasECH) {
        Bytes extensions;
        auto extension = [&](std::uint64_t type, const Bytes& value) {
            appendBigEndian(extensions, type, 2);
            appendBigEndian(extensions, value.size(), 2);
            append(extensions, value);
        };
        extension(0x0a, Bytes(20, 1));
        if (hasHost) {
            Bytes value;
            appendBigEndian(value, host.size() + 3, 2);
            value.push_back(0);
            appendBigEndian(value, host.size(), 2);
            append(value, platform::bytesOf(host));
            extension(0, value);
        }
        extension(0x33, Bytes(1216, 2));
        const std::size_t ech = extensions.size();
        if (hasECH) extension(0xfe0d, Bytes(100, 3));
        extension(0x39, Bytes(60, 4));

        Bytes body(2 + 32 + 1, 0);
        append(body, Bytes{0, 2, 0x13, 0x01, 1, 0});
        appendBigEndian(body, extensions.size(), 2);
        // The 4 bytes are the message type and 3-byte length put in front of the body below. With
        // a host this gives 4 + 43 + 1267 = 1314.
        echAt = 4 + body.size() + ech;
        append(body, extensions);
        message.push_back(1);
        appendBigEndian(message, body.size(), 3);
        append(message, body);
    }
};

} // namespace

TEST(FrameSorterTest, OverlappingPiecesInAnyOrderGiveTheOriginal) {
    std::mt19937 random(7);
    const Bytes original = numbered(5000);
    for (int round = 0; round < 50; ++round) {
        FrameSorter sorter;
        Bytes received;
        while (received.size() < original.size()) {
            const std::size_t start = random() % original.size();
            // Odd rounds use pieces of up to 39 bytes, even ones up to 1499, cut at the end of the
            // original. A length of 0 can come up, and data already popped is pushed again; both
            // must be accepted.
            const std::size_t length =
                std::min<std::size_t>(random() % (round % 2 ? 40 : 1500), original.size() - start);
            ASSERT_TRUE(sorter.Push(ByteView(original).subspan(start, length), static_cast<ByteCount>(start)));
            append(received, popAll(sorter));
        }
        EXPECT_EQ(received, original);
        EXPECT_FALSE(sorter.HasMoreData());
        EXPECT_EQ(sorter.readPosition(), 5000);
    }
}

TEST(FrameSorterTest, RefusesTooManyGaps) {
    FrameSorter sorter;
    const Bytes byte{1};
    // Bytes at 2, 4, up to 1998 leave 999 holes in front of them. The next push fills the hole at
    // 0, the one at 5000 opens another, and the one at 6000 would make a thousandth.
    for (ByteCount i = 1; i < 1000; ++i) ASSERT_TRUE(sorter.Push(byte, 2 * i));
    ASSERT_TRUE(sorter.Push(Bytes(2), 0)); // closes one
    ASSERT_TRUE(sorter.Push(byte, 5000));
    EXPECT_EQ(sorter.Push(byte, 6000).error().text(), "too many gaps in received data");
}

TEST(CryptoStreamTest, ScrambledClientHelloArrivesWholeAndNeverNamesTheServerInOneFrame) {
    for (auto [hasHost, hasECH] : {std::pair{true, false}, {true, true}, {false, true}, {false, false}}) {
        const ClientHello hello(hasHost, hasECH);
        for (ByteCount maxLen = 20; maxLen < 1500; maxLen += 37) {
            CryptoStream stream(true);
            ASSERT_TRUE(stream.Write(ByteView(hello.message).first(500)));
            EXPECT_FALSE(stream.HasData()) << "half a message";
            ASSERT_TRUE(stream.Write(ByteView(hello.message).subspan(500)));
            FrameSorter received;
            while (auto frame = stream.PopCryptoFrame(maxLen)) {
                EXPECT_LE(Length(*frame), maxLen);
                EXPECT_EQ(platform::textOf(frame->Data).find(ClientHello::host), std::string_view::npos);
                const auto start = static_cast<std::size_t>(frame->Offset), end = start + frame->Data.size();
                if (hasECH) {
                    // A frame may hold one of the two type bytes of the extension but not both, so
                    // no single frame shows that it is there.
                    EXPECT_FALSE(start <= hello.echAt && end >= hello.echAt + 2);
                }
                ASSERT_TRUE(received.Push(frame->Data, frame->Offset));
            }
            EXPECT_EQ(popAll(received), hello.message);
        }
    }
}

TEST(CryptoStreamTest, WhatTellsOfTheServerLeavesLast) {
    using Frames = std::vector<std::pair<ByteCount, std::size_t>>; // offsets and lengths
    const char* const variable = "VEXNORA_DISABLE_CLIENTHELLO_SCRAMBLING";
    struct {
        const char* disabled;
        bool isClient, hasECH;
        // The host name lies at 80 to 94 and the ECH type at 1314. The frames stop at 87, in the
        // middle of the name, and at 1315, between the type bytes; the skipped 7 and 16 bytes
        // follow at the end.
        Frames frames;
    } cases[] = {
        {"", true, true, {{0, 87}, {94, 1221}, {1331, 151}, {87, 7}, {1315, 16}}},
        {"yes", true, false, {{0, 87}, {94, 1284}, {87, 7}}},
        {"true", true, true, {{0, 1482}}},
        {"", false, true, {{0, 1482}}},
    };
    // Of the values tried, "true" turns the scrambling off while "yes" and the empty string leave
    // it on. A server's stream sends in order regardless.
    for (const auto& [disabled, isClient, hasECH, frames] : cases) {
        ::setenv(variable, disabled, 1);
        CryptoStream stream = newInitialCryptoStream(isClient);
        ASSERT_TRUE(stream.Write(ClientHello(true, hasECH).message));
        Frames sent;
        while (auto frame = stream.PopCryptoFrame(5000)) sent.emplace_back(frame->Offset, frame->Data.size());
        EXPECT_EQ(sent, frames);
    }
    ::unsetenv(variable);
}

TEST(CryptoStreamTest, LimitsWhatThePeerSends) {
    using enum EncryptionLevel;
    CryptoStreamManager streams(Perspective::Client);
    const Bytes data(100);
    // The frame ends exactly at the limit of 49152, which is still allowed; one byte further is
    // refused. Its data stays unread behind a gap, which is why dropping the level fails below.
    ASSERT_TRUE(streams.HandleCryptoFrame({.Offset = 49152 - 100, .Data = data}, Handshake));
    auto error = [](const Result<>& result) { return result ? "" : result.error().text(); };
    EXPECT_EQ(error(streams.HandleCryptoFrame({.Offset = 49153 - 100, .Data = data}, Handshake)),
              "CRYPTO_BUFFER_EXCEEDED (local): received invalid offset 49153 on crypto stream, maximum allowed 49152");
    EXPECT_EQ(error(streams.Drop(Handshake)),
              "PROTOCOL_VIOLATION (local): encryption level changed, but crypto stream has more data to read");

    ASSERT_TRUE(streams.HandleCryptoFrame({.Data = data}, Initial));
    EXPECT_EQ(streams.GetCryptoData(Initial), data);
    ASSERT_TRUE(streams.Drop(Initial));
    // Bytes 0 to 99 were read before the drop, so a repeat of them is harmless. Starting at 1 the
    // same length reaches 101, which would be new data.
    EXPECT_TRUE(streams.HandleCryptoFrame({.Data = data}, Initial)) << "sent again";
    EXPECT_EQ(error(streams.HandleCryptoFrame({.Offset = 1, .Data = data}, Initial)),
              "PROTOCOL_VIOLATION (local): received crypto data after change of encryption level");
    EXPECT_FALSE(streams.HandleCryptoFrame({.Data = data}, ZeroRTT));
}
