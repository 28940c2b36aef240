/*
 * Checks how network changes are told apart from mere updates, first on paths made from text, then
 * on virtual links. NetworkHistory gets one path after another and says what each means compared
 * with those before. NetworkMonitor runs inside a rig host, and its delegate Calls passes the
 * names of the calls through a channel to the test, which changes links with ip commands and waits
 * for the calls it expects. The steps of the second test build on each other, so their order
 * matters.
 */
#include "AsyncVanto/Atomic.h"
#include "PacketTunnel_Tellun/network/NetworkInfo.h"
#include "PacketTunnel_Tellun/network/NetworkMonitor.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"
#include "Released.h"
#include "platform/Channel.h"
#include "rig/Network.h"

#include <gtest/gtest.h>
#include <sstream>

namespace kestovane {

using namespace std::chrono_literals;
using platform::NetworkPath;

namespace {

/// "wlan0+eth0": the interfaces of a path, the one in use first; "-" for no network, "-wlan0" for one that does not
/// reach it.
NetworkPath path(std::string text) {
    NetworkPath path{.status = NetworkPath::Status::satisfied};
    // For "-" nothing is left after the erase, so the path has no interfaces; "-wlan0" keeps wlan0
    // in an unsatisfied path.
    if (text.starts_with('-')) {
        path.status = NetworkPath::Status::unsatisfied;
        text.erase(0, 1);
    }
    std::istringstream names(text);
    for (std::string name; std::getline(names, name, '+');)
        path.availableInterfaces.push_back({name, name.starts_with("wlan")   ? platform::InterfaceType::wifi
                                                  : name.starts_with("wwan") ? platform::InterfaceType::cellular
                                                  : name.starts_with("eth")  ? platform::InterfaceType::wiredEthernet
                                                                             : platform::InterfaceType::other});
    return path;
}

// What counts is the first interface, compared with the last one known, also across a loss: after
// wlan1 and "-", wlan0 is restored and changed. A spare interface joining behind the first means
// nothing. An unsatisfied path that names wlan0 is enough to know it, so its return is no change.
TEST(NetworkHistory, TellsChangesFromUpdates) {
    struct {
        std::string steps; // each a path, and after a colon what it means: lost, restored, changed
        // When set, going to tun9 and back is silent, but eth0 after tun9 is still a change.
        bool ignoresOtherInterfaceChanges = false;
    } cases[] = {
        {"wlan0 wlan0 -:lost wlan0:restored"},
        {"wlan0 eth0:changed eth0+wlan0 wlan0+eth0:changed"},
        {"wlan0 wlan1:changed -:lost wlan0:restored,changed"},
        {"wwan0 wwan1:changed"},
        {"- wlan0:restored,changed"},
        {"- - -wlan0 wlan0:restored"},
        {"wlan0 tun9:changed wlan0:changed"},
        {"wlan0 tun9 wlan0 tun9 eth0:changed", true},
    };
    for (const auto& [steps, ignores] : cases) {
        NetworkHistory history(ignores);
        std::string seen;
        std::istringstream words(steps);
        for (std::string step; words >> step;) {
            const std::string name = step.substr(0, step.find(':'));
            auto change = history.add(NetworkInfo(path(name)));
            std::string meaning = change.isLost ? ":lost" : change.isRestored ? ":restored" : "";
            if (change.replaced) meaning += meaning.empty() ? ":changed" : ",changed";
            seen += (seen.empty() ? "" : " ") + name + meaning;
        }
        // The text is rebuilt with the meanings found, so a missing or surplus one shows up at its
        // step.
        EXPECT_EQ(seen, steps);
    }
}

/// Collects the calls as text.
struct Calls : NetworkMonitorDelegate {
    void handleNetworkLost() override { add("lost"); }
    void handleNetworkRestored() override { add("restored"); }
    void handleNetworkPathUpdate() override { add("update"); }
    void handleNetworkChange() override { add("change"); }

