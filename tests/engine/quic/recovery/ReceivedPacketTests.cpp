/*
 * Checks which received packet numbers are acknowledged and when, on a clock that moves only by
 * hand. The tests report packets to one handler, then ask for an ACK frame or the alarm; a
 * returned frame uses up the pending acknowledgement and its alarm.
 */
#include "engine/quic/recovery/ReceivedPacketHandler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class ReceivedPackets : public testing::Test {
protected:
    static constexpr auto OneRTT = EncryptionLevel::OneRTT;

    // False means that the handler refused the packet, for instance as a duplicate.
    bool receive(PacketNumber number, ECN ecn = ECN::NotECT, bool ackEliciting = true) {
        return handler.ReceivedPacket(number, ecn, OneRTT, now, ackEliciting).has_value();
    }
    // Asks only for an ACK that is due; with false as the last argument it may come early.
    const AckFrame* queuedAck() { return handler.GetAckFrame(OneRTT, now, true); }

    Time now = noTime + 1h;
    ReceivedPacketHandler handler{Logger()};
};

} // namespace

TEST_F(ReceivedPackets, AckWaitsForASecondPacketOrTheTimer) {
    // A packet that asks for no ACK doesn't get one, even on request.
    receive(0, ECN::NotECT, false);
    EXPECT_EQ(handler.GetAlarmTimeout(), noTime);
    EXPECT_EQ(handler.GetAckFrame(OneRTT, now, false), nullptr);

    receive(1);
    EXPECT_EQ(queuedAck(), nullptr);
    EXPECT_EQ(handler.GetAlarmTimeout(), now + 25ms);
    now += 25ms;
    const AckFrame* ack = queuedAck();
    ASSERT_TRUE(ack);
    EXPECT_THAT(ack->AckRanges, ElementsAre(AckRange{0, 1}));
    EXPECT_EQ(ack->DelayTime, 25ms);
    EXPECT_EQ(handler.GetAlarmTimeout(), noTime);

    receive(2);
    receive(3);
    EXPECT_TRUE(queuedAck());
}

TEST_F(ReceivedPackets, AckLeavesAtOnceWhenOrderOrCongestionDemandsIt) {
    receive(0);
    receive(1);
    ASSERT_TRUE(queuedAck());

    receive(3); // 2 is missing
    const AckFrame* ack = queuedAck();
    ASSERT_TRUE(ack);
    EXPECT_THAT(ack->AckRanges, ElementsAre(AckRange{3, 3}, AckRange{0, 1}));
    receive(2); // and comes late
    ack = queuedAck();
    ASSERT_TRUE(ack);
    EXPECT_THAT(ack->AckRanges, ElementsAre(AckRange{0, 3}));

    receive(4, ECN::CE);
    ack = queuedAck();
    ASSERT_TRUE(ack);
    EXPECT_EQ(ack->ECNCE, 1U);
}

TEST_F(ReceivedPackets, OldOnesAreForgotten) {
    // 64 ranges are kept, so the oldest, packet 0, drops out.
    for (PacketNumber number = 0; number < 130; number += 2) receive(number); // 65 ranges
    EXPECT_FALSE(handler.IsPotentiallyDuplicate(0, OneRTT));
    EXPECT_TRUE(handler.IsPotentiallyDuplicate(2, OneRTT));
    EXPECT_FALSE(receive(2));

    handler.IgnorePacketsBelow(125);
    // 123 never came, but numbers below the bound count as seen.
    EXPECT_TRUE(handler.IsPotentiallyDuplicate(123, OneRTT));
    EXPECT_THAT(handler.GetAckFrame(OneRTT, now, false)->AckRanges,
                ElementsAre(AckRange{128, 128}, AckRange{126, 126}));
}

TEST_F(ReceivedPackets, NothingIsLeftToAcknowledge) {
    receive(5);
    ASSERT_TRUE(handler.GetAckFrame(OneRTT, now, false));
    receive(3); // says that the ACK for 5 has arrived, although it's numbered lower
    handler.IgnorePacketsBelow(6);
    // The ACK that packet 3 asked for must go along with the forgotten numbers, and so must its
    // alarm.
    EXPECT_EQ(handler.GetAckFrame(OneRTT, now + 1s, true), nullptr);
    EXPECT_EQ(handler.GetAlarmTimeout(), noTime);
}

TEST_F(ReceivedPackets, EarlyDataComesBeforeOneRTT) {
    receive(5);
    // Both levels share one number space, and a client stops sending 0-RTT once it uses 1-RTT, so
    // 7 after 5 breaks the order while 3 is merely late.
    EXPECT_FALSE(handler.ReceivedPacket(7, ECN::NotECT, EncryptionLevel::ZeroRTT, now, true));
    EXPECT_TRUE(handler.ReceivedPacket(3, ECN::NotECT, EncryptionLevel::ZeroRTT, now, true));
}
