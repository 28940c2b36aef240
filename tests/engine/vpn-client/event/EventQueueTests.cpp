/*
 * Holds the hook inside a call while 300 events are posted, then counts what comes out: the first
 * 256, in order, and none of the 44 after them. Promises pass control between the test and the
 * hook, so the order of the steps doesn't depend on timing.
 */
#include "engine/vpn-client/event/EventQueue.h"

#include <gtest/gtest.h>

using namespace engine::event;
using namespace std::chrono_literals;

TEST(EventQueueTest, KeepsTheFirst256EventsWhileTheHostIsBusy) {
    const auto limit = platform::Context().withTimeout(10s);
    platform::Promise<> entered, proceed, last;
    std::vector<std::string> seen;
    EventQueue events;
    events.Notify(Code::rekeySuccess, "posted before there was a hook");
    events.SetHook([&](Code, const std::string& text) {
        EXPECT_EQ(text, "0");
        entered.resolve();
        proceed.wait(limit);
    });
    events.Notify(Code::rekeySuccess, "0");
    ASSERT_TRUE(entered.wait(limit));
    for (int i = 1; i <= 300; ++i) events.Notify(Code::rekeyFailure, std::to_string(i));

    // What waits goes to the hook that is in force when its turn comes.
    events.SetHook([&](Code, const std::string& text) {
        seen.push_back(text);
        // Events 257 to 300 found no room, so this one, posted from inside the hook, comes
        // directly after 256.
        if (seen.size() == 256) events.Notify(Code::rekeySuccess, "there is room again");
        if (seen.size() == 257) last.resolve();
    });
    proceed.resolve();
    ASSERT_TRUE(last.wait(limit));
    EXPECT_EQ(seen[0], "1");
    EXPECT_EQ(seen[255], "256");
    EXPECT_EQ(seen[256], "there is room again");
}
