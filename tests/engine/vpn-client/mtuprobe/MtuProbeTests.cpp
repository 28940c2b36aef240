/*
 * Checks the list of sizes to try, the refusal of bad options, and the discovery itself across a
 * router between two hosts. The discovery test first narrows one link after the other, then
 * silences the server's own echo replies and answers from a raw socket, where a lambda decides
 * what becomes of each size. Its steps build on each other: the 1400 of the client's link stays in
 * force to the end.
 */
#include "engine/vpn-client/mtuprobe/MtuProbe.h"

#include "platform/Dial.h"
#include "platform/Task.h"
#include "platform/packets/IpPacket.h"
#include "rig/Network.h"

#include <gtest/gtest.h>
#include <netinet/ip_icmp.h>

using namespace engine::mtuprobe;

TEST(MtuProbeTest, TriesTheAskedSizesLargestFirst) {
    Options options;
    options.Step = 10;
    options.Min = 1285;
    options.Max = 1495;
    // 1495 is no multiple of 10, so the bound itself comes first, then 1490 down to 1290, then the
    // bound 1285: 1 + 21 + 1 = 23.
    auto sizes = candidates(options);
    ASSERT_EQ(sizes.size(), 23u);
    EXPECT_EQ(std::vector(sizes.begin(), sizes.begin() + 3), (std::vector{1495, 1490, 1480}));
    EXPECT_EQ(sizes.back(), 1285);
    EXPECT_EQ(sizes[21], 1290);
}

TEST(MtuProbeTest, RefusesImpossibleOptions) {
    struct {
        const char* address;
        // 0 leaves a bound at its default, as the third case shows: a Min of 1600 is compared with
        // a Max of 1500.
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

TEST(MtuProbeTest, FindsWhatTheNarrowestLinkOnTheRoadCarries) {
    ROOT_OR_SKIP();
    rig::Host client, router, server;
    rig::connect(client, "eth0", "10.1.0.2/24", router, "eth0", "10.1.0.1/24");
    rig::connect(router, "eth1", "10.2.0.1/24", server, "eth0", "10.2.0.2/24");
    client.ip("route add default via 10.1.0.1");
    server.ip("route add default via 10.2.0.1");
    router.set("net/ipv4/ip_forward", "1");

    int descriptor = -1;
    auto probe = [&] {
        Options options;
        options.ConnCallback = [&](int socket) { return (descriptor = socket) >= 0; };
        // The IPv4-mapped form counts as an IPv4 address, unlike the ::1 refused above. A failure
        // shows as 0.
        return DiscoverMTU("::ffff:10.2.0.2", options).value_or(0);
    };
    EXPECT_EQ(client.run(probe), 1500);
    EXPECT_GE(descriptor, 0);

    // The client's own interface still allows 1500, so this limit can only be met on the way.
    router.ip("link set eth1 mtu 1450");
    server.ip("link set eth0 mtu 1450");
    EXPECT_EQ(client.run(probe), 1450);

    client.ip("link set eth0 mtu 1400");
    client.set("net/ipv4/ping_group_range", "0 2147483647"); // the unprivileged kind of socket
    EXPECT_EQ(client.run(probe), 1400);

    // From here on, the test answers: with the size that `answer` gives for the one that came; 0 is none.
    server.set("net/ipv4/icmp_echo_ignore_all", "1");
    const auto answeredWith = [&](const std::function<std::size_t(std::size_t)>& answer) {
        const auto socket = server.run([] {
            return platform::Descriptor(::socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_ICMP));
        });
        // Declared after the socket and so destroyed before it, while the descriptor that it reads
        // from is still open.
        const platform::Task<> answering("answers", [&](const platform::Context& context) {
            platform::Bytes packet(1500);
            while (auto size = platform::receive(socket, packet, context)) {
                // A raw socket delivers the IP header too. Its 20 bytes count in the size, which
                // makes it comparable with an MTU, but aren't part of the reply.
                const auto reply = std::span(packet).first(*size).subspan(20);
                reply[0] = ICMP_ECHOREPLY;
                // The sequence number of an echo message carries the size. For 0 a reply still
                // goes out, but the probe must not take it for a success.
                platform::put16(&reply[6], static_cast<std::uint16_t>(answer(*size)));
                platform::writeChecksum(reply, 2);
                const auto to = *platform::SocketAddress::from("10.1.0.2", 0);
                ::sendto(socket.get(), reply.data(), reply.size(), 0, to.data(), to.size());
            }
        });
        return client.run(probe);
    };
    int lost = 0;
    // 1390 is lost when the count becomes 1 and 2, and answered at 3. Larger sizes never reach the
    // count.
    EXPECT_EQ(answeredWith([&](std::size_t size) { return size > 1390 || (size == 1390 && ++lost < 3) ? 0 : size; }),
              1390)
        << "a larger packet vanishes always, one that fits does now and then";
    EXPECT_EQ(answeredWith([](std::size_t) { return 1500; }), 0) << "nobody has sent one, the link doesn't carry it";
}
