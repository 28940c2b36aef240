/*
 * Checks how the physical network is found and used while a tunnel takes the machine's traffic.
 * The first test sorts a made-up list of interfaces. The others build Tunnelled, a machine and a
 * router in the rig, start the tunnel where needed and call NetworkUtilities inside the machine,
 * so that its routes, sockets and files are the ones looked at. The tunnel answers nothing, so
 * whatever gets an answer has gone around it.
 */
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"
#include "PacketTunnel_Tellun/network/PhysicalInterfaces.h"
#include "TemporaryFolder.h"
#include "peer/dns/Resolver.h"
#include "platform/Dial.h"
#include "platform/network/ResolverOriginal.h"
#include "rig/Traffic.h"

#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

namespace kestovane {

using namespace std::chrono_literals;
using platform::Descriptor;

namespace {

// The first interface of the path leads, then the primary one, then the rest as wired, Wi-Fi,
// cellular: with the Wi-Fi path and wwan0 as primary the order is wlan0, wwan0, eth0. A tunnel is
// left out even as primary, and so is an interface that is down, even if the path names it.
// Without a family eth1 is let in too.
TEST(PhysicalInterfaces, TheOneInUseComesFirst) {
    using platform::InterfaceType;
    // In the order of the system: all with IPv4 but eth1, all up but eth2.
    const std::vector<platform::NetworkInterface> interfaces = {
        {.name = "wwan0", .type = InterfaceType::cellular, .isUp = true, .addresses = {{AF_INET}}},
        {.name = "eth0", .type = InterfaceType::wiredEthernet, .isUp = true, .addresses = {{AF_INET6}, {AF_INET}}},
        {.name = "eth1", .type = InterfaceType::wiredEthernet, .isUp = true, .addresses = {{AF_INET6}}},
        {.name = "eth2", .type = InterfaceType::wiredEthernet, .addresses = {{AF_INET}}},
        {.name = "tun0", .isTunnel = true, .isUp = true, .addresses = {{AF_INET}}},
        {.name = "wlan0", .type = InterfaceType::wifi, .isUp = true, .addresses = {{AF_INET}}},
    };
    const platform::NetworkPath wifi{
        .availableInterfaces = {{"wlan0", InterfaceType::wifi}, {"eth0", InterfaceType::wiredEthernet}}};
    const platform::NetworkPath down{.availableInterfaces = {{"eth2", InterfaceType::wiredEthernet}}};
    struct {
        std::optional<platform::NetworkPath> path;
        std::optional<std::string> primary;
        std::optional<int> family;
        std::string expected;
    } cases[] = {
        {{}, "tun0", AF_INET, "eth0 wlan0 wwan0 "},   {{}, "wwan0", AF_INET, "wwan0 eth0 wlan0 "},
        {wifi, "tun0", AF_INET, "wlan0 eth0 wwan0 "}, {wifi, "wwan0", AF_INET, "wlan0 wwan0 eth0 "},
        {down, {}, {}, "eth0 eth1 wlan0 wwan0 "},
    };
    for (const auto& [path, primary, family, expected] : cases) {
        std::string order;
        for (const auto& interface : orderedPhysicalInterfaces({interfaces, primary}, path, family))
            order += interface.name + " ";
        EXPECT_EQ(order, expected);
    }
}

/// A machine in its network, with a server behind the router, and a tunnel that takes all traffic and answers none.
struct Tunnelled {
    rig::Host machine, router;
    // Kept open so that tun0 stays in place; nobody reads from it, and so its packets go
    // unanswered.
    Descriptor tunnel;

