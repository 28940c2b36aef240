/*
 * Runs the frame parser over handwritten bytes and checks how HTTP/3 errors are worded and derived
 * from QUIC errors. parseAll flattens frames, errors and the final state into one string, so each
 * case is a pair of bytes and text. Every case is parsed under several cuts, which must all give
 * the same result.
 */
#include "engine/quic/http3/Frames.h"

#include "Hex.h"

#include <gtest/gtest.h>

using namespace engine::http3;

namespace {

/// Every frame in `data`, handed over `step` bytes at a time, as one line of text; the error that ended it last.
std::string parseAll(Bytes data, std::size_t step) {
    FrameParser parser(0);
    std::string text;
    for (std::size_t offset = 0; offset < data.size(); offset += step) {
        // ParseNext moves `part` forward past what it used, so the inner loop can go on with the
        // rest. The last piece may be shorter: 5 bytes with step 3 arrive as 3 and 2.
        ByteView part = ByteView(data).subspan(offset, std::min(step, data.size() - offset));
        for (;;) {
            auto frame = parser.ParseNext(part);
            if (!frame) return text + frame.error().text();
            // No frame and no error means that this piece is used up; the parser keeps what it has
            // of a frame for the next one.
            if (!*frame) break;
            if (auto* data = std::get_if<DataFrame>(&**frame)) text += "data " + std::to_string(data->Length) + " ";
            if (auto* headers = std::get_if<HeadersFrame>(&**frame)) {
                text += "headers " + std::to_string(headers->Length) + " ";
            }
            if (auto* goAway = std::get_if<GoAwayFrame>(&**frame)) {
                text += "goaway " + std::to_string(goAway->StreamID) + " ";
            }
            if (auto* settings = std::get_if<SettingsFrame>(&**frame)) {
                text += "settings " + std::to_string(settings->MaxFieldSectionSize) +
                        (settings->Datagram ? " datagram" : "") + (settings->ExtendedConnect ? " connect" : "") + " ";
                for (auto [id, value] : settings->Other) text += std::to_string(id) + "=" + std::to_string(value) + " ";
            }
        }
    }
    return text + (parser.AtFrameStart() ? "." : "unfinished");
}

} // namespace

TEST(HTTP3Frames, AreParsedHoweverTheyAreCut) {
    // The top two bits of a QUIC integer give its length: 4040 is two bytes for 64, 80a00000 four
    // bytes for 10485760. Likewise 6001 is 8193, one more than 8192. A lone 41 is the first half
    // of a two-byte frame type, hence unfinished.
    const std::pair<const char*, const char*> cases[] = {
        {"01 4040 00 00", "headers 64 data 0 "}, // the payload isn't the parser's business
        {"04 05 06 80a00000", "settings 10485760 ."},
        {"04 09 08 01 33 01 21 05 4040 07", "settings -1 datagram connect 33=5 64=7 ."},
        {"21 03 aabbcc 03 01 00 07 01 08", "goaway 8 ."},
        {"04 02 33 02", "invalid value for SETTINGS_H3_DATAGRAM: 2"},
        {"04 02 08 03", "invalid value for SETTINGS_ENABLE_CONNECT_PROTOCOL: 3"},
        {"04 04 33 00 33 00", "duplicate setting: 51"},
        {"04 04 06 00 06 00", "duplicate setting: 6"},
        {"04 04 21 00 21 00", "duplicate setting: 33"},
        {"04 02 33 40", "unexpected EOF"},
        {"04 6001", "unexpected size for SETTINGS frame: 8193"},
        {"07 02 08 00", "GOAWAY frame: inconsistent length"},
        {"06 00", "http3: reserved frame type: 6"},
        {"21 7fff 00", "unfinished"},
        {"41", "unfinished"},
    };
    for (auto [bytes, expected] : cases) {
        SCOPED_TRACE(bytes);
        // 100 hands over each case whole, 1 splits every integer, and 3 cuts at places in between.
        // Only the beginning is compared, so the first case needn't mention the final dot.
        for (std::size_t step : {100, 1, 3})
            EXPECT_TRUE(parseAll(hex(bytes), step).starts_with(expected)) << parseAll(hex(bytes), step);
    }

    Bytes settings;
    // Fields left at their defaults aren't written: the length 05 covers one byte of identifier
    // and four of value.
    Append(settings, SettingsFrame{.MaxFieldSectionSize = 10'485'760});
    EXPECT_EQ(settings, hex("04 05 06 80a00000"));
}

TEST(HTTP3Errors, Texts) {
    using enum ErrCode;
    EXPECT_EQ(String(Error{.Remote = true, .ErrorCode = H3_REQUEST_REJECTED}), "H3_REQUEST_REJECTED");
    EXPECT_EQ(String(Error{false, H3_INCOMPLETE_REQUEST, "why"}), "H3_INCOMPLETE_REQUEST (local): why");
    EXPECT_EQ(String(Error{.Remote = true, .ErrorCode = ErrCode(0x3f)}), "H3 error (0x3f)");

    // The stream error is found although it is wrapped, and its code 0x10b becomes
    // H3_REQUEST_REJECTED.
    auto replaced =
        maybeReplaceError(platform::wrap("read", engine::quic::asError(engine::quic::StreamError{0, 0x10b, true})));
    ASSERT_TRUE(replaced.as<Error>());
    EXPECT_EQ(*replaced.as<Error>(), (Error{.Remote = true, .ErrorCode = H3_REQUEST_REJECTED}));
    replaced = maybeReplaceError(engine::quic::asError(engine::quic::ApplicationError{true, 0x100, "bye"}));
    EXPECT_EQ(replaced.text(), "H3_NO_ERROR: bye");
    // A timeout carries no application code to translate, so it passes through unchanged.
    EXPECT_TRUE(maybeReplaceError(engine::quic::IdleTimeoutError).is(engine::quic::IdleTimeoutError));
}
