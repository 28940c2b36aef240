/*
 * Runs the tunnel program in a small network of hosts and judges it from outside: by the host its
 * traffic leaves from, by what passed in the clear, by its status and output and by how its
 * process ends. A typical test connects, disturbs a link, a server, a file or the process itself,
 * and then expects the traffic at the VPN server again. Where a change takes time, it is polled up
 * to a limit. After a pause, which lets traffic out on purpose, inTheClear is first called for its
 * effect alone, so that the next call tells only what came later.
 */
#include "rig/Disturbances.h"
#include "scenario/world/World.h"

#include "KRModels/connection/VpnSessionInfo.h"
#include "engine/dns/Message.h"
#include "platform/SocketAddress.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <poll.h>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

// The macro stands in SetUp, so that a skip there keeps the body of the test from running.
class Scenario : public testing::Test {
protected:
    void SetUp() override { RIG_OR_SKIP(); }
};

// Takes only the first nameserver line and strips the newline, so that the result can be compared
// with an address and parsed as one.
std::string dnsServer(const World& world) {
    return world.client.shell("grep -m1 ^nameserver /etc/resolv.conf | cut -d' ' -f2 | tr -d '\\n'");
}

/// Asks the machine's DNS server for forty names at once, each a single time. Returns those without an answer.
std::string unanswered(const World& world, const std::string& place) {
    const std::string server = dnsServer(world);
    return world.client.run([&] {
        // A socket for each name, so that an answer belongs to its question by the socket it
        // arrives on. Nothing is sent twice here: a question that gets lost on the way has to be
        // repeated by the DNS server that was asked.
        std::vector<platform::Descriptor> sockets;
        std::vector<std::string> names;
        const auto to = platform::SocketAddress::from(server, 53).value();
        for (int i = 0; i < 40; ++i) {
            names.push_back(place + std::to_string(i) + ".example");
            engine::dns::Message query;
            query.RecursionDesired = true;
            query.Question = {{names.back()}};
            platform::Bytes buffer(512);
            const auto packet = query.Pack(buffer).value();
            sockets.emplace_back(::socket(to.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0));
            ::sendto(sockets.back().get(), packet.data(), packet.size(), 0, to.data(), to.size());
        }
        std::string missing;
        // One deadline for the forty together, not 4 s for each. A socket whose turn comes after
        // it is still polled with 0 ms, so an answer that has arrived by then counts.
        const auto end = std::chrono::steady_clock::now() + 4s;
        for (std::size_t i = 0; i < sockets.size(); ++i) {
            // Rounds up, so that 0.3 ms left become a wait of 1 ms instead of none. After the
            // deadline this is negative, which poll would take as no limit at all; hence the max
            // with 0 below.
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
            pollfd answer{sockets[i].get(), POLLIN, 0};
            platform::Bytes buffer(512);
            engine::dns::Message message;
            ::poll(&answer, 1, std::max(0, static_cast<int>(left.count())));
            // After a poll that ran out there is nothing to read; MSG_DONTWAIT then returns -1 and
            // the name counts as missing, where a plain recv would hang.
            const ssize_t size = ::recv(answer.fd, buffer.data(), buffer.size(), MSG_DONTWAIT);
            if (size < 0 || !message.Unpack(platform::ByteView(buffer).first(static_cast<std::size_t>(size))) ||
                message.Answer.size() != 1)
                missing += names[i] + " ";
        }
        return missing;
    });
}

// Needs no World, only a bare host. The status starts as 1, so that the test can't pass on a value
// that was never set.
TEST_F(Scenario, ChecksWhatTheMachineOffers) {
    const rig::Host machine;
    int status = 1;
    const std::string said = machine.shell(World::program().string() + " check", &status);
    EXPECT_EQ(status, 0) << said;
    EXPECT_THAT(said, testing::ContainsRegex("TUN devices +yes"));
}

// Compares the network state as text from before the connection and after the stop, so anything
// the program leaves behind or fails to restore shows as a difference.
TEST_F(Scenario, ConnectsCarriesAllTrafficAndLeavesTheMachineAsItWas) {
    World world;
    const std::string before = world.networkState();
    ASSERT_TRUE(world.connect()) << world.story();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
    EXPECT_THAT(world.run("status"), HasSubstr("connected to vpn.tellun.example through tun0"));
    EXPECT_EQ(world.stop(), 0) << world.story();
    EXPECT_EQ(world.networkState(), before);
    EXPECT_TRUE(world.server->requests.waitFor("/disconnect", platform::Context().withTimeout(5s)));
}

