#include "engine/vpn-client/mtuprobe/MtuProbe.h"

#include <gtest/gtest.h>

using namespace engine::mtuprobe;

TEST(MtuProbeTest, TriesTheAskedSizesLargestFirst) {
    Options options;
    options.Step = 10;
    options.Min = 1285;
    options.Max = 1495;
    auto sizes = candidates(options);
    ASSERT_EQ(sizes.size(), 23u);
    EXPECT_EQ(std::vector(sizes.begin(), sizes.begin() + 3), (std::vector{1495, 1490, 1480}));
    EXPECT_EQ(sizes.back(), 1285);
    EXPECT_EQ(sizes[21], 1290);
}

TEST(MtuProbeTest, RefusesImpossibleOptions) {
    struct {
        const char* address;
        int min, max;
        const char* error;
    } cases[] = {
        {"127.0.0.1", 500, 0, "mtuprobe: Min (500) must be >= 576"},
        {"127.0.0.1", 0, 1600, "mtuprobe: Max (1600) must be <= 1500"},
        {"127.0.0.1", 1600, 0, "mtuprobe: Min (1600) must be <= Max (1500)"},
        {"::1", 0, 0, "mtuprobe: \"::1\" is not an IPv4 address"},
    };
    for (const auto& c : cases) {
        Options options;
        options.Min = c.min;
        options.Max = c.max;
        EXPECT_EQ(DiscoverMTU(c.address, options).error().text(), c.error);
    }
}

TEST(MtuProbeTest, EveryPacketReachesLoopback) {
    Options options;
    int descriptor = -1;
    options.ConnCallback = [&](int socket) { return (descriptor = socket) >= 0; };
    auto best = DiscoverMTU("::ffff:127.0.0.1", options);
    if (!best && best.error().code() == EPERM) GTEST_SKIP() << "ICMP sockets are not allowed here";
    EXPECT_EQ(best.value_or(0), 1500);
    EXPECT_GE(descriptor, 0);
}
