/*
 * Checks that frames survive the way from bytes to a Frame and back, and that broken input ends in
 * a precise error. Hex text goes through parse into FrameParser::Parse, and the tests then look at
 * the frame's text, its fields or the error. Append and Length are compared with each other,
 * because whoever plans a packet by Length needs exactly that many bytes. The later tests cut
 * frames down to a given size and feed random bytes.
 */
#include "Hex.h"
#include "engine/quic/wire/FrameParser.h"

#include <gtest/gtest.h>
#include <random>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

const FrameParser allExtensions({.datagrams = true, .resetStreamAt = true, .ackFrequency = true});

// The result has two layers: an error, or an optional that is empty when the payload held only
// padding. Parse moves the view past what it read, so the view is a local one and the payload
// itself stays whole.
Result<std::optional<Frame>> parse(const Bytes& payload, const FrameParser& parser = allExtensions,
                                   EncryptionLevel level = EncryptionLevel::OneRTT) {
    ByteView view = payload;
    return parser.Parse(view, level);
}

// Ranges run from the highest packet down, each with a single packet and two missing before the
// next, so neighbours cannot merge: a count of 2 gives 6 and 3.
AckFrame ackWithRanges(std::size_t count) {
    AckFrame ack;
    for (std::size_t i = count; i > 0; --i) ack.AckRanges.push_back({PacketNumber(3 * i), PacketNumber(3 * i)});
    return ack;
}

} // namespace

TEST(FrameTest, ReadsAndWritesEveryFrame) {
    // Two leading bits of an integer give its size, so 4064 is 100. In the first ACK the delay 0a
    // is 10 units of 8µs, and the first range 09 reaches down to 100 - 9 = 91. In the second, gap
    // 3 puts the next range's top at 91 - 3 - 2 = 86, and length 4 its bottom at 82.
    struct {
        const char* bytes;
        const char* text;
    } frames[] = {
        {"01", "PingFrame{}"},
        {"02 4064 0a 00 09", "AckFrame{LargestAcked: 100, LowestAcked: 91, DelayTime: 80µs}"},
        {"03 4064 00 01 09 03 04 01 02 03",
         "AckFrame{LargestAcked: 100, LowestAcked: 82, AckRanges: {{Largest: 100, Smallest: 91}, {Largest: 86, "
         "Smallest: 82}}, DelayTime: 0s, ECT0: 1, ECT1: 2, CE: 3}"},
        {"04 04 4100 0a", "ResetStreamFrame{StreamID: 4, ErrorCode: 0x100, FinalSize: 10}"},
        {"24 04 4100 0a 05", "ResetStreamFrame{StreamID: 4, ErrorCode: 0x100, FinalSize: 10}"},
        {"05 04 4100", "StopSendingFrame{StreamID: 4, ErrorCode: 0x100}"},
        {"06 05 02 abcd", "CryptoFrame{Offset: 5, Data length: 2, Offset + Data length: 7}"},
        {"07 03 010203", "NewTokenFrame{Token: 3 bytes}"},
        {"08 04 abcd", "StreamFrame{StreamID: 4, Fin: false, Offset: 0, Data length: 2, Offset + Data length: 2}"},
        {"0f 04 05 02 abcd", "StreamFrame{StreamID: 4, Fin: true, Offset: 5, Data length: 2, Offset + Data length: 7}"},
        {"10 4321", "MaxDataFrame{MaximumData: 801}"},
        {"11 04 4321", "MaxStreamDataFrame{StreamID: 4, MaximumStreamData: 801}"},
        {"12 07", "MaxStreamsFrame{Type: bidi, MaxStreamNum: 7}"},
        {"13 07", "MaxStreamsFrame{Type: uni, MaxStreamNum: 7}"},
        {"14 4321", "DataBlockedFrame{MaximumData: 801}"},
        {"15 04 4321", "StreamDataBlockedFrame{StreamID: 4, MaximumStreamData: 801}"},
        {"16 07", "StreamsBlockedFrame{Type: bidi, MaxStreams: 7}"},
        {"17 07", "StreamsBlockedFrame{Type: uni, MaxStreams: 7}"},
        {"18 03 02 04 deadbeef 000102030405060708090a0b0c0d0e0f",
         "NewConnectionIDFrame{SequenceNumber: 3, RetirePriorTo: 2, ConnectionID: deadbeef, StatelessResetToken: "
         "16 bytes}"},
        {"19 07", "RetireConnectionIDFrame{SequenceNumber: 7}"},
        {"1a 0102030405060708", "PathChallengeFrame{Data: 0x0102030405060708}"},
        {"1b 0102030405060708", "PathResponseFrame{Data: 0x0102030405060708}"},
        {"1c 0a 06 02 6869", "ConnectionCloseFrame{IsApplicationError: false, ErrorCode: 0xa, FrameType: 0x6, "
                             "ReasonPhrase: hi}"},
        {"1d 4100 00",
         "ConnectionCloseFrame{IsApplicationError: true, ErrorCode: 0x100, FrameType: 0x0, ReasonPhrase: }"},
        {"1e", "HandshakeDoneFrame{}"},
        {"1f", "ImmediateAckFrame{}"},
        {"30 abcd", "DatagramFrame{DataLenPresent: false, Data: 0xabcd}"},
        {"31 02 abcd", "DatagramFrame{DataLenPresent: true, Data: 0xabcd}"},
        {"40af 01 02 43e8 04",
         "AckFrequencyFrame{SequenceNumber: 1, AckElicitingThreshold: 2, RequestMaxAckDelay: 1ms, "
         "ReorderingThreshold: 4}"},
    };
    for (auto& [bytes, text] : frames) {
        Bytes payload = hex(bytes);
        auto frame = parse(payload);
        ASSERT_TRUE(frame && *frame) << bytes;
        EXPECT_EQ(String(**frame), std::string("&wire.") + text);
        Bytes written;
        ASSERT_TRUE(Append(written, **frame));
        // The bytes show what the text leaves out: frame 24 prints just like frame 04, and only
        // here would the loss of its reliable size 5 be noticed.
        EXPECT_EQ(written, payload) << bytes;
        EXPECT_EQ(Length(**frame), ByteCount(payload.size())) << bytes;
        // Whatever is cut off, the rest is refused or means something else; nothing is read beyond it.
        for (std::size_t size = 1; size < payload.size(); ++size)
            if (auto cut = parse(Bytes(payload.begin(), payload.begin() + std::ptrdiff_t(size)))) {
                // A cut can still be a valid frame: 08 04 abcd without its last byte is a stream
                // frame with one byte of data, since frame 08 has no length field. Its text must
                // then differ. No first byte here is padding, so a successful parse holds a frame.
                EXPECT_NE(String(**cut), std::string("&wire.") + text);
            }
    }
}