// Goes through the transports in one World. The listener that the request came in on proves which
// transport was used, as the traffic alone would look the same.
TEST_F(Scenario, ConnectsOverTheTransportOfItsProfile) {
    World world;
    for (const auto& [transport, listener] :
         {std::pair{"tcp17000", "TCP 17000"}, {"tcp443", "TCP 443"}, {"quic", "QUIC 443"}}) {
        SCOPED_TRACE(transport);
        world.forgetEverything();
        world.profile["providerConfiguration"]["tellun_control_transport"] = transport;
        ASSERT_TRUE(world.connect()) << world.story();
        EXPECT_EQ(world.server->requests.waitFor("/connect", platform::Context().withTimeout(1s))->listener, listener);
        EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
        EXPECT_EQ(world.inTheClear(), "");
        EXPECT_EQ(world.run("stop"), "");
        EXPECT_EQ(world.tunnel->wait(), 0);
        // Otherwise the next round's waitFor could find the /connect of this round, with the wrong
        // listener.
        world.server->requests.clear();
    }
}

// Covers two cases in a row: the same network goes away and returns, then another one takes over.
// In the second, eth1 is joined before eth0 is left, so there is a way out at any moment.
TEST_F(Scenario, SurvivesTheLossOfItsNetworkAndTheChangeToAnotherOne) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    ASSERT_EQ(world.traffic(world.serverHost), "") << world.story();

    world.leave("eth0");
    EXPECT_FALSE(world.pings());
    world.join("eth0");
    EXPECT_EQ(world.traffic(world.serverHost), "") << "after the return\n" << world.story();

    world.join("eth1");
    world.leave("eth0");
    // The session moves after a second at the earliest; this server knows the client by its key, and needn't wait.
    const auto left = std::chrono::steady_clock::now();
    // With both -c 1 and -w 5, ping goes on sending every 20 ms until one answer comes or 5 s are
    // over. So the time measured is close to the real gap, and a gap without end fails the limit
    // below.
    world.client.shell("ping -n -i 0.02 -c 1 -w 5 " + std::string(World::web) + " || true"); // until there is an answer
    const std::chrono::duration<double> silence = std::chrono::steady_clock::now() - left;
    EXPECT_LT(silence.count(), 0.9) << world.story();
    EXPECT_EQ(world.traffic(world.serverHost), "") << "in the other network\n" << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// The network comes back with an IPv6 address and route while the IPv4 address is still missing.