    Tunnelled() {
        rig::connect(machine, "eth0", "10.1.0.2/24", router, "eth0", "10.1.0.1/24");
        machine.ip("route add default via 10.1.0.1 metric 100");
        // An address beyond the local network, reached through the default route and therefore
        // caught by the tunnel.
        router.ip("addr add 198.51.100.1/32 dev lo");
    }
    void startTunnel() {
        tunnel = rig::tunDevice(machine, "tun0", "10.8.0.2/24", "fd00::2/64", 1400);
        // As the tunnel's host does it: a table of its own, asked before the machine's.
        machine.ip("route add default dev tun0 table 17001");
        // Rules with a lower number are asked first, and the main table stands at 32766. The
        // physical default route stays there untouched, which is where the gateway can still be
        // found.
        machine.ip("rule add priority 17000 lookup 17001");
    }
};

TEST(NetworkUtilities, SeeThePhysicalNetworkBeneathTheTunnel) {
    RIG_OR_SKIP();
    Tunnelled rig;
    auto gateway = [&] { return rig.machine.run(NetworkUtilities::getDefaultGateway).value_or("none"); };
    auto primary = [&] { return rig.machine.run(NetworkUtilities::getPrimaryInterface).value_or("none"); };
    EXPECT_EQ(gateway(), "10.1.0.1");
    EXPECT_EQ(primary(), "eth0");
    rig.startTunnel();
    EXPECT_EQ(gateway(), "10.1.0.1");
    // The traffic now leaves through tun0, so no physical interface is the primary one.
    EXPECT_EQ(primary(), "none");

    // The machine goes from IPv4 to IPv6, then offline.
    const auto isOnlineWithoutIPv4 = [&] { return rig.machine.run(NetworkUtilities::isOnlineWithoutIPv4); };
    // Without nodad the address would stay tentative for a while and could not be used at once.
    rig.machine.ip("addr add fd01::2/64 dev eth0 nodad");
    rig.machine.ip("-6 route add default via fd01::1 dev eth0");
    EXPECT_FALSE(isOnlineWithoutIPv4());
    // With its last IPv4 address eth0 also loses the IPv4 routes through it.
    rig.machine.ip("addr del 10.1.0.2/24 dev eth0");
    EXPECT_TRUE(isOnlineWithoutIPv4());
    rig.machine.ip("link set eth0 down");
    EXPECT_FALSE(isOnlineWithoutIPv4());
    EXPECT_EQ(gateway(), "none");
}

TEST(NetworkUtilities, AServerSocketStaysOutsideTheTunnel) {
    RIG_OR_SKIP();
    Tunnelled rig;
    rig.startTunnel();
    Descriptor listener = rig.router.run([] {
        Descriptor socket(::socket(AF_INET, SOCK_STREAM, 0));
        sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(443)};
        EXPECT_EQ(::bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        // Nobody accepts: the kernel completes the handshake for a listening socket, and that is
        // enough for a dial to succeed.
        EXPECT_EQ(::listen(socket.get(), 1), 0);
        return socket;
    });
    // The control function gets the socket before it connects, the moment at which binding it to
    // an interface still decides the way of the first packet.
    auto dial = [&](platform::Duration limit, std::function<platform::Result<>(int)> control) {
        return rig.machine.run([&] {
            auto server = platform::SocketAddress::from("198.51.100.1", 443);
            return !!platform::dialTcp(*server, {.control = std::move(control)},
                                       platform::Context().withTimeout(limit));
        });
    };
    // This dial is meant to run into its limit, so the limit is short; the next one has ample time
    // for a busy machine.
    EXPECT_FALSE(dial(200ms, {})) << "the tunnel swallows it";
    EXPECT_TRUE(dial(10s, [](int socket) -> platform::Result<> {
        EXPECT_TRUE(NetworkUtilities::bypassTunnelForSocket(socket));
        return {};
    }));
    rig.machine.run([] {
        Descriptor socket(::socket(AF_INET6, SOCK_DGRAM, 0));
        // The first interface on the list does not exist, so the next one has to be taken.
        EXPECT_TRUE(NetworkUtilities::bypassTunnelForSocket(socket.get(), {{"gone0", "eth0"}}));
        char name[16] = "";
        socklen_t length = sizeof name;
        ::getsockopt(socket.get(), SOL_SOCKET, SO_BINDTODEVICE, name, &length);
        EXPECT_STREQ(name, "eth0");
    });
    rig.machine.ip("link set eth0 down");
    rig.machine.run([] {
        Descriptor socket(::socket(AF_INET, SOCK_DGRAM, 0));
        EXPECT_FALSE(NetworkUtilities::bypassTunnelForSocket(socket.get())) << "nothing to bind to";
    });
}

TEST(NetworkUtilities, TheServersNameIsFoundOutsideTheTunnelThatHasTheNames) {
    RIG_OR_SKIP();
    Tunnelled rig;
    rig.startTunnel();
    // Answers whatever it is asked, on the router's own address, with the address expected for
    // new.example below.
    const auto router = rig.router.run([] {
        return std::move(*peer::Resolver::start(
            [](const auto& query, auto&) { return std::vector{peer::addressFor(query.message)}; }, "10.1.0.1", 53));
    });
    const TemporaryFolder folder;
    // The IPv6 line is passed over, the second name of a line counts, and case does not. What
    // follows the # is no entry, so new.example has to be looked up.
    std::ofstream(folder.path() / "hosts") << "::1 vpn.example\n192.0.2.5\tother VPN.example # 192.0.2.6 new.example\n";
    rig.machine.shell("mount --bind " + (folder.path() / "hosts").string() + " /etc/hosts");
    // The file names the tunnel's resolver and keeps a loopback one as the original. Neither
    // answers here, so the answer must come from the router.
    rig.machine.run([] { // before the tunnel, the machine had a resolver of its own
        std::ofstream("/etc/resolv.conf")
            << platform::ResolverOriginal{platform::ResolverOriginal::Kind::file, "nameserver 127.0.0.1\n"}.comments()
            << "nameserver 10.8.0.1\n";
    });
    const auto find = [&](const char* name) {
        return rig.machine.run([&] { return NetworkUtilities::resolveHostname(name); }).value_or("none");
    };
    EXPECT_EQ(find("vpn.example"), "192.0.2.5");
    EXPECT_EQ(find("new.example"), "192.0.2.77");
}

TEST(NetworkUtilities, AnotherRouterIsAnotherNetwork) {
    RIG_OR_SKIP();
    Tunnelled rig;
    auto fingerprint = [&] {
        // The ping makes the kernel learn the router's hardware address, on which its identity
        // rests. It is bound to eth0 because the tunnel would swallow it.
        rig.machine.shell("ping -I eth0 -c 1 -W 5 10.1.0.1");
        auto found = rig.machine.run([] { return NetworkUtilities::networkFingerprint({}); });
        EXPECT_TRUE(found && found->gateway.identity);
        return found.value_or(NetworkFingerprint{{"", {}}, {}});
    };
    const NetworkFingerprint home = fingerprint();
    rig.startTunnel();
    EXPECT_EQ(home, fingerprint());
    EXPECT_EQ(home.description(), "eth0 10.1.0.2 via 10.1.0.1 (router " + home.gateway.identity->hash + ")");
    EXPECT_EQ(home.gateway.identity->hash.size(), 16u);

    rig.router.ip("link set eth0 address 02:00:00:00:00:99");
    // Otherwise the machine could go on using the old hardware address it remembers. The IP
    // addresses are the same as before, so the router's identity alone makes the difference.
    rig.machine.ip("neigh flush dev eth0");
    EXPECT_FALSE(home.isSameNetwork(fingerprint()));
}

} // namespace

} // namespace kestovane
