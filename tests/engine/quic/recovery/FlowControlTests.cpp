/*
 * Follows byte offsets through the flow controllers of a stream and of the connection around it.
 * Both keep a receive limit that moves on as data is read and a send limit that the peer raises.
 * The stream passes what it receives, reads and sends on to its connection, so one call on a
 * stream can change both. The last test checks the errors for a peer that breaks a limit or a
 * final size.
 */
#include "engine/quic/recovery/FlowController.h"

#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {

constexpr Time start = noTime + 1h;

class FlowControl : public testing::Test {
protected:
    // With 10 ms per round trip, the 4 round trips that decide on growth last 40 ms.
    FlowControl() { rtt.UpdateRTT(10ms, 0ms); }

    RTTStats rtt;
    ConnectionFlowController connection{1000, 3000, {}, rtt, Logger()};
    StreamFlowController stream{4, connection, 100, 1000, 1000, rtt, Logger()};
};

} // namespace

TEST_F(FlowControl, ReceiveWindowMovesOnAndGrows) {
    ASSERT_TRUE(stream.UpdateHighestReceived(100, false, start));
    EXPECT_FALSE(stream.AddBytesRead(24).stream);
    EXPECT_EQ(stream.GetWindowUpdate(start), 0);
    // An update is due once a quarter of the window is read: 25 of 100. The new limit is 25 + 100.
    EXPECT_TRUE(stream.AddBytesRead(1).stream);
    EXPECT_EQ(stream.GetWindowUpdate(start), 125);

    // The rest of the window within 4 round trips: it doubles, and the connection's keeps up.
    stream.AddBytesRead(75);
    // All 100 bytes were read within 39 ms, so the window becomes 200 and the limit 100 + 200.
    EXPECT_EQ(stream.GetWindowUpdate(start + 39ms), 300);
    // Slowly: it stays.
    ASSERT_TRUE(stream.UpdateHighestReceived(300, false, start + 40ms));
    stream.AddBytesRead(200);
    EXPECT_EQ(stream.GetWindowUpdate(start + 10s), 500);

    // With the final size known, the peer needs no more credit.
    ASSERT_TRUE(stream.UpdateHighestReceived(400, true, start + 10s));
    EXPECT_FALSE(stream.AddBytesRead(100).stream);
    EXPECT_EQ(stream.GetWindowUpdate(start + 10s), 0);
}

TEST_F(FlowControl, ConnectionWindowGrowsWithItsStreams) {
    StreamFlowController large(8, connection, 900, 2000, 0, rtt, Logger());
    ASSERT_TRUE(large.UpdateHighestReceived(900, false, start));
    EXPECT_TRUE(large.AddBytesRead(900).connection);
    // This call has to come first: doubling the stream's window to 1800 raises the connection's to
    // 1.5 times that, 2700.
    EXPECT_EQ(large.GetWindowUpdate(start), 900 + 1800);
    EXPECT_EQ(connection.GetWindowUpdate(start), 900 + 2700);
}

TEST_F(FlowControl, AbandonedDataIsGivenBack) {
    ASSERT_TRUE(stream.UpdateHighestReceived(100, false, start));
    stream.AddBytesRead(10);
    // The 90 unread bytes count as read for the connection, or its credit would leak: 10 + 90 =
    // 100.
    stream.Abandon();
    stream.Abandon();
    EXPECT_EQ(connection.GetWindowUpdate(start), 0);
    EXPECT_TRUE(connection.AddBytesRead(150)); // 250 of 1000
}

TEST_F(FlowControl, SendWindow) {
    connection.UpdateSendWindow(500);
    EXPECT_EQ(stream.SendWindowSize(), 500);
    stream.AddBytesSent(500);
    EXPECT_FALSE(stream.IsNewlyBlocked());
    EXPECT_EQ(connection.IsNewlyBlocked(), 500);
    // A limit is reported once, until it is raised.
    EXPECT_EQ(connection.IsNewlyBlocked(), std::nullopt);
    EXPECT_FALSE(connection.UpdateSendWindow(400));
    EXPECT_TRUE(connection.UpdateSendWindow(2000));
    stream.AddBytesSent(stream.SendWindowSize());
    EXPECT_TRUE(stream.IsNewlyBlocked());
    EXPECT_FALSE(stream.IsNewlyBlocked());
    EXPECT_EQ(connection.SendWindowSize(), 1000);

    EXPECT_TRUE(connection.Reset()); // early data was refused
    EXPECT_EQ(connection.SendWindowSize(), 0);
    // A reset is possible only while nothing has been received.
    ASSERT_TRUE(stream.UpdateHighestReceived(1, false, start));
    EXPECT_FALSE(connection.Reset());
}

TEST_F(FlowControl, ViolationsByThePeer) {
    struct Update {
        ByteCount offset;
        bool final;
    };
    using enum TransportErrorCode;
    struct Case {
        std::vector<Update> accepted;
        Update refused;
        TransportErrorCode code;
        std::string message;
    };
    // Offset 30 after a final size of 60 is late data, and 60 may be repeated; only a different
    // end or data beyond it is an error.
    const Case cases[] = {
        {{{60, false}},
         {50, true},
         FINAL_SIZE_ERROR,
         "received final offset 50 for stream 4, but already received offset 60 before"},
        {{{60, true}, {30, false}, {60, true}},
         {61, false},
         FINAL_SIZE_ERROR,
         "received offset 61 for stream 4, but final offset was already received at 60"},
        {{{60, true}},
         {50, true},
         FINAL_SIZE_ERROR,
         "received inconsistent final offset for stream 4 (old: 60, new: 50 bytes)"},
        {{{100, false}}, {101, false}, FLOW_CONTROL_ERROR, "received 101 bytes on stream 4, allowed 100 bytes"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.message);
        ConnectionFlowController ownConnection(1000, 1000, {}, rtt, Logger());
        StreamFlowController own(4, ownConnection, 100, 100, 0, rtt, Logger());
        for (Update u : c.accepted) EXPECT_TRUE(own.UpdateHighestReceived(u.offset, u.final, start));
        auto result = own.UpdateHighestReceived(c.refused.offset, c.refused.final, start);
        ASSERT_FALSE(result);
        const auto* error = result.error().as<TransportError>();
        ASSERT_TRUE(error);
        EXPECT_EQ(error->ErrorCode, c.code);
        EXPECT_EQ(error->ErrorMessage, c.message);
    }

    // 51 fits the stream's 100, so the connection's limit is the one that trips.
    ConnectionFlowController small(50, 50, {}, rtt, Logger());
    StreamFlowController own(4, small, 100, 100, 0, rtt, Logger());
    auto result = own.UpdateHighestReceived(51, false, start);
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().as<TransportError>()->ErrorMessage,
              "received 51 bytes for the connection, allowed 50 bytes");
}