// The phrase is 68 0a, an h and a line feed. The line feed must come out as the four characters
// \x0a, or the peer could start a new line in the log.
TEST(FrameTest, AServersReasonWritesNoLogLineOfItsOwn) {
    EXPECT_TRUE(String(**parse(hex("1c 0a 06 02 680a"))).ends_with("ReasonPhrase: h\\x0a}"));
}

TEST(FrameTest, RefusesMalformedAndMisplacedFrames) {
    const FrameParser plain;
    using enum EncryptionLevel;
    // In the ACK cases the first range is 10 to 8. Gap 7 would put the next top at 8 - 7 - 2 = -1;
    // gap 0 puts it at 6, and length 7 then falls to -1. Frames 1f, 24 and 31 are unknown only
    // because this parser has no extensions enabled. The lone 40 announces a two-byte type and
    // ends, so its error can name no frame type.
    struct {
        const char* bytes;
        EncryptionLevel level;
        const char* message;
    } cases[] = {
        {"02 0a 00 00 0b", OneRTT, "(frame type: 0x2): invalid first ACK range"},
        {"02 0a 00 01 02 07 00", OneRTT, "(frame type: 0x2): AckFrame: ACK frame contains invalid ACK ranges"},
        {"02 0a 00 01 02 00 07", OneRTT, "(frame type: 0x2): AckFrame: ACK frame contains invalid ACK ranges"},
        {"02 0a 00 ffffffffffffffff 00 00 00", OneRTT, "(frame type: 0x2): EOF"},
        {"06 00 05 00", Initial, "(frame type: 0x6): EOF"},
        {"07 00", OneRTT, "(frame type: 0x7): token must not be empty"},
        {"0e 04 ffffffffffffffff 01 00", OneRTT, "(frame type: 0xe): stream data overflows maximum offset"},
        {"12 d000000000000001", OneRTT, "(frame type: 0x12): 1152921504606846977 exceeds the maximum stream count"},
        {"18 02 03 01 00", OneRTT, "(frame type: 0x18): Retire Prior To value (3) larger than Sequence Number (2)"},
        {"18 03 02 00", OneRTT, "(frame type: 0x18): invalid zero-length connection ID"},
        {"18 03 02 15", OneRTT, "(frame type: 0x18): invalid Connection ID length"},
        {"1f", OneRTT, "(frame type: 0x1f): unknown frame type"},
        {"24 04 00 0a 0b", OneRTT, "(frame type: 0x24): unknown frame type"},
        {"31 00", OneRTT, "(frame type: 0x31): unknown frame type"},
        {"40", OneRTT, ": unexpected EOF"},
        {"08 00 00", Initial, "(frame type: 0x8): 8 not allowed at encryption level Initial"},
        {"1d 00 00", Handshake, "(frame type: 0x1d): 29 not allowed at encryption level Handshake"},
        {"06 00 00", ZeroRTT, "(frame type: 0x6): 6 not allowed at encryption level 0-RTT"},
    };
    for (auto& [bytes, level, message] : cases) {
        auto frame = parse(hex(bytes), plain, level);
        ASSERT_FALSE(frame) << bytes;
        EXPECT_TRUE(frame.error().text().starts_with("FRAME_ENCODING_ERROR (local)")) << frame.error().text();
        EXPECT_TRUE(frame.error().text().ends_with(message)) << frame.error().text();
    }
    // With the extension enabled the same bytes are understood, and now fail on their content:
    // final size 0a is 10, reliable size 0b is 11.
    EXPECT_EQ(parse(hex("24 04 00 0a 0b")).error().as<TransportError>()->ErrorMessage,
              "RESET_STREAM_AT: reliable size can't be larger than final size (11 vs 10)");
    // 4000 is zero written in two bytes, and counts as padding just like 00.
    EXPECT_EQ(*parse(hex("0000 4000 00")), std::nullopt) << "only padding";

    Bytes tooLong = hex("08 04");
    // Frame 08 takes everything up to the end as data, here 1453 bytes. Nothing is cut off, yet so
    // much data is refused, with the same EOF as a short frame.
    tooLong.resize(2 + 1453);
    EXPECT_EQ(parse(tooLong).error().text(), "FRAME_ENCODING_ERROR (local) (frame type: 0x8): EOF");

    Bytes empty;
    // With only a stream ID set there is no data to send, and Append reports failure.
    EXPECT_FALSE(Append(empty, StreamFrame{.StreamID = 4}));
}

