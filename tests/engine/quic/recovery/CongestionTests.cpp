/*
 * Recomputes round-trip, window and pacing arithmetic with fixed times and packet numbers.
 * RTTStats feeds CubicSender, which turns samples, acknowledgements and losses into a window and a
 * send time; the fixture keeps one of each, so a step builds on the state left by the one before.
 * The cubic curve is checked alone against its closed formula.
 */
#include "engine/quic/recovery/CubicSender.h"

#include <cmath>
#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;

namespace {
constexpr ByteCount packet = 1280;
constexpr Time start = noTime + 1h;
} // namespace

TEST(RTTStats, SamplesAndProbeTimeout) {
    RTTStats rtt;
    EXPECT_EQ(rtt.PTO(true), 200ms);

    rtt.UpdateRTT(50ms, 10ms); // the correction would fall below the minimum
    EXPECT_EQ(rtt.MinRTT(), 50ms);
    EXPECT_EQ(rtt.LatestRTT(), 50ms);
    EXPECT_EQ(rtt.SmoothedRTT(), 50ms);
    EXPECT_EQ(rtt.MeanDeviation(), 25ms);

    // 80 - 20 = 60 ms stays above the minimum, so the delay is taken off. Smoothed: 7/8 of 50 plus
    // 1/8 of 60 = 51.25. Deviation: 3/4 of 25 plus 1/4 of |50 - 60| = 21.25.
    rtt.UpdateRTT(80ms, 20ms);
    EXPECT_EQ(rtt.LatestRTT(), 60ms);
    EXPECT_EQ(rtt.SmoothedRTT(), 51250us);
    EXPECT_EQ(rtt.MeanDeviation(), 21250us);

    rtt.UpdateRTT(0ms, 0ms);
    EXPECT_EQ(rtt.LatestRTT(), 60ms);
    rtt.SetMaxAckDelay(25ms);
    // The smoothed time, four deviations (4 × 21.25 = 85 ms) and the peer's delay.
    EXPECT_EQ(rtt.PTO(true), 51250us + 85ms + 25ms);
}

class Congestion : public testing::Test {
protected:
    /// Sends as much as the window takes and acknowledges `count` packets of it.
    void ackPackets(int count) {
        // Taken once and passed with each packet, so the sender sees a window in full use; an
        // unused one doesn't grow.
        ByteCount inFlight = sender.GetCongestionWindow();
        for (int i = 0; i < count; ++i) {
            sender.OnPacketSent(start, ++sent, packet, true);
            sender.OnPacketAcked(sent, packet, inFlight, start);
        }
    }

    RTTStats rtt;
    ConnectionStats stats;
    CubicSender sender{rtt, stats, CubicSender::Growth::NewReno, packet};
    PacketNumber sent = 0;
};

TEST_F(Congestion, NewRenoWindow) {
    EXPECT_EQ(sender.GetCongestionWindow(), 32 * packet);
    ackPackets(8);
    EXPECT_EQ(sender.GetCongestionWindow(), 40 * packet);

    // An idle connection learns nothing about the network.
    sender.OnPacketAcked(sent, packet, packet, start);
    EXPECT_EQ(sender.GetCongestionWindow(), 40 * packet);

    // Several losses of one round trip cut the window once.
    sender.OnCongestionEvent(sent - 1, packet);
    sender.OnCongestionEvent(sent, packet);
    // 40 × 0.7 = 28. The second lost packet was sent before the cut, so it raises only the
    // counter.
    EXPECT_EQ(sender.GetCongestionWindow(), 28 * packet);
    EXPECT_EQ(stats.PacketsLost, 2U);
    sender.OnPacketAcked(sent, packet, 28 * packet, start);
    EXPECT_TRUE(sender.InRecovery());
    EXPECT_EQ(sender.GetCongestionWindow(), 28 * packet);

    // Past slow start, it takes a whole window of acknowledged packets, here 28, to gain one.
    ackPackets(27);
    EXPECT_EQ(sender.GetCongestionWindow(), 28 * packet);
    ackPackets(1);
    EXPECT_EQ(sender.GetCongestionWindow(), 29 * packet);

    for (int i = 0; i < 20; ++i) {
        ackPackets(1);
        sender.OnCongestionEvent(sent, packet);
    }
    // Repeated cuts end at a floor of two packets, which moves with the datagram size.
    EXPECT_EQ(sender.GetCongestionWindow(), 2 * packet);
    sender.SetMaxDatagramSize(1400);
    EXPECT_EQ(sender.GetCongestionWindow(), 2 * 1400);
    EXPECT_THROW(sender.SetMaxDatagramSize(1300), InternalFault);
}

TEST_F(Congestion, SlowStartEndsWhenTheRoundTripGrows) {
    auto round = [&](Duration time) {
        for (int i = 0; i < 8; ++i) {
            rtt.UpdateRTT(time, 0ms);
            sender.MaybeExitSlowStart();
        }
        ackPackets(2); // the first one ends the round
    };
    round(20ms);
    round(24ms);
    EXPECT_TRUE(sender.InSlowStart());
    round(25ms); // above the minimum by more than 4 ms
    EXPECT_FALSE(sender.InSlowStart());
}

TEST_F(Congestion, Pacing) {
    EXPECT_EQ(sender.TimeUntilSend(), noTime);
    for (int i = 0; i < 10; ++i) {
        EXPECT_TRUE(sender.HasPacingBudget(start));
        sender.OnPacketSent(start, i, packet, true);
    }
    // 40,960 bytes in 100 ms, and a quarter more: 512,000 bytes a second.
    EXPECT_FALSE(sender.HasPacingBudget(start + 2499us));
    // The burst allowance is gone after 10 packets; the next 1280 bytes take 1280 / 512,000 s =
    // 2.5 ms.
    EXPECT_EQ(sender.TimeUntilSend(), start + 2500us);
    EXPECT_TRUE(sender.HasPacingBudget(start + 2500us));

    // The rate alone would give 0.25 ms.
    rtt.UpdateRTT(10ms, 0ms); // ten times as fast: never less than 1 ms
    EXPECT_EQ(sender.TimeUntilSend(), start + 1ms);
}

TEST(CubicCurve, FollowsItsFormula) {
    Cubic cubic;
    ByteCount window = cubic.CongestionWindowAfterPacketLoss(200 * packet);
    EXPECT_NEAR(static_cast<double>(window), 140 * packet, 1);

    // Seconds until the curve is back at its old maximum: the cube root of 150, about 5.3. At
    // second 0 the formula gives 200 - 60 = 140.
    double timeToMaximum = std::cbrt(60 / 0.4);
    for (int second = 0; second <= 40; ++second) {
        window = cubic.CongestionWindowAfterAck(window, window, 0ms, start + std::chrono::seconds(second));
        double expected = 200 + 0.4 * std::pow(second - timeToMaximum, 3);
        EXPECT_NEAR(static_cast<double>(window) / packet, expected, 0.01 * expected) << second;
    }
}