    void add(const std::string& name) {
        // Taking the action out makes it run once. It runs before the name is handed over, so a
        // test that has received the name can rely on the action being done.
        if (auto action = action_.swap(nullptr)) action();
        names.tryPut(name);
    }
    /// The next ones. On a busy machine the kernel's messages of one change may come so far apart that they make two
    /// updates: they count as one.
    std::string next(int count) {
        std::string text, last;
        // One limit for all the names together, not for each.
        auto limit = platform::Context().withTimeout(10s);
        while (count > 0) {
            const std::string name = names.take(limit).value_or("nothing");
            // Without the exception for "nothing" the loop would never end once the limit has
            // passed.
            if (name == last && name != "nothing") continue;
            text += name + " ";
            last = name;
            --count;
        }
        return text;
    }
    void onNextCall(std::function<void()> action) { action_.setValue(std::move(action)); }

    platform::Channel<std::string> names{100};

private:
    Atomic<std::function<void()>> action_;
};

struct Machine {
    rig::Host host, home, mobile;
    Machine() {
        connect(host, "eth0", "10.1.0.2/24", home, "eth0", "10.1.0.1/24");
        connect(host, "wwan0", "10.2.0.2/24", mobile, "eth0", "10.2.0.1/24");
        // The metric leaves room for a better route: the one with 50 added later through wwan0
        // wins over this one.
        host.ip("route add default via 10.1.0.1 metric 100");
    }
};

TEST(NetworkMonitor, FollowsRealLinks) {
    RIG_OR_SKIP();
    Machine machine;
    auto calls = std::make_shared<Calls>();
    // Shares ownership of an int but points to null, so the test can follow who holds it without
    // real preferences. Nothing may be read through it.
    std::shared_ptr<TunnelPreferences> preferences(std::make_shared<int>(), nullptr); // only kept
    auto monitor = machine.host.run([&] { return std::make_unique<NetworkMonitor>(calls, preferences); });
    EXPECT_EQ(calls->next(1), "update ");
    machine.host.run([&] {
        monitor->stop();
        monitor->start();
    });
    EXPECT_EQ(calls->next(1), "update ") << "started again";

    // Whatever else is reported shows up in the next line's calls.
    auto after = [&](const rig::Host& host, const std::string& command, int count) {
        host.shell(command);
        return calls->next(count);
    };
    EXPECT_EQ(after(machine.home, "ip link set eth0 down", 2), "update lost ") << "unplugged";
    EXPECT_FALSE(machine.host.run(NetworkUtilities::getDefaultGateway)) << "the route is still there, but dead";
    EXPECT_EQ(after(machine.home, "ip link set eth0 up", 2), "update restored ") << "plugged in again";
    EXPECT_EQ(after(machine.host, "ip addr add 10.1.0.3/24 dev eth0", 1), "update ") << "a new address";
    EXPECT_EQ(after(machine.host, "ip route replace default via 10.1.0.9 metric 100", 1), "update ");
    // An interface that comes up without carrying the default route must not count as a change.
    // Updates it causes merge with the one expected next.
    machine.host.ip("link add other0 type veth peer name other1");
    machine.host.ip("addr add 10.3.0.1/24 dev other0");
    machine.host.ip("link set other0 up");
    EXPECT_EQ(after(machine.host, "ip route add default via 10.2.0.1 metric 50", 2), "update change ")
        << "another interface in use";
    // Deleted and made again in one batch with the same name, address and route, so that it is
    // seen as the same interface.
    const std::string anew = "link del wwan0\nlink add wwan0 type veth peer name other2\nlink set other2 up\n"
                             "link set wwan0 up\naddr add 10.2.0.2/24 dev wwan0\n"
                             "route add default via 10.2.0.1 metric 50";
    EXPECT_EQ(after(machine.host, "echo '" + anew + "' | ip -batch -", 1), "update ") << "the same, made anew";
    while (calls->names.take(platform::Context().withTimeout(500ms))) continue; // what is late belongs to the last step
    // The monitor is destroyed from within its own update call, yet the change call of the same
    // update must still arrive.
    calls->onNextCall([&] { monitor.reset(); });
    EXPECT_EQ(after(machine.host, "ip link del wwan0", 2), "update change ") << "an update runs to its end";
    EXPECT_FALSE(monitor);
    // The monitor must also let go of its share of the preferences.
    waitUntilReleased(preferences);
}

} // namespace

} // namespace kestovane
