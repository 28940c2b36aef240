/*
 * Fixed rows of bytes and expected texts check the small parts of the QUIC wire code:
 * variable-length integers, the texts and kinds of errors, log levels and bounded random numbers.
 * A table row holds an input with its expected result, and one loop takes the rows through the
 * same checks. Readers and random sources are lambdas that play a script, so short input and
 * repeated draws come at a known call. The tests share no objects, but the logger test takes over
 * the standard error of the process while it runs.
 */
#include "Hex.h"
#include "engine/quic/wire/Logger.h"
#include "engine/quic/wire/Random.h"
#include "engine/quic/wire/Varint.h"

#include <gtest/gtest.h>

using namespace engine::quic;

TEST(VarintTest, ReadsAndWrites) {
    // The rows lie on both sides of the length steps: 63 is the last value in one byte, 64 the
    // first in two, 16383 the last in two, 16384 the first in four. The top two bits of the first
    // byte give the length, so "4040" is two bytes that hold 64.
    struct {
        const char* bytes;
        std::uint64_t value;
    } cases[] = {{"25", 37},
                 {"3f", 63},
                 {"4040", 64},
                 {"7bbd", 15293},
                 {"7fff", 16383},
                 {"80004000", 16384},
                 {"9d7f3e7d", 494878333},
                 {"c2197c5eff14e88c", 151288809941952652},
                 {"ffffffffffffffff", quicvarint::Max}};
    for (auto& [text, value] : cases) {
        Bytes bytes = hex(text), written;
        auto parsed = quicvarint::Parse(bytes);
        ASSERT_TRUE(parsed);
        EXPECT_EQ(parsed->value, value);
        EXPECT_EQ(parsed->length, bytes.size());
        // Append picks the shortest form, so a row must hold the shortest bytes for its value. The
        // longer "4025" for 37 is therefore checked after the loop.
        quicvarint::Append(written, value);
        EXPECT_EQ(written, bytes);

        std::size_t position = 0;
        auto next = [&]() -> Result<std::uint8_t> {
            if (position == bytes.size()) return fail(ErrEOF);
            return bytes[position++];
        };
        EXPECT_EQ(quicvarint::Read(next), value);
        // Read must stop right behind the integer, or it would swallow bytes of the next field.
        EXPECT_EQ(position, bytes.size());
        // Without its last byte a one-byte row is empty and gives ErrEOF. "4040" becomes "40",
        // which still announces two bytes and gives ErrUnexpectedEOF.
        bytes.pop_back();
        auto cut = quicvarint::Parse(bytes);
        ASSERT_FALSE(cut);
        EXPECT_TRUE(cut.error().is(bytes.empty() ? ErrEOF : ErrUnexpectedEOF));
    }
    EXPECT_EQ(quicvarint::Parse(hex("4025"))->value, 37u) << "longer than needed";

    Bytes forced;
    quicvarint::AppendWithLen(forced, 37, 2);
    quicvarint::AppendWithLen(forced, 494878333, 8);
    EXPECT_EQ(forced, hex("4025 c00000001d7f3e7d"));
    // One byte has six bits for the value, so 64 doesn't fit, and Max + 1 fits no length at all.
    EXPECT_THROW(quicvarint::AppendWithLen(forced, 64, 1), InternalFault);
    EXPECT_THROW(quicvarint::Append(forced, quicvarint::Max + 1), InternalFault);
}

TEST(VarintTest, ReadsFromStreams) {
    struct Progress {
        std::size_t count = 0;
        std::optional<platform::Error> error{};
    };
    // Nothing yet, a byte, the last byte together with the end, the end.
    int call = 0;
    auto next = quicvarint::ByteReader([&](std::span<std::uint8_t> buffer) -> Progress {
        // The first call writes 0x25 but reports no bytes. A reader that ignored the count would
        // return 37 too early, and the second Read would then find another 37 instead of the end.
        buffer[0] = call == 1 ? 0x40 : 0x25;
        switch (call++) {
        case 0: return {};
        case 1: return {1};
        case 2: return {1, ErrEOF};
        default: return {0, ErrEOF};
        }
    });
    EXPECT_EQ(quicvarint::Read(next), 37u);
    EXPECT_TRUE(quicvarint::Read(next).error().is(ErrEOF));
}

TEST(VocabularyTest, Texts) {
    EXPECT_EQ(String(Version::V2), "v2");
    EXPECT_EQ(String(Version(0x51303031)), "gQUIC 1");
    EXPECT_EQ(String(Version(0x51303439)), "gQUIC 49");
    // 0x3a follows the digit 9 in ASCII, so the number isn't decimal and the text falls back to
    // hex.
    EXPECT_EQ(String(Version(0x5130343a)), "0x5130343a");
    EXPECT_EQ(String(Version(0)), "0x0");
    EXPECT_EQ(ConnectionID().String(), "(empty)");
    EXPECT_EQ(ConnectionID(Bytes{0xde, 0xad}).String(), "dead");
    EXPECT_EQ(String(ECN(9)), "invalid ECN value: 9");
}