// Packets to the server, which has an IPv4 address, must not be routed into the tunnel meanwhile.
TEST_F(Scenario, WaitsForTheLeaseWhereIPv6ComesFirst) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    world.leave("eth0");
    world.client.shell("ip addr del 192.168.7.2/24 dev eth0; ip link set eth0 up;"
                       "ip addr add fd07::2/64 dev eth0; ip -6 route add default via fd07::1");
    // Field 11 of the tun0 line is the number of packets sent: the name is field 1, eight fields
    // for receiving follow, then the bytes sent and the packets sent.
    const auto packets = [&] { return std::stol(world.client.shell("awk '/tun0:/ { print $11 }' /proc/net/dev")); };
    EXPECT_FALSE(world.pings()); // for a second
    // Counted between two pings, so the difference covers about a second. A sealed packet that
    // goes into the tunnel again makes another one, and such a loop passes 20,000 quickly, while a
    // few pings stay far below.
    const long before = packets();
    EXPECT_FALSE(world.pings());
    EXPECT_LT(packets() - before, 20'000) << "sealed packets are sealed again\n" << world.story();
    world.client.ip("addr add 192.168.7.2/24 dev eth0");
    world.join("eth0");
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// As whoever runs the network may choose.
TEST_F(Scenario, WorksWhereTheMachineHasTheSameAddressInItsNetwork) {
    World world;
    world.gateway.ip("addr add 10.8.0.254/24 dev eth0");
    world.serverHost.ip("rule add from " + std::string(World::serverAddress) + " lookup 100");
    world.serverHost.ip("route add default via 203.0.113.2 table 100");
    world.client.ip("addr flush dev eth0");
    world.client.ip("addr add 10.8.0.2/24 dev eth0");
    world.client.ip("route add default via 10.8.0.254");
    ASSERT_TRUE(world.connect()) << world.story();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    // Makes sure that the two addresses really are the same; if the server handed out another one,
    // the test would prove nothing.
    EXPECT_EQ(world.insideAddress(), "10.8.0.2");
    EXPECT_EQ(world.inTheClear(), "");
}

// Only what comes in through the gateway's eth1 loses its UDP, so the connection is made over eth0
// first and then moved. The status must name the cause before the program gives up, and the last
// output must name it again.
TEST_F(Scenario, SaysThatANetworkBlocksUdp) {
    World world;
    world.gateway.shell("nft 'table ip hotel { chain through { type filter hook forward priority 0; "
                        "iifname eth1 meta l4proto udp drop; }; }'");
    ASSERT_TRUE(world.connect()) << world.story();
    world.join("eth1");
    world.leave("eth0");
    const auto isSaid = [&] { return world.run("status").find("seems to block UDP") != std::string::npos; };
    EXPECT_TRUE(rig::eventually(isSaid, 30s)) << world.story();
    EXPECT_TRUE(world.tunnel->prints("the VPN is lost", 90s)) << world.story();
    EXPECT_THAT(world.tunnel->output(),
                testing::ContainsRegex("seems to block UDP.*\\. Traffic now leaves outside the VPN"));
}

TEST_F(Scenario, ReconnectsWhenALinkOnTheWayBecomesSmaller) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    // Drops the ICMP messages that tell a sender that its packet was too big, since "fragmentation
    // needed" is one of the destination-unreachable codes. The tunnel has to find the smaller size
    // without them.
    world.gateway.shell("nft 'table ip silent { chain out { type filter hook output priority 0; "
                        "icmp type destination-unreachable drop; }; }'");
    // Or packets that are sent many at once would cross virtual links whatever their size.
    for (const rig::Host* host : {&world.client, &world.serverHost}) host->ip("link set eth0 gso_max_segs 1");
    // Narrows both of the gateway's links, then waits for the status alone. Full traffic is tried
    // only after the second call, because 1,300 bytes are too few for it.
    const auto reconnectOver = [&](const std::string& mtu) {
        world.gateway.shell("ip link set isp0 mtu " + mtu + "; ip link set eth0 mtu " + mtu);
        world.run("send reconnect");
        const auto isConnected = [&] { return world.run("status").starts_with("connected to"); };
        EXPECT_TRUE(rig::eventually(isConnected)) << mtu << "\n" << world.story();
    };
    reconnectOver("1300"); // too small for full packets of the tunnel, but not for requests to its server
    reconnectOver("1400");
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
}

