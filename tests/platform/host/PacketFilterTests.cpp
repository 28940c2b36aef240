/*
 * Checks that a packet filter keeps blocking while its rules are replaced. Four threads send UDP
 * datagrams from a simulated host, the main thread meanwhile enforces the same plan again and
 * again, and a capture at the router's end of the link must hold no UDP packet.
 */
#include "platform/host/PacketFilter.h"

#include "platform/SocketAddress.h"
#include "rig/Capture.h"

#include <atomic>
#include <gtest/gtest.h>
#include <sys/socket.h>

using namespace platform::host;
using platform::IpPrefix;

/// A packet that is on its way through the rules just then meets the old ones or the new ones, whole.
TEST(PacketFilterTest, LetsNothingOutWhileItsRulesChange) {
    RIG_OR_SKIP();
    rig::Host host, router;
    rig::connect(host, "eth0", "192.168.7.2/24", router, "eth0", "192.168.7.1/24");
    host.ip("route add default via 192.168.7.1");
    host.run([&] {
        RoutePlan plan;
        plan.routes = {{*IpPrefix::parse("0.0.0.0/0"), RoutePlan::Way::tunnel},
                       {*IpPrefix::parse("192.168.7.0/24"), RoutePlan::Way::beside}};
        auto filter = PacketFilter::open();
        ASSERT_TRUE(filter && filter->enforce(plan, plan.routes));
        rig::Capture link(router, "eth0");
        std::atomic<int> refused = 0;
        std::vector<platform::Task<>> users;
        const std::pair<const char*, std::uint16_t> targets[] = {{"203.0.113.9", 9999}, {"192.168.7.1", 53}};
        for (int i = 0; i < 4; ++i)
            users.emplace_back("user", [&, target = targets[i % 2]](const platform::Context& context) {
                const platform::Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
                const auto to = *platform::SocketAddress::from(target.first, target.second);
                while (!context.done()) refused += ::sendto(socket.get(), "x", 1, 0, to.data(), to.size()) < 0;
            });
        for (int i = 0; i < 2000; ++i) ASSERT_TRUE(filter->enforce(plan, plan.routes));
        users.clear();
        // Shows that the threads did meet the rules; without it an empty capture would prove
        // nothing.
        EXPECT_GT(refused, 1000);
        for (const auto& packet : link.take()) EXPECT_NE(packet.protocol, IPPROTO_UDP) << packet.text();
    });
}
