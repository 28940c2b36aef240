/*
 * Checks how the manager keeps the counters of a session: when they reach the store, whose record
 * wins there, and how times and bytes add up. Counts are made in memory and may reach the store
 * later, so a test looks at the manager for the totals and at the preferences for what was saved.
 * The virtual clock brings on the saves and makes the durations exact.
 */
#include "PacketTunnel_Tellun/TunnelVpnSessionInfoManager.h"
#include "clock/VirtualClock.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace std::chrono_literals;

namespace {

struct SessionInfoTest : testing::Test {
    SessionInfoTest() { preferences.clear(); }
    static std::shared_ptr<VpnSessionInfo> session(const std::string& id) {
        return std::make_shared<VpnSessionInfo>(id, KRVPNProtocol::tellun, TransportProtocol::udp, false,
                                                DARESettings{});
    }
    platform::VirtualClock clock;
    TunnelPreferences preferences;
    TunnelVpnSessionInfoManager manager{clock};
};

} // namespace

TEST_F(SessionInfoTest, NeverOverwritesALaterSession) {
    manager.setVpnSessionInfo(session("first"), std::source_location::current());
    // Counted in memory at first; the store still shows 0 until the save that falls within the 15
    // s.
    manager.wireguardHandshakeFail();
    EXPECT_EQ(preferences.vpnSessionInfo.get()->wireguardHandshakeFailCount, 0);
    clock.advance(15s); // the next save
    EXPECT_EQ(preferences.vpnSessionInfo.get()->wireguardHandshakeFailCount, 1);

    preferences.vpnSessionInfo.set(session("second")); // by the application
    // The success belongs to the session that the manager still holds. Saving it now would replace
    // the application's record, and counting it there would credit the wrong session.
    manager.selfHealingSuccessful();
    EXPECT_EQ(preferences.vpnSessionInfo.get()->id(), "second");
    EXPECT_EQ(preferences.vpnSessionInfo.get()->successSelfHealCount, 0);
    manager.startTunnel("an attempt of the application's"); // from here on its record counts
    EXPECT_EQ(preferences.vpnSessionInfo.get()->startTunnelCount, 1);
}

TEST_F(SessionInfoTest, TellsTimeAwakeFromTimeAsleep) {
    manager.setVpnSessionInfo(session("id"), std::source_location::current());
    manager.startTunnel(std::nullopt);
    manager.vpnConnected(std::nullopt);
    // 100 s before the sleep and 10 s after the wake make 110 s awake; the 1000 s between them are
    // sleep.
    clock.advance(100s);
    manager.sleep();
    clock.advance(1000s);
    manager.wake();
    clock.advance(10s);
    manager.stopTunnel(1);
    EXPECT_EQ(manager.vpnSessionInfo()->totalActiveSessionTime, 110);
    EXPECT_EQ(manager.vpnSessionInfo()->totalSleepSessionTime, 1000);
}

TEST_F(SessionInfoTest, CountsBytesOverRestartedCounters) {
    manager.setVpnSessionInfo(session("id"), std::source_location::current());
    TunnelTransferredData data;
    // A falling counter means that it began again at 0, so its whole value is new: 100, then 50
    // more, then 20 make 170.
    for (const std::uint64_t bytes : {100, 150, 20}) {
        data.txData = bytes;
        manager.updateTransferredData(data);
    }
    EXPECT_EQ(manager.vpnSessionInfo()->bytesSent, 170);
}