// As over PPP, and on some virtual servers.
TEST_F(Scenario, ComesBackInANetworkWithoutARouter) {
    World world;
    world.gateway.set("net/ipv4/conf/eth1/proxy_arp", "1"); // it answers for the whole internet
    ASSERT_TRUE(world.connect()) << world.story();
    // A refusal is an answer: once the status says that the server refuses, the new network is
    // known to reach it. Only then is the fault taken away, and the tunnel has to recover by
    // itself.
    world.server->faults.set({.status = 503});
    world.client.ip("link set eth1 up");
    // The route names a device but no router, so there is no next hop to copy for a route to the
    // server.
    world.client.ip("route add default dev eth1 metric 200");
    world.leave("eth0");
    EXPECT_TRUE(rig::eventually([&] { return world.run("status").find("refuses") != std::string::npos; }))
        << world.story();
    world.server->faults.set({});
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// Moves in both directions: first to the reserve when the link of the server goes down, then back
// when the reserve goes mute. The reserve is told beforehand which address to give for the
// server's name.
TEST_F(Scenario, MovesToAnotherServerWhenItsOwnDies) {
    World world;
    world.profile["providerConfiguration"]["vanto_options"] = "1,0";
    world.reserve->selfHealingSettings.set({{{world.server->hostname(), {World::reserveAddress}}}});
    ASSERT_TRUE(world.connect()) << world.story();
    ASSERT_EQ(world.traffic(world.serverHost), "") << world.story();
    world.serverHost.ip("link set eth0 down");
    EXPECT_TRUE(rig::eventually([&] { return world.pings(); }, 100s)) << world.story();
    EXPECT_EQ(world.traffic(world.reserveHost), "") << world.story();

    // The first one is back when the other one answers, but carries nothing any more.
    world.regainServer();
    // Only UDP is dropped, so the reserve can still be reached over TCP and may seem alive. The
    // first server has to be back before this, or there would be nowhere to go.
    world.reserveHost.shell(
        "nft 'table ip mute { chain in { type filter hook input priority 0; meta l4proto udp drop; }; }'");
    world.crash();
    EXPECT_TRUE(rig::eventually([&] { return world.pings(); }, 60s)) << world.story();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// The server's host stays up and only its listeners are closed, so the first connection already
// has to find the reserve. A reconnect must then stay there: the /update at the reserve shows that
// the session went on.
TEST_F(Scenario, StartsWithAnotherServerWhenItsOwnIsGone) {
    World world;
    world.reserve->selfHealingSettings.set({{{world.server->hostname(), {World::reserveAddress}}}});
    for (const auto transport : engine::vpn_models::allTransports) ASSERT_TRUE(world.server->listen(transport, false));
    ASSERT_TRUE(world.connect()) << world.story();
    world.run("send reconnect");
    EXPECT_EQ(world.traffic(world.reserveHost), "") << world.story();
    const auto context = platform::Context().withTimeout(20s);
    EXPECT_TRUE(world.reserve->requests.waitFor("/update", context)) << "it looked for it again\n" << world.story();
}

TEST_F(Scenario, RenewsItsKeyUnderTraffic) {
    World world;
    auto settings = world.server->sessionSettings.get();
    // The first renewal is due after 60 s, which leaves 40 s of the wait below for a slow machine.
    // The setting is made before the connection.
    settings.rekeyIntervalSeconds = 60;
    world.server->sessionSettings.set(settings);
    ASSERT_TRUE(world.connect()) << world.story();
    ASSERT_TRUE(world.server->requests.waitFor("/rekey", platform::Context().withTimeout(100s))) << world.story();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// Tests two ends of a pause, by its time and by a command, and between them a restart. In a pause
// the traffic has to leave at the gateway, after it at the VPN server.
TEST_F(Scenario, PausesAndResumes) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    const auto isPaused = [&] { return world.run("send get-status") == "{\"isPaused\":true}\n"; };

    world.run("send pause 5");
    EXPECT_TRUE(isPaused());
    EXPECT_EQ(world.traffic(world.gateway), "") << "in the pause\n" << world.story();
    EXPECT_TRUE(rig::eventually([&] { return !isPaused(); }, 20s)) << "the pause has no end";
    EXPECT_EQ(world.traffic(world.serverHost), "") << "after the pause\n" << world.story();

    // A new process goes on with the pause, until it is told to end it.
    world.run("send pause 300");
    EXPECT_EQ(world.traffic(world.gateway), "") << "in the second pause\n" << world.story();
    world.tunnel->kill(SIGTERM); // as a service is restarted
    EXPECT_EQ(world.tunnel->wait(), 0);
    ASSERT_TRUE(world.connect()) << world.story();
    // The 300 s go on counting while the process is replaced: 287 s left match, but a pause that
    // began anew with 300 would not.
    EXPECT_THAT(world.tunnel->output(), testing::ContainsRegex(": paused for 2[0-9][0-9] s"));
    EXPECT_TRUE(isPaused());
    EXPECT_EQ(world.traffic(world.gateway), "") << "in the pause of a new process\n" << world.story();
    world.run("send resume");
    EXPECT_EQ(world.traffic(world.serverHost), "") << "after the second pause\n" << world.story();
    // Throws away what the pause let out, so that the last check is about the time after it.
    world.inTheClear();
    EXPECT_EQ(world.traffic(world.serverHost), "");
    EXPECT_EQ(world.inTheClear(), "");
}

// A hotel's network, which answers no names before the sign-in.
TEST_F(Scenario, APauseBeforeTheFirstConnectionLetsASignInThrough) {
    World world;
    // Without an address the server has to be looked up by name, which the rule on the gateway
    // prevents. Only the pause can let this start succeed.
    world.profile["providerConfiguration"]["server_ip"] = nullptr;
    world.gateway.shell(
        "nft 'table ip hotel { chain in { type filter hook input priority 0; udp dport 53 reject; }; }'");
    // connect() below doesn't return before the tunnel is up or paused, so the pause has to come
    // from a second thread. It is repeated because the first tries may come before the program
    // listens.
    const platform::Task<> user("user", [&](const auto&) {
        rig::eventually([&] { return world.run("send pause 300") == "{\"isPaused\":true}\n"; });
    });
    EXPECT_TRUE(world.connect()) << world.story();
    EXPECT_EQ(world.traffic(world.gateway), "") << world.story();
    world.gateway.shell("nft delete table ip hotel");
    world.run("send resume");
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
}

// The server goes silent during the pause, so the program learns of it only on the resume. The
// reply already says that the pause is over, and from then on traffic has to be held back, though
// no connection exists.
TEST_F(Scenario, AResumeLetsNothingOutWhileTheServerIsSilent) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    world.run("send pause 300");
    EXPECT_EQ(world.traffic(world.gateway), "") << world.story();
    world.serverHost.ip("link set eth0 down");
    EXPECT_EQ(world.run("send resume"), "{\"isPaused\":false}\n");
    world.inTheClear(); // from here on
    // A ping without an answer takes about a second, so this watches for some 8 s.
    for (int second = 0; second < 8; ++second) EXPECT_FALSE(world.pings());
    EXPECT_NE(world.lookUp("good.example"), "192.0.2.1\n");
    world.regainServer();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// The text is compared up to its newline, so the reason has to be the end of the line.
TEST_F(Scenario, SaysWhyItDoesNotConnect) {
    World world;
    world.profile["password"] = "wrong";
    EXPECT_FALSE(world.connect());
    EXPECT_THAT(world.tunnel->output(),
                HasSubstr("tellun-tunnel: not connected: the server refuses this username or password\n"));
}

TEST_F(Scenario, AResumeLetsNothingOutWhenItsSettingsAreRefused) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    world.run("send pause 300");
    EXPECT_EQ(world.traffic(world.gateway), "") << world.story();
    // Makes only this one file read-only, not the file system around it, so the DNS settings can't
    // be written when the pause ends.
    world.client.shell("mount -o remount,ro,bind /etc/resolv.conf");
    EXPECT_EQ(world.run("send resume"), "{\"isPaused\":false}\n");
    world.inTheClear(); // from here on
    EXPECT_TRUE(rig::eventually([&] { return world.run("status").find("Read-only file system") != std::string::npos; }))
        << world.story();
    // No command follows: the tunnel has to try its settings again by itself once the file can be
    // written.
    world.client.shell("mount -o remount,rw,bind /etc/resolv.conf");
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// Here the loss ends the process with 1 and gives the machine its old network back. The next test
// sets vanto_options to 1,0 and expects the process to stay and block traffic instead.
TEST_F(Scenario, SaysThatTheVpnIsLostWhenItsServerRefusesItForLong) {
    World world;
    const std::string before = world.networkState();
    ASSERT_TRUE(world.connect()) << world.story();
    // Touches only new requests, so the reconnect is needed to make the tunnel run into it.
    world.server->faults.set({.status = 503});
    world.run("send reconnect");
    EXPECT_TRUE(rig::eventually([&] { return world.tunnel->hasEnded(); }, 60s)) << world.story();
    EXPECT_EQ(world.tunnel->wait(), 1);
    EXPECT_THAT(world.tunnel->output(), HasSubstr("tellun-tunnel: the VPN is lost: the server refuses the connection. "
                                                  "Traffic now leaves outside the VPN\n"));
    EXPECT_EQ(world.networkState(), before);
}

// Goes through the states in which the server refuses: waiting for the next attempt, paused,
// resumed and blocked, then connected again. The later part crashes the process in a pause and
// stops it while its successor starts.
TEST_F(Scenario, ComesBackOnDemandWhenItsServerTakesItAgain) {
    World world;
    // The server is known by its name alone, which can't be looked up while nothing may leave.
    world.profile["providerConfiguration"] = {{"vanto_options", "1,0"}, {"server_ip", nullptr}};
    ASSERT_TRUE(world.connect()) << world.story();
    world.server->faults.set({.status = 503});
    world.run("send reconnect");
    EXPECT_TRUE(world.tunnel->prints("No traffic leaves until it is back; next attempt in 4 s\n", 60s))
        << world.story();
    EXPECT_TRUE(rig::eventually([&] {
        return world.run("status").find("tun0: the server refuses") != std::string::npos;
    })) << world.story();
    world.run("send pause 300");
    EXPECT_THAT(world.run("status"), HasSubstr("paused for"));
    world.run("send resume");
    // Clears the record after the pause, because what left during it was allowed.
    world.inTheClear(); // from here on
    EXPECT_FALSE(world.pings());
    world.server->faults.set({});
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
    // After a crash in a pause traffic leaves as before, and the status says so.
    world.run("send pause 300");
    world.crash();
    EXPECT_THAT(world.run("status"), HasSubstr("traffic leaves outside the VPN"));
    // While the next process starts, nobody hears the user.
    world.crash();
    EXPECT_EQ(world.run("stop"), "");
    EXPECT_EQ(world.tunnel->wait(), 0) << world.story();
}

// The name points to the reserve only after the connection was made. The crash forces a new start,
// which has to look the name up again instead of using the address it knew.
TEST_F(Scenario, FindsAServerThatMoved) {
    World world;
    world.profile["providerConfiguration"] = {
        {"vanto_options", "1,0"}, {"server_ip", nullptr}, {"selfhealing_api_hostname", ""}};
    ASSERT_TRUE(world.connect()) << world.story();
    ASSERT_EQ(world.traffic(world.serverHost), "") << world.story();
    world.serverHost.ip("link set eth0 down");
    world.namedServer = World::reserveAddress;
    world.crash();
    EXPECT_EQ(world.traffic(world.reserveHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// Two things fail at once: the DNS settings can't be written and the server can't be reached. The
// file stays read-only to the end, so the traffic has to come back in spite of it.
TEST_F(Scenario, LetsNothingOutWhenItIsLostWhileTheResolverFileIsLocked) {
    World world;
    world.profile["providerConfiguration"]["vanto_options"] = "1,0";
    ASSERT_TRUE(world.connect()) << world.story();
    world.client.shell("mount -o remount,ro,bind /etc/resolv.conf");
    world.serverHost.ip("link set eth0 down");
    world.crash();
    EXPECT_FALSE(world.pings());
    EXPECT_THAT(world.run("status"), HasSubstr("no traffic leaves"));
    world.regainServer();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

TEST_F(Scenario, APauseGoesOnWhenItsProcessCrashesAndHasItsEndAlsoWhenTheServerIsSilent) {
    World world;
    world.profile["providerConfiguration"]["vanto_options"] = "1,0";
    ASSERT_TRUE(world.connect()) << world.story();
    world.serverHost.ip("link set eth0 down");
    // The pause must outlast the crash and the start of the next process, or the checks below
    // would find it over.
    world.run("send pause 15"); // time enough for a busy machine to start the next process
    world.crash();
    EXPECT_TRUE(rig::eventually([&] { return world.run("send get-status") == "{\"isPaused\":true}\n"; }))
        << world.story();
    EXPECT_THAT(world.run("status"), HasSubstr("paused for"));
    EXPECT_TRUE(world.pings()) << world.story();
    EXPECT_TRUE(world.tunnel->prints("no traffic leaves outside", 40s)) << world.story();
    // That is said while the settings for it are still on their way.
    EXPECT_TRUE(rig::eventually([&] { return world.insideAddress() != "192.168.7.2"; })) << world.story();
    EXPECT_FALSE(world.pings());
    world.inTheClear(); // from here on
    EXPECT_FALSE(world.pings());
    world.regainServer();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
    EXPECT_THAT(world.run("status"), HasSubstr("connected to"));
}

// With its run folder moved away no new process can start after the crash, so the end of the pause
// must not depend on one. First the pings pass, then they stop although nothing of the tunnel was
// told to end the pause.
TEST_F(Scenario, APauseHasItsEndAlsoWhenNoProcessCanStart) {
    World world;
    world.profile["providerConfiguration"]["vanto_options"] = "1,0";
    ASSERT_TRUE(world.connect()) << world.story();
    world.run("send pause 5");
    const std::string folder = (world.root() / "run/tellun").string();
    world.client.shell("mv " + folder + " " + folder + "-gone");
    world.crash();
    EXPECT_TRUE(world.pings()) << world.story();
    EXPECT_TRUE(rig::eventually([&] { return !world.pings(); }, 20s)) << "the pause has no end";
    world.inTheClear(); // from here on
    for (int second = 0; second < 5; ++second) EXPECT_FALSE(world.pings());
    // With the folder back, a process has to start and connect without a command.
    world.client.shell("mv " + folder + "-gone " + folder);
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

// The same names are asked in the VPN, in a pause, after a change of network and after the resume.
// Category 4 holds bad.example and 8 holds worse.example, so 12 = 4 + 8 blocks both.
TEST_F(Scenario, BlocksWebContentInTheVpnAndInItsPause) {
    World world;
    const std::string good = "192.0.2.1\n", blocked = "127.0.0.1\n";
    world.filter.setCategories("bad.example", 4);
    world.profile["webContentBlockerAccount"] = {{"username", "filter-user"}, {"password", "filter-password"}};
    ASSERT_TRUE(world.connect()) << world.story();
    EXPECT_EQ(world.lookUp("bad.example"), good);

    EXPECT_EQ(world.run("send enable-blocker 4 " + std::string(World::filterAddress)), "");
    EXPECT_EQ(world.lookUp("bad.example"), blocked) << world.story();
    EXPECT_EQ(world.lookUp("good.example"), good);
    EXPECT_EQ(world.lookUp("-t AAAA bad.example"), "::1\n");
    world.filter.setCategories("worse.example", 8);
    // No address of the filter is given this time, so the one from the first command has to stay
    // in use.
    EXPECT_EQ(world.run("send enable-blocker 12"), ""); // while it is at work
    EXPECT_EQ(world.lookUp("worse.example"), blocked) << world.story();
    EXPECT_THAT(world.client.shell("getent ahostsv4 good.example"), HasSubstr("192.0.2.1"));
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");

    world.run("send pause 300");
    EXPECT_EQ(world.traffic(world.gateway), "") << "in the pause\n" << world.story();
    // Polled, because the filter of the pause needs a moment to start after the pause itself.
    EXPECT_TRUE(rig::eventually([&] { return world.lookUp("bad.example") == blocked; }, 20s)) << world.story();
    EXPECT_EQ(world.lookUp("good.example"), good) << world.story();
    EXPECT_EQ(world.lookUp("-t AAAA bad.example @fd6c:1a3e::1"), "::1\n") << world.story(); // over IPv6
    EXPECT_THAT(world.client.shell("getent hosts bad.example"), HasSubstr("::1"));
    world.join("eth1");
    world.leave("eth0");
    EXPECT_TRUE(rig::eventually([&] { return world.lookUp("good.example") == good; }, 20s)) << "in the other network\n"
                                                                                            << world.story();
    EXPECT_TRUE(rig::eventually([&] { return world.lookUp("bad.example") == blocked; }, 20s)) << world.story();
    world.run("send disable-blocker");
    EXPECT_TRUE(rig::eventually([&] { return world.lookUp("bad.example") == good; })) << world.story();
    // Turned on again before the resume, so that the filter also has to be carried over from the
    // pause into the VPN.
    world.run("send enable-blocker 4 " + std::string(World::filterAddress));

    world.run("send resume");
    EXPECT_EQ(world.traffic(world.serverHost), "") << "after the pause\n" << world.story();
    EXPECT_TRUE(rig::eventually([&] { return world.lookUp("bad.example") == blocked; })) << world.story();
    EXPECT_EQ(world.lookUp("good.example"), good);
}

// A service that takes requests and never answers them, then a resolver that one question in ten gets lost on.
TEST_F(Scenario, ResolvesNamesWhateverTheFilterServiceDoes) {
    // Asks forty names at once in three situations, with a different prefix for each. New names
    // can't be answered from a cache, so they have to go the whole way.
    World world;
    world.profile["webContentBlockerAccount"] = {{"username", "filter-user"}, {"password", "filter-password"}};
    ASSERT_TRUE(world.connect()) << world.story();
    world.run("send enable-blocker 4 " + std::string(World::filterAddress));
    EXPECT_EQ(world.lookUp("known.example"), "192.0.2.1\n") << world.story();
    world.filterFaults.set({.silent = true});
    EXPECT_EQ(unanswered(world, "vpn"), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");

    world.run("send pause 300");
    const char* filterOfThePause = "198.18.0.1";
    // Waits until the machine uses the filter of the pause, as otherwise the questions could go to
    // the server before it.
    EXPECT_TRUE(rig::eventually([&] { return dnsServer(world) == filterOfThePause; }, 20s)) << world.story();
    EXPECT_EQ(unanswered(world, "pause"), "") << world.story();
    world.losesNames = true;
    EXPECT_EQ(unanswered(world, "lossy"), "") << world.story();
}

// The network goes away between the two commands, so the tunnel can't keep using what it had
// before the sleep.
TEST_F(Scenario, SleepsAndWakes) {
    World world;
    ASSERT_TRUE(world.connect()) << world.story();
    EXPECT_EQ(world.run("sleep"), "");
    world.leave("eth0"); // as a sleeping machine
    world.join("eth0");
    EXPECT_EQ(world.run("wake"), "");
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
}

TEST_F(Scenario, HoldsWhateverOthersDoToTheNetwork) {
    World world;
    const std::string var = world.root() / "var";
    // A small file system of its own for the state, so that filling it doesn't fill the disk of
    // the machine that runs the tests. It has to be mounted before the program first writes there.
    world.client.shell("mkdir -p " + var + "; mount -t tmpfs -o size=8m tmpfs " + var);
    ASSERT_TRUE(world.connect()) << world.story();
    world.client.shell("cat /dev/zero > " + var + "/full || true"); // from now on nothing can be kept there
    auto disturbances = rig::disturbances("198.51.100.50/24");
    // The shell opens and empties the file at once but writes 0.1 s later, so a program that
    // reacts to the first change sees an empty file and has to notice the second one too.
    disturbances.push_back(
        {"resolver file written in place", "exec 3>/etc/resolv.conf; sleep 0.1; echo nameserver 192.168.7.1 >&3"});
    // One World serves them in turn, so what a disturbance leaves behind is still there for the
    // next. The tunnel must repair itself before the checks pass.
    for (const auto& [name, command] : disturbances) {
        SCOPED_TRACE(name);
        world.client.shell(command);
        EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
        EXPECT_EQ(world.lookUp("some.example"), "192.0.2.1\n");
        EXPECT_EQ(world.inTheClear(), "");
    }
    EXPECT_FALSE(world.isReachedByNeighbours());
    EXPECT_TRUE(world.connect()) << "again, on the full disk\n" << world.story();
}

TEST_F(Scenario, TidiesUpAfterAllItsProcessesWereKilled) {
    World world;
    const std::string before = world.networkState();
    ASSERT_TRUE(world.connect()) << world.story();
    const std::string supervisor = std::to_string(world.tunnel->id());
    // A stopped process can't react to the death of its children, yet SIGKILL still ends it. The
    // shell looks up the children before it kills, then takes the supervisor last.
    world.tunnel->kill(SIGSTOP); // or it would tidy up after the others
    world.client.shell("kill -9 $(pgrep -P " + supervisor + ") " + supervisor);
    world.tunnel->wait();
    // Proves that something was left behind, without which the stop below would have nothing to
    // tidy up.
    EXPECT_NE(world.networkState(), before);
    EXPECT_EQ(world.run("stop"), "");
    EXPECT_EQ(world.networkState(), before);
    EXPECT_EQ(world.run("stop"), ""); // as on every start of the machine
}

TEST_F(Scenario, AnswersEveryCommand) {
    World world;
    world.profile["webContentBlockerAccount"] = {{"username", "filter-user"}, {"password", "filter-password"}};
    ASSERT_TRUE(world.connect()) << world.story();
    const auto file = [&](const char* name, const std::string& text) {
        const std::string path = world.root() / name;
        std::ofstream(path) << text;
        return path;
    };
    const std::string session = file(
        "session", coding::toJson(kestovane::VpnSessionInfo("42", kestovane::KRVPNProtocol::tellun, {}, false, {})));
    const std::string secret = file("secret", "s3cret\n");
    // The order matters, as a command builds on those before it: set-session stores the session,
    // route adds its unit, complete-session returns both and leaves null behind. An empty pattern
    // means that nothing is printed.
    const std::pair<std::string, const char*> commands[] = {
        {"get-status", R"(\{"isPaused":false\})"},
        {"reconnect", R"(\{"isPaused":false\})"},
        {"get-session", "null"},
        {"set-session < " + session, ""},
        {"get-session", R"(\{"id":"42",.*\})"},
        {"route country-rotator", ""},
        {"complete-session", R"(\{"id":"42",.*"dynamicIpUnit":"country-rotator".*\})"},
        {"get-session", "null"},
        {"save-password < " + secret, R"(\{"passwordRef":".+"\})"},
        {"save-blocker-account bob < " + secret, R"(\{"accountRef":".+"\})"},
        {"enable-blocker 4", ""},
        {"update-blocker 12", ""},
        {"disable-blocker", ""},
        {"pause 60", R"(\{"isPaused":true\})"},
        {"resume", R"(\{"isPaused":false\})"},
    };
    for (const auto& [command, answer] : commands) {
        std::string reply = world.run("send " + command);
        // MatchesRegex has to match the whole reply, so a newline at its end would make it fail.
        if (reply.ends_with('\n')) reply.pop_back();
        EXPECT_THAT(reply, testing::MatchesRegex(answer)) << command;
    }
}

} // namespace
