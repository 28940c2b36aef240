/*
 * Checks that GzipReader copes with input of one byte per read and a three-byte output buffer,
 * across joined and truncated streams.
 */
#include "engine/quic/http3/GzipReader.h"

#include "Hex.h"

#include <gtest/gtest.h>

using namespace engine::http3;

TEST(Gzip, ArrivesInPieces) {
    struct ByteByByte final : Body {
        explicit ByteByByte(Bytes bytes) : bytes(std::move(bytes)) {}
        StreamProgress Read(std::span<std::uint8_t> buffer) override {
            if (next == bytes.size()) return {0, engine::quic::ErrEOF};
            buffer[0] = bytes[next++];
            return {1};
        }
        void Close() override {}
        const Bytes bytes;
        std::size_t next = 0;
    };
    const auto unpacked = [](Bytes compressed) {
        GzipReader reader(std::make_shared<ByteByByte>(std::move(compressed)));
        std::array<std::uint8_t, 3> buffer;
        for (std::string text;;) {
            auto [count, error] = reader.Read(buffer);
            // Appended before the error is looked at, so bytes that come together with an error
            // still count.
            text.append(buffer.begin(), buffer.begin() + count);
            if (error) return text + "|" + error->text();
        }
    };
    const Bytes member = hex("1f8b0800000000000003cb48cdc9c9070086a6103605000000"); // printf hello | gzip -n
    // Gzip allows members to follow one another; their contents are joined.
    Bytes two = member;
    two.insert(two.end(), member.begin(), member.end());
    EXPECT_EQ(unpacked(two), "hellohello|EOF");
    // This cuts only the second member's trailer, so its text still comes out before the error.
    two.pop_back();
    EXPECT_EQ(unpacked(two), "hellohello|unexpected EOF");
    EXPECT_EQ(unpacked({'n', 'o'}), "|gzip: incorrect header check");
}
