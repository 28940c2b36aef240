/*
 * Checks how a Property gives its value as another type: number() yields nothing unless the value
 * fits exactly, while truncated() drops the fraction and wraps around.
 */
#include "platform/Property.h"

#include <gtest/gtest.h>

using namespace platform;

TEST(PropertyTest, NumbersConvertOnlyWhenExact) {
    EXPECT_EQ(Property(true).number<int>(), 1);
    EXPECT_EQ(Property(1e3).number<std::int32_t>(), 1000);
    EXPECT_EQ(Property(1.5).number<std::int32_t>(), std::nullopt);
    EXPECT_EQ(Property(0x1p31).number<std::int32_t>(), std::nullopt);
    EXPECT_EQ(Property(0x1p63).number<std::uint64_t>(), 1ull << 63);
    EXPECT_EQ(Property(0x1p64).number<std::uint64_t>(), std::nullopt);
    EXPECT_EQ(Property(-1).number<std::uint64_t>(), std::nullopt);
    EXPECT_EQ(Property(1ull << 63).number<std::int64_t>(), std::nullopt);
    EXPECT_EQ(Property(7).number<double>(), 7.0);
    EXPECT_EQ(Property("7").number<int>(), std::nullopt);
    // 65543.5 loses its half, and 65543 modulo 65536 is 7. Below, 2^80 is a multiple of 2^32,
    // which leaves 0.
    EXPECT_EQ(Property(65536 + 7.5).truncated<std::uint16_t>(), 7);
    EXPECT_EQ(Property(0x1p80).truncated<int>(), 0);
    EXPECT_EQ(Property(PropertyMap{{"a", Property("text")}}).as<PropertyMap>()->at("a"), Property("text"));
}
