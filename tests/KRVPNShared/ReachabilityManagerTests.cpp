/*
 * This test follows a reachability manager through real link changes between simulated hosts. One
 * host has an Ethernet link and a cellular link, each to a neighbour, and routes and links are
 * changed step by step. Notifications and delegate calls land in one channel, so the test checks
 * their order as well as their content, along with the manager's direct answers.
 */
#include "KRVPNShared/ReachabilityManager.h"

#include "platform/Channel.h"
#include "platform/NotificationCenter.h"
#include "rig/Network.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace std::chrono_literals;

namespace {

struct Announcements : ReachabilityManagerDelegate {
    void didConnectToWifi() override { calls.tryPut("didConnectToWifi"); }
    void didLoseNetwork() override { calls.tryPut("didLoseNetwork"); }
    void didConnectToCellular() override { calls.tryPut("didConnectToCellular"); }
    void didGetUnknownStatus() override { calls.tryPut("didGetUnknownStatus"); }
    // Waits for at most ten seconds, so a missing announcement gives "nothing" and a failed
    // comparison instead of a test that hangs.
    std::string next() { return calls.take(platform::Context().withTimeout(10s)).value_or("nothing"); }

    platform::Channel<std::string> calls{20};
    std::vector<platform::NotificationCenter::Observer> observers;
    Announcements() {
        for (std::string name : {"networkConnectedToWifi", "networkGone", "networkConnectedToCellular"})
            observers.push_back(platform::NotificationCenter::shared().observe(
                name, [this](const platform::Notification& notification) { calls.tryPut(notification.name); }));
    }
};

} // namespace

TEST(ReachabilityManagerTest, AnnouncesEveryChangeOfTheLink) {
    RIG_OR_SKIP();
    rig::Host host, home, mobile;
    rig::connect(host, "eth0", "10.1.0.2/24", home, "eth0", "");
    rig::connect(host, "wwan0", "10.2.0.2/24", mobile, "eth0", "");

    auto announcements = std::make_shared<Announcements>();
    std::unique_ptr<platform::Queue> queue;
    std::unique_ptr<ReachabilityManager> manager;
    // The questions are asked inside the host, whose network they are about.
    auto answers = [&] {
        return host.run([&] {
            return std::vector<bool>{manager->isReachable(), manager->isReachableOnEthernetOrWiFi(),
                                     manager->isReachableOnCellular()};
        });
    };
    host.run([&] {
        queue = std::make_unique<platform::Queue>("test");
        manager = std::make_unique<ReachabilityManager>(*queue);
    });
    EXPECT_EQ(announcements->next(), "networkGone");
    EXPECT_EQ(answers(), (std::vector<bool>{false, false, false}));
    // If the delegate were set while that announcement was still running, it could get a
    // didLoseNetwork that shifts each later expectation by one.
    queue->sync([] {}); // the first announcement is over
    manager->setDelegate(announcements);

    host.ip("route add default via 10.1.0.1 metric 1");
    EXPECT_EQ(announcements->next(), "networkConnectedToWifi");
    EXPECT_EQ(announcements->next(), "didConnectToWifi");
    EXPECT_EQ(answers(), (std::vector<bool>{true, true, false}));

    host.ip("addr add 10.1.0.3/24 dev eth0"); // changes nothing of it
    // The higher metric makes this route second to the Ethernet one. Neither this nor the added
    // address may be announced, so the next entry in the channel has to be the switch to cellular.
    host.ip("route add default via 10.2.0.1 metric 2");
    // The far end goes down while the host's own routes are left alone, so the manager has to
    // notice the lost link and not a removed route.
    home.ip("link set eth0 down");
    EXPECT_EQ(announcements->next(), "networkConnectedToCellular");
    EXPECT_EQ(announcements->next(), "didConnectToCellular");
    EXPECT_EQ(answers(), (std::vector<bool>{true, false, true}));

    mobile.ip("link set eth0 down");
    EXPECT_EQ(announcements->next(), "networkGone");
    EXPECT_EQ(announcements->next(), "didLoseNetwork");
}
