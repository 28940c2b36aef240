#include "engine/quic/http3/GzipReader.h"

#include "Hex.h"

#include <gtest/gtest.h>

using namespace engine::http3;
using platform::Bytes;

TEST(Gzip, ArrivesInPieces) {
    // printf hello | gzip -n, twice
    Bytes member = hex("1f8b0800000000000003cb48cdc9c9070086a6103605000000");
    Bytes two = member;
    two.insert(two.end(), member.begin(), member.end());

    GzipReader reader;
    Bytes output;
    for (std::size_t i = 0; i < two.size(); ++i) {
        EXPECT_EQ(reader.Finish().has_value(), i == 0 || i == member.size());
        ASSERT_TRUE(reader.Write({&two[i], 1}, output, 10));
    }
    EXPECT_TRUE(reader.Finish());
    EXPECT_EQ(platform::textOf(output), "hellohello");

    EXPECT_EQ(GzipReader().Write(two, output, 19).error().text(), "response body is longer than 19 bytes");
    EXPECT_FALSE(GzipReader().Write(platform::bytesOf("no gzip"), output, 100));
}
