/*
 * Tests the whole tunnel host as processes on a simulated machine with a router behind it. Each
 * test starts the tunnel, steers its extension with messages such as "all", "none" or "crash", and
 * sends datagrams whose way is seen in captures on eth0, tun0 or the router. Most compare
 * `networkState` before and after, to show that nothing is left behind or lost. What takes effect
 * with a delay is polled with `rig::eventually`, while captures kept open all along show whether
 * anything got out in between.
 */
#include "Machine.h"

#include "rig/Disturbances.h"
#include "rig/Traffic.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;
using platform::host::ControlRequest;
using testing::HasSubstr;

namespace {

/// Where the datagrams of `send` went on this link.
std::vector<std::string> destinations(rig::Capture& capture) {
    // The port tells the test's own datagrams from DNS and other traffic on the link. Their order
    // is kept, and some expectations depend on it.
    std::vector<std::string> result;
    for (const auto& packet : capture.take())
        if (packet.destinationPort == 9999) result.push_back(packet.destination);
    return result;
}

class TunnelHost : public testing::Test {
protected:
    // Belongs here because gtest doesn't run a test's body after a skip in SetUp.
    void SetUp() override { RIG_OR_SKIP(); }
};

TEST_F(TunnelHost, SendsAllTrafficIntoTheTunnelExceptWhatItsSettingsLeaveOut) {
    Machine machine;
    machine.startTunnel();
    ASSERT_THAT(machine.tunnel->output(), HasSubstr("connected"));
    rig::Capture link(machine.host, "eth0"), tunnel(machine.host, "tun0");

    for (const char* address : {"203.0.113.9", "10.14.0.1", "198.51.100.1", "192.168.7.1", "fd07::1"})
        EXPECT_EQ(machine.send(address), "") << address;
    EXPECT_EQ(machine.send("203.0.113.1", "eth0"), ""); // the tunnel's own way to its server
    const auto before = std::chrono::steady_clock::now();
    // IPv6 that the tunnel doesn't carry must fail at once, so that a program can turn to IPv4;
    // packets dropped in silence would make it wait.
    EXPECT_THAT(machine.send("2001:db8:9::1"), HasSubstr("No route to host"));
    EXPECT_LT(std::chrono::steady_clock::now() - before, 1s);

    // Both lists are complete and in the order of sending, so each address went one way only, and
    // the IPv6 attempt shows up on neither.
    EXPECT_THAT(destinations(tunnel), testing::ElementsAre("203.0.113.9", "10.14.0.1"));
    EXPECT_THAT(destinations(link), testing::ElementsAre("198.51.100.1", "192.168.7.1", "fd07::1", "203.0.113.1"));
    EXPECT_EQ(machine.host.shell("grep ^nameserver /etc/resolv.conf"), "nameserver 10.14.0.1\n");
    EXPECT_THAT(machine.host.shell("ip link show tun0"), HasSubstr("mtu 1304"));
}

TEST_F(TunnelHost, KeepsNamesAndItsOwnAddressFromTheLocalNetwork) {
    Machine machine;
    machine.startTunnel();
    rig::Capture link(machine.router, "eth0");
    // The second entry puts an option before the name, so that dig asks over TCP as well as over
    // UDP. The "|| true" is there because dig is meant to fail.
    for (const char* name : {"secret.example", "+tcp a.b"})
        machine.host.shell("dig +tries=1 +time=1 @192.168.7.1 " + std::string(name) + " || true");
    for (const auto& packet : link.take()) EXPECT_NE(packet.destinationPort, 53);
    // Linux answers for its addresses on whatever interface a packet comes in. With this route the
    // router could reach the tunnel's address through the local network, unless that is blocked.
    machine.router.ip("route add 10.14.0.2 via 192.168.7.2");
    int status = 0;
    machine.router.shell("ping -c 1 -W 1 10.14.0.2", &status);
    EXPECT_NE(status, 0);
}

TEST_F(TunnelHost, HearsItsServersWhereTheKernelChecksSourcesStrictly) {
    Machine machine;
    // Set before the state is recorded, so the comparison at the end also covers this value. A
    // strict check drops a packet if the route back to its sender leads through another interface,
    // and here most routes lead into the tunnel.
    machine.host.set("net/ipv4/conf/eth0/rp_filter", "1");
    const std::string before = machine.networkState();
    machine.startTunnel();
    auto hears = [&] {
        int status = -1;
        machine.host.shell("ping -c 1 -W 1 -I eth0 -m 12311 203.0.113.1", &status); // marked as the tunnel's own
        return status == 0;
    };
    EXPECT_TRUE(hears());
    // The kernel applies the larger of the values for "all" and for the interface, so lowering
    // this one can make the strict 1 of eth0 count again while the tunnel runs.
    machine.host.set("net/ipv4/conf/all/rp_filter", "0"); // as a package's installation does
    EXPECT_TRUE(rig::eventually(hears));
    // The supervisor can't tidy up after SIGKILL, so others have to put the network back.
    machine.tunnel->kill(SIGKILL);
    machine.waitForEnd();
    EXPECT_EQ(machine.networkState(), before);
}

TEST_F(TunnelHost, NamesTheKernelsSettingThatItCanNotChange) {
    Machine machine;
    machine.host.set("net/ipv4/conf/eth0/rp_filter", "1");
    // The first mount makes the folder a mount point, which the second can then turn read-only;
    // writing a setting fails from there on, even for root.
    machine.host.shell("mount --bind /proc/sys/net /proc/sys/net; mount -o remount,ro,bind /proc/sys/net");
    machine.startTunnel();
    EXPECT_EQ(machine.waitForEnd(), 1);
    EXPECT_THAT(machine.tunnel->output(), HasSubstr("not connected: the tunnel needs \"sysctl"));
}

TEST_F(TunnelHost, LetsNothingOutWhileSettingsChange) {
    Machine machine;
    machine.startTunnel();
    rig::Capture link(machine.host, "eth0");
    std::atomic<bool> isOver = false;
    std::atomic<int> sent = 0;
    std::thread traffic([&] {
        machine.host.run([&] {
            const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
            const auto to = *platform::SocketAddress::from("203.0.113.9", 9999);
            while (!isOver) sent += ::sendto(socket, "x", 1, 0, to.data(), to.size()) == 1;
            ::close(socket);
        });
    });
    for (int i = 0; i < 50; ++i) {
        // Each round mixes two changes that are accepted with two that are refused, so both the
        // switch to new settings and the return to the old ones happen under traffic.
        EXPECT_EQ(machine.tell("moved"), "ok");
        EXPECT_NE(machine.tell("some-domains"), "ok");
        EXPECT_NE(machine.tell("tiny"), "ok");
        EXPECT_EQ(machine.tell("all"), "ok");
    }
    isOver = true;
    traffic.join();
    // The datagrams count as sent because the tunnel takes them; a thread that got nothing out
    // would make the empty capture below worthless.
    EXPECT_GT(sent, 1000);
    EXPECT_THAT(destinations(link), testing::IsEmpty());
}

TEST_F(TunnelHost, HoldsWhateverOthersDoToTheNetwork) {
    Machine machine;
    machine.startTunnel();
    const std::string before = machine.networkState();
    rig::Capture link(machine.router, "eth0");
    // Keeps sending through all disturbances, so that a gap shows even if the tunnel closes it
    // again before the state is compared.
    platform::Task<> user("user", [&](const platform::Context& context) {
        while (context.sleep(100us))
            for (const char* address : {"203.0.113.9", "2001:db8:9::1", "10.14.0.1"}) machine.send(address);
    });
    for (const auto& [name, command] : rig::disturbances("203.0.113.50/24")) {
        SCOPED_TRACE(name);
        machine.host.shell(command);
        EXPECT_TRUE(rig::eventually([&] { return machine.networkState() == before; })) << before << "\nis now\n"
                                                                                       << machine.networkState();
        EXPECT_THAT(destinations(link), testing::IsEmpty());
    }
}

TEST_F(TunnelHost, KeepsTheEarlierSettingsWhenNewOnesAreRefused) {
    Machine machine;
    machine.startTunnel();
    const std::string before = machine.networkState();
    EXPECT_THAT(machine.tell("some-domains"), HasSubstr("example.org"));
    EXPECT_THAT(machine.tell("tiny"), HasSubstr("MTU"));
    // The table's number may differ, what stands in it may not.
    auto withoutTable = [](std::string text) {
        // Applied to both states, as either may name either table: "lookup 17002" and "lookup
        // 17001" then compare as equal, while any other difference still counts.
        for (std::size_t at; (at = text.find("17002")) != std::string::npos;) text.replace(at, 5, "17001");
        return text;
    };
    EXPECT_EQ(withoutTable(machine.networkState()), withoutTable(before));
}

TEST_F(TunnelHost, StaysInForceWhenItsSettingsCanNotBeTakenBack) {
    Machine machine;
    machine.startTunnel();
    rig::Capture link(machine.host, "eth0");
    // The file can't be written now, so the tunnel can't give back the DNS servers. It has to
    // report that and go on carrying the traffic, instead of ending up half removed.
    machine.host.shell("mount -o remount,ro,bind /etc/resolv.conf");
    EXPECT_THAT(machine.tell("none"), HasSubstr("Read-only file system"));
    EXPECT_EQ(machine.send("203.0.113.9"), "");
    EXPECT_THAT(destinations(link), testing::IsEmpty());
    machine.host.shell("mount -o remount,rw,bind /etc/resolv.conf");
    EXPECT_EQ(machine.tell("none"), "ok");
    EXPECT_EQ(machine.tell("all"), "ok");
}

TEST_F(TunnelHost, FollowsTheMachineToAnotherNetwork) {
    Machine machine;
    machine.startTunnel();
    machine.router.ip("addr add 192.168.8.1/24 dev eth0");
    machine.host.ip("addr add 192.168.8.2/24 dev eth0");
    rig::Capture link(machine.host, "eth0");
    EXPECT_TRUE(rig::eventually([&] {
        // Sent anew at every attempt, since a datagram from before the tunnel has noticed the new
        // network is lost.
        machine.send("192.168.8.1");
        return !destinations(link).empty();
    })) << "the new local network is out of reach";

    // A network manager tidies up.
    machine.host.shell("ip rule del priority 17000; ip -6 rule del priority 17000");
    EXPECT_TRUE(rig::eventually([&] {
        return machine.host.shell("ip rule; ip -6 rule").find("17000:") != std::string::npos;
    })) << "the tunnel's rules are gone";

    // The DHCP client of the new network names its servers; they count again when the tunnel has ended.
    machine.host.shell("echo nameserver 192.168.8.1 > /etc/resolv.conf");
    EXPECT_TRUE(rig::eventually(
        [&] { return machine.host.shell("cat /etc/resolv.conf").find("10.14.0.1") != std::string::npos; }));
    EXPECT_EQ(machine.stop(), "");
    // What the DHCP client wrote during the tunnel's life is the original now, not what stood
    // there at its start.
    EXPECT_EQ(machine.host.shell("cat /etc/resolv.conf"), "nameserver 192.168.8.1\n");
}

TEST_F(TunnelHost, LeavesPrivateNetworksToAnotherTunnelWhileThatIsUp) {
    Machine machine;
    machine.startTunnel();
    const auto companys = rig::tunDevice(machine.host, "company", "10.77.0.2/32", "", 1400);
    for (const char* network : {"10.77.0.0/24", "203.0.113.0/24"})
        machine.host.ip("route add " + std::string(network) + " dev company");
    rig::Capture link(machine.host, "eth0"), tunnel(machine.host, "tun0");
    auto arrives = [&](const std::string& address, rig::Capture& at) {
        return rig::eventually([&] {
            machine.send(address);
            return std::ranges::count(destinations(at), address) > 0;
        });
    };
    {
        rig::Capture company(machine.host, "company");
        EXPECT_TRUE(arrives("10.77.0.5", company));
        EXPECT_TRUE(arrives("203.0.113.9", tunnel));
        // Checked after the public address has arrived at tun0, so attempts that went astray
        // before that would be seen here.
        EXPECT_THAT(destinations(company), testing::Each("10.77.0.5"));
    }
    // Takes the device's routes along, after which the private address belongs to the tunnel
    // again.
    machine.host.ip("link del company");
    EXPECT_TRUE(arrives("10.77.0.5", tunnel));
    EXPECT_THAT(destinations(link), testing::IsEmpty());
}

TEST_F(TunnelHost, LeavesNothingBehindHoweverItEnds) {
    struct End {
        const char* name;
        std::function<void(Machine&)> bringAbout;
        int status;
    };
    const End ends[] = {
        {"stop", [](Machine& m) { m.stop(); }, 0},
        {"Ctrl-C", [](Machine& m) { m.tunnel->kill(SIGINT); }, 0},
        {"Ctrl-C twice, for a stop that hangs",
         [](Machine& m) {
             m.tell("hang");
             m.tunnel->kill(SIGINT);
             // Waits until the stop is under way; the second signal has to come while it hangs,
             // not before it begins.
             m.tunnel->prints("stop: 1");
             m.tunnel->kill(SIGINT);
         },
         1},
        {"a stop that hangs",
         [](Machine& m) {
             m.tell("hang");
             m.tunnel->kill(SIGTERM);
             m.tunnel->prints("stop: 0");
             EXPECT_THAT(m.tell("all"), HasSubstr("no tunnel is running")); // it would change nothing any more
         },
         0},
        {"lost", [](Machine& m) { m.tell("lose", ControlRequest::Kind::silentAppMessage); }, 1},
        {"crash", [](Machine& m) { m.tell("crash", ControlRequest::Kind::silentAppMessage); }, 1},
        {"kill -9", [](Machine& m) { m.tunnel->kill(SIGKILL); }, 128 + SIGKILL},
    };
    Machine machine;
    // Recorded once for all the ends, so whatever one of them leaves behind makes the comparison
    // fail.
    const std::string before = machine.networkState();
    for (const End& end : ends) {
        SCOPED_TRACE(end.name);
        machine.startTunnel();
        EXPECT_NE(machine.networkState(), before);
        // With these two held open, the kernel doesn't remove the device and the filter merely
        // because the tunnel's processes are gone; they have to be removed expressly.
        const auto held = machine.holdNetwork();
        EXPECT_EQ(held.size(), 2);
        end.bringAbout(machine);
        EXPECT_EQ(machine.waitForEnd(), end.status) << machine.tunnel->output();
        EXPECT_EQ(machine.networkState(), before);
    }
    // Without its guard, after a power failure say, the next tunnel tidies up first; this one does not even get to its
    // start.
    machine.startTunnel();
    machine.tunnel->kill(SIGSTOP); // or it would tidy up after the others
    // Kills the supervisor's children, the guard and the tunnel, while the stopped supervisor
    // can't react. SIGKILL then ends it too, stopped as it is.
    machine.host.shell("kill -9 $(pgrep -P " + std::to_string(machine.tunnel->id()) + ")");
    machine.tunnel->kill(SIGKILL);
    machine.waitForEnd();
    // Makes sure that there is something left to tidy up, or the last comparison would show
    // nothing.
    EXPECT_NE(machine.networkState(), before);
    // What the earlier run recorded there is gone as well, so the next tunnel has to recognise the
    // leftovers without it.
    std::filesystem::remove_all(machine.root.path() / "run");
    machine.startTunnel({{"REFUSE_START", "1"}});
    EXPECT_THAT(machine.tunnel->output(), HasSubstr("no server wants us"));
    EXPECT_EQ(machine.waitForEnd(), 1);
    EXPECT_EQ(machine.networkState(), before);
}

TEST_F(TunnelHost, StopsWhicheverOfItsProcessesWereKilled) {
    Machine machine;
    const std::string before = machine.networkState();
    // Each bit stands for one process: 0 kills none, 5 (binary 101) kills the first and the third,
    // 7 kills all three. Stopping has to succeed and clean up in each case.
    for (unsigned which = 0; which < 8; ++which) {
        SCOPED_TRACE(which);
        machine.startTunnel({{"ON_DEMAND", "1"}});
        const auto processes = machine.processes();
        ASSERT_EQ(processes.size(), 3);
        for (unsigned i = 0; i < 3; ++i)
            if (which >> i & 1) ::kill(processes[i], SIGKILL);
        EXPECT_EQ(machine.stop(), "");
        EXPECT_EQ(machine.networkState(), before);
    }
}

TEST_F(TunnelHost, ComesBackOnDemandAndLetsNothingOutMeanwhile) {
    Machine machine;
    const std::string before = machine.networkState();
    machine.startTunnel({{"ON_DEMAND", "1"}});
    rig::Capture link(machine.host, "eth0");
    // Counts in the whole output since the start. The first connection counts too, so after one
    // loss and a return ": connected" stands there twice, hence `losses + 1`.
    const auto outputs = [&](const std::string& text) {
        const std::string output = machine.tunnel->output();
        int count = 0;
        for (auto at = output.find(text); at != output.npos; at = output.find(text, at + 1)) ++count;
        return count;
    };
    int losses = 0;
    for (const char* loss : {"crash", "lose"}) {
        SCOPED_TRACE(loss);
        machine.tell(loss, ControlRequest::Kind::silentAppMessage);
        ++losses;
        EXPECT_TRUE(rig::eventually([&] { return outputs("the VPN is lost: ") == losses; }));
        // Until the new process has connected, and afterwards.
        EXPECT_TRUE(rig::eventually([&] {
            machine.send("203.0.113.9");
            machine.send("10.14.0.1");
            return outputs(": connected") == losses + 1;
        })) << machine.tunnel->output();
        EXPECT_EQ(machine.send("203.0.113.9"), "");
    }
    EXPECT_THAT(destinations(link), testing::IsEmpty());

    // An attempt that began without a network says little: after the next loss it needn't wait 16 seconds.
    machine.host.shell("ip route del default; ip -6 route del default");
    machine.tell("crash", ControlRequest::Kind::silentAppMessage);
    EXPECT_TRUE(rig::eventually([&] { return outputs(": connected") == losses + 2; }, 20s)) << machine.tunnel->output();
    machine.host.shell("ip route add default via 192.168.7.1; ip -6 route add default via fd07::1");
    machine.tell("crash", ControlRequest::Kind::silentAppMessage);
    EXPECT_TRUE(rig::eventually([&] { return outputs(": connected") == losses + 3; })) << machine.tunnel->output();

    // The user's wish counts at any time.
    machine.tell("crash", ControlRequest::Kind::silentAppMessage);
    // Catches the tunnel between two connections, so that the stop below hits it while it waits.
    // That has to end it with status 0 and lift the block.
    EXPECT_TRUE(rig::eventually([&] {
        return machine.command("status").find("no traffic leaves") != std::string::npos;
    })) << machine.command("status");
    EXPECT_EQ(machine.stop(), "");
    EXPECT_EQ(machine.tunnel->wait(), 0) << machine.tunnel->output();
    EXPECT_EQ(machine.networkState(), before);
}

TEST_F(TunnelHost, ComesBackOnDemandAfterItsSupervisorWasKilled) {
    Machine machine;
    machine.startTunnel({{"ON_DEMAND", "1"}});
    rig::Capture link(machine.host, "eth0");
    machine.tunnel->kill(SIGKILL);
    machine.tunnel->wait();
    // The supervisor is dead by now, so an answer shows that another process serves the control
    // socket. It must report the waiting first and the new connection later.
    EXPECT_TRUE(rig::eventually([&] {
        machine.send("203.0.113.9");
        return machine.command("status").starts_with("waiting");
    }));
    EXPECT_TRUE(rig::eventually([&] {
        machine.send("203.0.113.9");
        return machine.command("status").starts_with("connected");
    }));
    EXPECT_THAT(destinations(link), testing::IsEmpty());
}

TEST_F(TunnelHost, TakesCommandsFromItsOwnUserOnly) {
    Machine machine;
    machine.startTunnel();
    EXPECT_THAT(machine.command("status"), HasSubstr("connected to vpn.example through tun0"));
    EXPECT_EQ(machine.command("sleep"), "");
    EXPECT_EQ(machine.command("wake"), "");
    EXPECT_THAT(machine.tunnel->output(), HasSubstr("sleep\nwake\n"));
    EXPECT_EQ(machine.tell("flush"), "ok");
    EXPECT_THAT(machine.command("dance"), HasSubstr("unknown command"));
    std::vector<std::thread> clients;
    std::atomic<int> answered = 0;
    // Eight clients send ten messages each at the same time, and all 80 must get their own "ok",
    // none lost or mixed up.
    for (int i = 0; i < 8; ++i)
        clients.emplace_back([&] {
            for (int j = 0; j < 10; ++j) answered += machine.tell("all") == "ok";
        });
    for (std::thread& client : clients) client.join();
    EXPECT_EQ(answered, 80);

    ROOT_OR_SKIP();
    // The socket's mode keeps others out; were it lost, they would be recognised.
    std::filesystem::permissions(machine.root.path(), std::filesystem::perms(0755));
    // With 0600 the kernel refuses the connection to the other user; with 0666 it succeeds, and
    // the user has to be recognised at the other end. The message is the same for both.
    for (mode_t mode : {0600, 0666}) {
        ::chmod(machine.controlSocket().c_str(), mode);
        std::string reply;
        std::thread([&] {
            ::syscall(SYS_setresuid, 65534, 65534, 65534); // for this thread alone
            reply = machine.command("sleep");
        }).join();
        EXPECT_THAT(reply, HasSubstr("only root and the user who runs the tunnel")) << std::oct << mode;
    }
    // The refused commands must not have disturbed the tunnel.
    EXPECT_THAT(machine.command("status"), HasSubstr("connected"));
}

} // namespace
