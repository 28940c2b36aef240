/*
 * Checks how the queue length of a TUN interface follows the time that sending took: 5 ms shorten
 * it from 500 to 30, and a quick send lengthens it again only when about a second has passed.
 */
#include "engine/vpn-engine/TunQueue.h"

#include "rig/Traffic.h"

#include <gmock/gmock.h>
#include <thread>

using namespace std::chrono_literals;
using testing::HasSubstr;

TEST(TunQueueTest, IsShortOnlyWhileTheLinkIsSlow) {
    ROOT_OR_SKIP();
    const rig::Host host;
    const auto device = rig::tunDevice(host, "tun0", "10.8.0.2/24", "", 1400);
    host.run([&] {
        engine::vpn_engine::TunQueue queue("tun0");
        queue.sent(300us);
        EXPECT_THAT(host.shell("ip link show tun0"), HasSubstr("qlen 500"));
        queue.sent(5ms);
        queue.sent(0ms);
        EXPECT_THAT(host.shell("ip link show tun0"), HasSubstr("qlen 30"));

        host.ip("link del tun0");
        ASSERT_TRUE(platform::remakeTunDevice(device.get(), "tun0"));
        // The new device has a length of its own, so 30 must be set again although the queue was
        // short already.
        queue.sent(5ms);
        EXPECT_THAT(host.shell("ip link show tun0"), HasSubstr("qlen 30"));
        std::this_thread::sleep_for(1'010ms);
        queue.sent(0ms);
        EXPECT_THAT(host.shell("ip link show tun0"), HasSubstr("qlen 500"));
    });
}
