/*
 * Tests when the DNS filter's cache forgets a name: at the end of its lifetime, after rotations
 * without use, or under a flood of others. Where time matters, a `VirtualClock` moves it, so
 * nothing really waits.
 */
#include "engine/dns-filter/Cache.h"

#include "clock/VirtualClock.h"
#include "platform/Deployment.h"

#include <gtest/gtest.h>

namespace engine::dns_filter {
namespace {

using namespace std::chrono_literals;

TEST(DNSFilterCacheTest, EntriesExpireHoweverOftenTheyAreUsed) {
    platform::VirtualClock clock;
    Cache cache(clock);
    cache.StartRotate(10s);
    cache.Set("a", 4, 60);
    // A stored 0 is an answer like any other and must not pass for a missing entry.
    cache.Set("b", 0, 60);
    for (int i = 0; i < 11; ++i) {
        EXPECT_EQ(cache.Get("a"), 4u);
        EXPECT_EQ(cache.Get("b"), 0u);
        // The last reads in the loop come at 50 s. The final step of 10 s makes 60 s, the whole
        // lifetime.
        clock.advance(i == 10 ? 10s : 5s);
    }
    EXPECT_EQ(cache.Get("a"), std::nullopt);
}

TEST(DNSFilterCacheTest, UnusedEntriesGoAfterTwoRotations) {
    platform::VirtualClock clock;
    Cache cache(clock);
    cache.StartRotate(10s);
    cache.StartRotate(1s); // changes nothing
    cache.Set("used", 1, 3600);
    cache.Set("unused", 1, 3600);
    // Passes the rotation at 10 s; the one at 20 s then drops what wasn't read in between.
    clock.advance(11s);
    EXPECT_TRUE(cache.Get("used"));
    clock.advance(10s);
    EXPECT_TRUE(cache.Get("used"));
    EXPECT_FALSE(cache.Get("unused"));

    cache.StopRotate();
    clock.advance(100s);
    EXPECT_TRUE(cache.Get("used"));
    cache.Clear();
    EXPECT_FALSE(cache.Get("used"));
}

TEST(DNSFilterCacheTest, AFloodOfNamesLeavesThoseInUse) {
    Cache cache;
    cache.Set("unused", 1, 3600);
    cache.Set("used", 1, 3600);
    for (std::size_t i = 0; i < 3 * Cache::mostNames; ++i) {
        cache.Set(std::to_string(i), 0, 3600);
        // Reading the name now and then must be enough to keep it.
        if (i % 1'000 == 0) {
            EXPECT_TRUE(cache.Get("used")) << i;
        }
    }
    EXPECT_FALSE(cache.Get("unused"));
}

TEST(DNSFilterCacheTest, SomeThingsAreNotKept) {
    Cache cache;
    const std::string statusCheck = platform::Deployment::current().statusCheckHost;
    cache.Set(statusCheck, 1, 60);
    EXPECT_FALSE(cache.Get(statusCheck));
    cache.Set("outdated", 1, 60, [] { return false; });
    EXPECT_FALSE(cache.Get("outdated"));
}

} // namespace
} // namespace engine::dns_filter