TEST(FrameTest, AckDelayUsesThePeersExponentOnlyFor1RTT) {
    FrameParser parser;
    // The raw delay is 0a, 10. Exponent 0 leaves 10µs; an Initial packet ignores the 20 and uses
    // 3, so 10 * 8 = 80µs; a shift by 64 leaves no bits and must give 0, although C++ does not
    // define such a shift for a 64-bit value.
    for (auto [exponent, level, delay] : {std::tuple<int, EncryptionLevel, Duration>{0, EncryptionLevel::OneRTT, 10us},
                                          {20, EncryptionLevel::Initial, 80us},
                                          {64, EncryptionLevel::OneRTT, 0s}}) {
        parser.SetAckDelayExponent(std::uint8_t(exponent));
        EXPECT_EQ(std::get<AckFrame>(**parse(hex("02 0a 0a 00 00"), parser, level)).DelayTime, delay);
    }
    parser.SetAckDelayExponent(20);
    // The largest integer, 2^62 - 1, shifted by 20 does not fit, and must become the longest
    // duration instead of wrapping round.
    EXPECT_EQ(std::get<AckFrame>(**parse(hex("02 0a ffffffffffffffff 00 00"), parser)).DelayTime, Duration::max());
}

TEST(FrameTest, AckRangesAreCutToFit) {
    AckFrame ack = ackWithRanges(70);
    Bytes written;
    ASSERT_TRUE(Append(written, ack));
    EXPECT_EQ(std::get<AckFrame>(**parse(written)).AckRanges.size(), 64u);
    // The original still has all 70 ranges after Append, down to packet 3. Packet 4 lies in a gap,
    // and 211 is above the top, 210.
    EXPECT_TRUE(ack.AcksPacket(3));
    EXPECT_FALSE(ack.AcksPacket(4));
    EXPECT_FALSE(ack.AcksPacket(211));
    // One range takes 6 bytes here and each further one 2, so sizes 8 and 9 hold two ranges, 20
    // and 21 hold eight. Size 1 holds none, but an ACK needs at least one, so one is kept.
    for (ByteCount size : {1, 8, 9, 20, 21, 1000}) {
        AckFrame cut = ack;
        cut.AckRanges.resize(ack.NumEncodableAckRanges(size));
        EXPECT_TRUE(Length(cut) <= size || cut.AckRanges.size() == 1) << size;
        // The next range must no longer fit, which shows that the number was the largest possible.
        // At 64 the limit on ranges stops it, not the size.
        if (cut.AckRanges.size() < 64) {
            cut.AckRanges.push_back(ack.AckRanges[cut.AckRanges.size()]);
            EXPECT_GT(Length(cut), size);
        }
    }
}

