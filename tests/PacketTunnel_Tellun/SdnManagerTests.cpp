/*
 * Runs the SDN manager on a virtual clock against a fake service that records the reroutes asked
 * of it. The tests check when the manager repeats a reroute, holds it back or makes up for it:
 * after refusals, a restart of the service, changed settings and a sleep. taken() empties the
 * record, so an expectation covers just the time since the one before. Work runs as the clock is
 * advanced or settled, which has to happen before a test looks at the results.
 */
#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "PacketTunnel_Tellun/TunnelIpRotatorEventsCounterListener.h"
#include "clock/VirtualClock.h"

#include <gmock/gmock.h>

using namespace kestovane;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// A reroute is only recorded and doesn't change the status. What the service reports afterwards is
// up to the test, through rerouted() or the fields.
struct FakeService final : DAREServiceProtocol {
    explicit FakeService(platform::Clock& clock) : clock(clock) {}
    void connect(const std::optional<std::string>& bindToInterface) override { interface = bindToInterface; }
    void close() override { interface.reset(); }
    platform::Promise<> rerouteToSDNUnit(const std::optional<DARESdnUnit>& unit) override {
        std::lock_guard guard(mutex);
        reroutes.push_back(unit ? unit->rawValue() : "off");
        // The count goes on falling below 0 once the planned failures are used up, which still
        // means success.
        return platform::Promise<>::settled(failures-- > 0 ? platform::fail("busy") : platform::Result<>());
    }
    platform::Promise<SDNStatus> getSDNStatus() override {
        std::lock_guard guard(mutex);
        if (!isDead) return platform::Promise<SDNStatus>::settled(status);
        // A dead service doesn't refuse at once: the error comes after 10 s of the virtual clock,
        // as with a timeout.
        platform::Promise<SDNStatus> answer(clock);
        queue.after(10s, [answer] { answer.reject(platform::Error("unavailable")); });
        return answer;
    }
    std::vector<std::string> taken() {
        std::lock_guard guard(mutex);
        return std::exchange(reroutes, {});
    }
    platform::Clock& clock;
    std::mutex mutex;
    std::optional<std::string> interface;
    std::vector<std::string> reroutes;
    int failures = 0;
    SDNStatus status;
    std::atomic<bool> isDead = false;
    platform::Queue queue{"service", clock};
};

struct SdnManagerTest : testing::Test {
    SdnManagerTest() {
        // The stored preferences outlast a test's objects, so what an earlier test left has to go
        // first.
        TunnelPreferences().clear();
        DARESettings settings;
        settings.dynamicIpUnit = DARESdnUnit::globalRotator;
        auto session =
            std::make_shared<VpnSessionInfo>("id", KRVPNProtocol::tellun, TransportProtocol::udp, false, settings);
        session->vpnServer.emplace();
        session->vpnServer->type = KRClusterType::generic;
        sessionInfo->setVpnSessionInfo(session, std::source_location::current());
        rerouted();
    }
    // Reports the rotator as in use, with the next rotation 600 s from the clock's present time.
    // Called again later it gives a later time, which the listener counts as another rotation.
    void rerouted() {
        service->status = {.enabled = true, .currentSdnUnit = DARESdnUnit::globalRotator};
        service->status.nextRotation = clock.date() + 600;
        service->status.capabilities["global-rotator"] = DARESdnUnit::globalRotator;
    }
    // Declared first, as the members below are built with it and must be gone before it is.
    platform::VirtualClock clock;
    std::shared_ptr<FakeService> service = std::make_shared<FakeService>(clock);
    std::shared_ptr<TunnelVpnSessionInfoManager> sessionInfo = std::make_shared<TunnelVpnSessionInfoManager>(clock);
    std::shared_ptr<TunnelSDNManager> manager = std::make_shared<TunnelSDNManager>(service, sessionInfo, clock);
};

} // namespace

TEST_F(SdnManagerTest, KeepsTheTrafficOnItsRoad) {
    manager->start(std::nullopt); // before the first connection, as when the machine wakes up
    clock.advance(2s);
    EXPECT_THAT(service->taken(), ElementsAre());

    // The 3 s delay holds the reroute back, so after 2 s only the interface is connected. The
    // following 10 s bring two refused attempts and a third that succeeds, after which the manager
    // leaves it at that.
    service->failures = 2;
    manager->start("tun0", 3s);
    clock.advance(2s);
    EXPECT_EQ(service->interface, "tun0");
    EXPECT_THAT(service->taken(), ElementsAre());
    clock.advance(10s);
    EXPECT_THAT(service->taken(), ElementsAre("global-rotator", "global-rotator", "global-rotator"));

    service->status.enabled = false; // the service was restarted
    // Within 60 s the manager notices the difference and sends the unit once more. After
    // rerouted() the status matches again, and 120 s bring nothing further.
    clock.advance(60s);
    EXPECT_THAT(service->taken(), ElementsAre("global-rotator"));
    rerouted();
    clock.advance(120s);
    EXPECT_THAT(service->taken(), ElementsAre());

    // Empty settings name no unit. The service still has the old one, so it must be told once,
    // which the fake records as off.
    sessionInfo->updateDareSettings({});
    manager->start("tun0");
    clock.settle();
    EXPECT_THAT(service->taken(), ElementsAre("off"));
    EXPECT_EQ(service->interface, std::nullopt); // nothing left to watch
    // The off has been accepted already, so waking up must not repeat it.
    manager->wake("tun0");
    clock.settle();
    EXPECT_THAT(service->taken(), ElementsAre());
}

TEST_F(SdnManagerTest, WhatWasSwitchedOffJustBeforeASleepIsOffAfterIt) {
    manager->start("tun0");
    clock.settle();
    sessionInfo->updateDareSettings({});
    manager->start("tun0", 3s);
    // The switch-off is due after 3 s, but the stop comes after 0.5 s, so only the first reroute
    // is on record. The service still holds the rotator, and the wake has to send the off that was
    // missed.
    clock.advance(500ms);
    manager->stop();
    clock.settle();
    EXPECT_THAT(service->taken(), ElementsAre("global-rotator"));
    manager->wake("tun0");
    clock.settle();
    EXPECT_THAT(service->taken(), ElementsAre("off"));
}

TEST_F(SdnManagerTest, ARotationIsCountedOnce) {
    TunnelIpRotatorEventsCounterListener listener(manager, sessionInfo, clock);
    manager->start("tun0");
    clock.advance(200s); // reported four times
    EXPECT_EQ(sessionInfo->vpnSessionInfo()->ipRotatorEventCount, 1);
    rerouted();
    clock.advance(60s);
    EXPECT_EQ(sessionInfo->vpnSessionInfo()->ipRotatorEventCount, 2);

    EXPECT_EQ(sessionInfo->vpnSessionInfo()->isIPRotatorAvailable, true);
    service->isDead = true;
    // A known rotator isn't believed in for ever: with requests that only fail, it becomes
    // unavailable within these 200 s.
    clock.advance(200s);
    EXPECT_EQ(sessionInfo->vpnSessionInfo()->isIPRotatorAvailable, false);
    // Lets the remaining work finish while the listener, a local of this test, is still there.
    manager->stop();
    clock.settle();
}