TEST(ErrorTest, TextsAndKinds) {
    using enum TransportErrorCode;
    struct {
        platform::Error error;
        const char* text;
    } cases[] = {
        {transportError(FRAME_ENCODING_ERROR, "unknown frame type", 0x1f),
         "FRAME_ENCODING_ERROR (local) (frame type: 0x1f): unknown frame type"},
        {asError(TransportError{.Remote = true, .ErrorCode = cryptoError(0x28)}),
         "CRYPTO_ERROR 0x128 (remote): handshake failure"},
        {transportError(NO_ERROR, ""), "NO_ERROR (local)"},
        {transportError(TransportErrorCode(0x12345), ""), "unknown error code: 0x2345 (local)"},
        {asError(TransportError{.ErrorCode = INTERNAL_ERROR, .Cause = platform::Error("why")}),
         "INTERNAL_ERROR (local): why"},
        {asError(ApplicationError{}), "Application error 0x0 (local)"},
        {asError(ApplicationError{.Remote = true, .ErrorCode = 256, .ErrorMessage = "bye"}),
         "Application error 0x100 (remote): bye"},
        {asError(VersionNegotiationError{{Version::V1, Version::V2}, {Version(0xa)}}),
         "no compatible QUIC version found (we support [v1 v2], server offered [0xa])"},
    };
    for (auto& [error, text] : cases) {
        EXPECT_EQ(error.text(), text);
        EXPECT_TRUE(platform::wrap("request", error).is(ErrClosed)) << text;
    }
    // The two errors are equal although their messages differ.
    EXPECT_EQ(*cases[0].error.as<TransportError>(),
              (TransportError{.FrameType = 0x1f, .ErrorCode = FRAME_ENCODING_ERROR, .ErrorMessage = "other"}));
    EXPECT_TRUE(isTimeout(platform::wrap("dial", IdleTimeoutError)) && !isTimeout(StatelessResetError));
    EXPECT_TRUE(isTemporary(StatelessResetError) && StatelessResetError.is(ErrClosed));

    auto stream = asError(StreamError{.StreamID = 4, .ErrorCode = 256});
    EXPECT_EQ(stream.text(), "stream 4 canceled by local with error code 256");
    // A cancelled stream doesn't close its connection.
    EXPECT_FALSE(stream.is(ErrClosed));
}

TEST(LoggerTest, LevelsAndPrefixes) {
    for (auto [value, level] : {std::pair<const char*, LogLevel>{nullptr, LogLevel::Nothing},
                                {"", LogLevel::Nothing},
                                {"error", LogLevel::Error},
                                {"Info", LogLevel::Info},
                                {"DEBUG", LogLevel::Debug}})
        EXPECT_EQ(readLoggingEnv(value), level);
    testing::internal::CaptureStderr();
    EXPECT_EQ(readLoggingEnv("verbose"), LogLevel::Nothing);
    EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("invalid vexnora log level, see "));

    // GoogleTest allows one capture of standard error at a time, so the one before had to be
    // fetched first.
    testing::internal::CaptureStderr();
    Logger logger = Logger(LogLevel::Info).WithPrefix("client").WithPrefix("conn");
    logger.Debugf("hidden");
    logger.Infof("{} bytes", 7);
    std::string line = testing::internal::GetCapturedStderr();
    EXPECT_TRUE(line.ends_with(" client conn 7 bytes\n")) << line;
    EXPECT_EQ(line.find("hidden"), line.npos);
}

TEST(RandTest, StaysBelowItsLimitWithoutFavourites) {
    std::uint32_t next = 0;
    Rand rand([&] { return next; });
    next = 0xffffffff; // for a limit of 6 the last two of 2^31 draws are drawn again
    std::uint32_t draws = 0;
    // 2^31 leaves 2 when divided by 6, so 0x7ffffffe is refused; the second draw gives 11 % 6 = 5.
    Rand redrawing([&] { return draws++ == 0 ? 0x7ffffffe : 11; });
    EXPECT_EQ(redrawing.Int31n(6), 5);
    EXPECT_EQ(draws, 2u);
    // 2^31 is a multiple of 8 and of 1, so no draw is refused and a source that repeats one value
    // can't cause an endless loop.
    EXPECT_EQ(rand.Int31n(8), 7);
    EXPECT_EQ(rand.Int31n(1), 0);
    for (int i = 0; i < 50; ++i) {
        int length = GenerateConnectionIDForInitial()->Len();
        EXPECT_TRUE(length >= 8 && length <= 20) << length;
    }
}