TEST(FrameTest, DataFramesSplitToFillAPacket) {
    // Type and offset take a byte each. The length takes one byte up to 63 and two from 64 on, so
    // 64 bytes of data need 68 in all, and at 67 one byte stays unused.
    EXPECT_EQ(CryptoFrame{}.MaxDataLen(66), 63);
    EXPECT_EQ(CryptoFrame{}.MaxDataLen(67), 63);
    EXPECT_EQ(CryptoFrame{}.MaxDataLen(68), 64);

    StreamFrame whole{.Data = Bytes(1000), .Fin = true, .DataLenPresent = true};
    // Marks the first byte that belongs to the second part, as the header takes 4 of the 500 bytes
    // and leaves 496 for data.
    whole.Data[496] = 7;
    StreamFrame rest = whole;
    EXPECT_FALSE(MaybeSplitOffFrame(rest, Length(whole)).needed);
    // Three bytes cannot hold even the header, so a split is needed but gives no first part; rest
    // stays whole for the next call.
    auto tooSmall = MaybeSplitOffFrame(rest, 3);
    EXPECT_TRUE(tooSmall.needed && !tooSmall.first);
    // The first part is returned and rest becomes the remainder. Only the remainder keeps Fin,
    // since the stream does not end before it.
    auto split = MaybeSplitOffFrame(rest, 500);
    ASSERT_TRUE(split.first);
    EXPECT_EQ(Length(*split.first), 500);
    EXPECT_EQ(split.first->DataLen(), 496);
    EXPECT_FALSE(split.first->Fin);
    EXPECT_EQ(rest.Offset, 496);
    EXPECT_EQ(rest.DataLen(), 504);
    EXPECT_EQ(rest.Data[0], 7);
    EXPECT_TRUE(rest.Fin);
}

TEST(FrameTest, AnyBytesAreReadOrRefused) {
    // The fixed seed makes a failure repeatable. About two thirds of the bytes are below 0x32,
    // where the one-byte frame types lie, so that parsing often gets past the type.
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        Bytes payload(random() % 60);
        for (auto& byte : payload) byte = std::uint8_t(random() % 3 ? random() % 0x32 : random());
        ByteView rest = payload;
        while (!rest.empty()) {
            auto frame = allExtensions.Parse(rest, EncryptionLevel::OneRTT);
            if (!frame || !*frame) break;
            Bytes written;
            // Some frames can be read but not written, so a refusal is no failure. The bytes are
            // not compared with the input, which may use longer integers than needed.
            if (Append(written, **frame)) {
                EXPECT_EQ(Length(**frame), ByteCount(written.size()));
            }
        }
    }
}
