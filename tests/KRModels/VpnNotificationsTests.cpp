/*
 * Checks that a posted VPNConnectionNotification answers with the connection's current status, not
 * one copied when it was posted.
 */
#include "KRModels/connection/VpnNotifications.h"

#include "platform/NotificationCenter.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::tunnel::VpnStatus;

TEST(VpnNotificationsTest, ObserversSeeTheConnectionAsItIs) {
    struct Connection : platform::tunnel::VpnConnection {
        VpnStatus now = VpnStatus::connecting;
        VpnStatus status() const override { return now; }
    };
    auto connection = std::make_shared<Connection>();
    platform::NotificationCenter center;
    std::optional<VPNConnectionNotification> seen;
    auto observer = center.observe("name", [&](const platform::Notification& notification) {
        seen = std::any_cast<VPNConnectionNotification>(notification.object);
    });
    center.post("name", VPNConnectionNotification{connection, KRVPNProtocol::tellun, KRVPNTransportLayer::udp, 2433});
    // Checked right after the post, so the observer has to have run before post returns.
    ASSERT_TRUE(seen);
    // Changed only after delivery: a copied status would still read connecting.
    connection->now = VpnStatus::connected;
    EXPECT_EQ(seen->status(), VpnStatus::connected);
}
