/*
 * Keeps a TCP download running through the tunnel while something beneath it changes: the client's
 * address, the server or the session key. The order matters: connect, start the `Download`, make
 * the change, then call `finish`, whose text is empty only if no transfer broke.
 */
#include "Network.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;

TEST(TrafficTest, ADownloadGoesOnWhenTheClientsAddressChanges) {
    RIG_OR_SKIP();
    for (const unsigned ports : {1u, 3u}) {
        SCOPED_TRACE(ports);
        Network network(ports);
        ConnectOptions options = network.options();
        if (ports == 1) options.server_conn_cb = nullptr; // nothing is to be done for its sockets
        ASSERT_EQ(network.connect(options), 1);
        EXPECT_EQ(network.transferBothWays(), "");

        const Download download(network);
        // The client has no outside address between these two lines, so the old path is really
        // gone before the new one exists.
        network.client.ip("address del 10.1.0.2/24 dev eth0");
        network.client.ip("address add 10.1.0.3/24 dev eth0");
        EXPECT_EQ(network.host([&] { return VPNClientReconnect({}, false, &network.response); }), 1);
        EXPECT_EQ(download.finish(), "");
        EXPECT_EQ(network.disconnect(), 1);
    }
}

TEST(TrafficTest, ADownloadGoesOnThroughAnotherServer) {
    RIG_OR_SKIP();
    Network network;
    const auto other = network.startPeer("10.1.0.9", "10.9.0.1/24", 1);
    ASSERT_EQ(network.connect(), 1);
    EXPECT_EQ(network.response.tun_mtu, 1364);
    EXPECT_EQ(network.transferBothWays(), "");

    const Download download(network);
    ASSERT_TRUE(network.peer->listen(peer::TransportType::tcp17000, false));
    // Packets for the client now leave through the second server's device, yet still come from
    // 10.8.0.1. Both ends of the TCP connection keep their addresses, without which the download
    // would break.
    network.server.ip("route add 10.8.0.2 dev tun9 src 10.8.0.1");
    DynamicConnectionOptions change{};
    change.server_address = "10.1.0.9";
    change.link_mtu = 1500;
    EXPECT_EQ(network.host([&] { return VPNClientReconnect(change, false, &network.response); }), 2);
    // Both sizes lie 76 below the link's: 1440 gave 1364, and 1500 gives 1424.
    EXPECT_EQ(network.response.tun_mtu, 1424);
    // The device was made for 1364, and the test itself has to raise it to the size reported.
    network.client.ip("link set tun0 mtu 1424");
    EXPECT_EQ(download.finish(), "");
    EXPECT_EQ(network.transferBothWays(), ""); // in larger packets
    EXPECT_EQ(network.disconnect(), 1);
}

TEST(TrafficTest, ADownloadGoesOnUnderANewKey) {
    RIG_OR_SKIP();
    Network network;
    ASSERT_TRUE(network.peer->sessionSettings.change(R"({"rekeyIntervalSeconds":1,"rekeyGracePeriod":9000})"));
    network.host([&] {
        HastyClient hasty(network.options());
        EXPECT_EQ(network.transferBothWays(), "");
        const Download download(network);
        for (int i = 0; i < 5; ++i) {
            hasty.clock.advance(60s);
            // Waiting for each rekey before the next leap makes the five happen one after another
            // under the same download.
            EXPECT_EQ(event(EngineEventRekeySuccess), "");
        }
        EXPECT_EQ(download.finish(), "");
    });
}
