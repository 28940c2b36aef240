/*
 * Plays a sender's loss recovery by hand: packets go out, acknowledgements come back, and the
 * clock jumps to the timer when a test wants it to fire. The fixture pops a number, registers the
 * packet and hears of its frame through OnAcked or OnLost, so two lists show what became of the
 * packets. SendMode tells what may leave next; its probe modes follow a fired timer. Tests of
 * application data drop the Initial and Handshake levels to get its timers going. The last two
 * tests build their own handler, one for a server and one with a trace recorder.
 */
#include "engine/quic/recovery/SentPacketHandler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// One connection's recovery on a clock of its own. Every packet carries one frame that names its number.
class SentPackets : public testing::Test, protected FrameHandler {
protected:
    static constexpr auto Initial = EncryptionLevel::Initial;
    static constexpr auto Handshake = EncryptionLevel::Handshake;
    static constexpr auto OneRTT = EncryptionLevel::OneRTT;

    PacketNumber send(EncryptionLevel level = OneRTT, ByteCount size = 1000) {
        PacketNumber number = handler.PopPacketNumber(level);
        Packet packet;
        packet.SendTime = now;
        packet.EncryptionLevel = level;
        packet.Length = size;
        packet.Frames.push_back({MaxDataFrame{number}, this});
        handler.SentPacket(number, ECN::Unsupported, std::move(packet));
        return number;
    }
    Result<bool> ack(std::vector<AckRange> ranges, EncryptionLevel level = OneRTT) {
        AckFrame frame;
        frame.AckRanges = std::move(ranges);
        return handler.ReceivedAck(frame, level, now);
    }
    void finishHandshake() {
        handler.DropPackets(Initial, now);
        handler.DropPackets(Handshake, now);
    }
    // Sends until only ACKs may leave. Pacing is waited out by moving the clock, so just the
    // congestion window ends the loop.
    void fillWindow(EncryptionLevel level) {
        for (auto mode = handler.SendMode(now); mode != SendMode::Ack; mode = handler.SendMode(now)) {
            if (mode == SendMode::PacingLimited)
                now = handler.TimeUntilSend();
            else
                send(level, 1280);
        }
    }
    // Moves the clock to the deadline first, since the handler judges by the time it's given. An
    // unset timer fails the check.
    void fireTimer() {
        now = handler.GetLossDetectionTimeout();
        ASSERT_TRUE(isSet(now));
        ASSERT_TRUE(handler.OnLossDetectionTimeout(now));
    }

    void OnAcked(const Frame& frame) override { acked.push_back(std::get<MaxDataFrame>(frame).MaximumData); }
    void OnLost(Frame&& frame) override { lost.push_back(std::get<MaxDataFrame>(frame).MaximumData); }

    Time now = noTime + 1h;
    std::vector<PacketNumber> acked, lost;
    RTTStats rtt;
    ConnectionStats stats;
    PacketNumber ignoredBelow = 0;
    SentPacketHandler handler{
        {.InitialMaxDatagramSize = 1280}, rtt, stats, [this](PacketNumber n) { ignoredBelow = n; }, Logger()};
};

} // namespace

TEST_F(SentPackets, LostByOrderThenByTime) {
    finishHandshake();
    Time sent = now;
    for (int i = 0; i < 3; ++i) send(); // 0 to 2 are never skipped
    PacketNumber last = send();
    now += 80ms;
    EXPECT_EQ(ack({{last, last}}), true);
    EXPECT_THAT(acked, ElementsAre(last));
    // Packet 0 is three packets behind the acknowledged one and is lost at once; 1 and 2 are
    // closer and wait for the timer.
    EXPECT_THAT(lost, ElementsAre(0));
    EXPECT_EQ(rtt.SmoothedRTT(), 80ms);

    // 9/8 of the 80 ms round trip, counted from the time of sending.
    EXPECT_EQ(handler.GetLossDetectionTimeout(), sent + 90ms);
    fireTimer();
    EXPECT_THAT(lost, ElementsAre(0, 1, 2));
    EXPECT_EQ(handler.GetLossDetectionTimeout(), noTime);
    EXPECT_EQ(stats.PacketsLost, 3U);
}

TEST_F(SentPackets, NumbersThatWereLeftOut) {
    finishHandshake();
    PacketNumber before = send();
    PacketNumber number = send();
    // Ends when a number jumps by two: before is then the last one ahead of the gap and number - 1
    // the one left out.
    for (; number == before + 1; number = send()) before = number;
    EXPECT_GE(number - 1, 3);
    EXPECT_LE(number - 1, 514);

    // They don't count as packets that overtook another one …
    PacketNumber last = send();
    // For example, with 11 left out, 10, 12 and 13 are sent. 13 - 10 = 3 would mean a loss, but
    // only two packets overtook 10.
    EXPECT_TRUE(ack({{last, last}}));
    EXPECT_THAT(lost, testing::Not(testing::Contains(before)));
    // … and nobody can have received them.
    auto result = ack({{before, last}});
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().as<TransportError>()->ErrorMessage,
              fmt::format("received an ACK for skipped packet number: {} (1-RTT)", number - 1));

    result = ack({{last + 1, last + 1}});
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().as<TransportError>()->ErrorCode, TransportErrorCode::PROTOCOL_VIOLATION);
    EXPECT_EQ(result.error().as<TransportError>()->ErrorMessage, "received ACK for an unsent packet");
}

TEST_F(SentPackets, ClientKeepsProbingUntilTheServerMaySend) {
    Time sent = now;
    send(Initial);
    EXPECT_EQ(handler.GetLossDetectionTimeout(), sent + 200ms);
    fireTimer();
    EXPECT_EQ(handler.SendMode(now), SendMode::PTOInitial);
    // Gives the frame of packet 0 back through OnLost to be sent again; the second call finds
    // nothing left.
    EXPECT_TRUE(handler.QueueProbePacket(Initial));
    EXPECT_FALSE(handler.QueueProbePacket(Initial));
    EXPECT_THAT(lost, ElementsAre(0));

    send(Initial);
    EXPECT_EQ(handler.GetLossDetectionTimeout(), now + 400ms);
    now += 50ms;
    EXPECT_TRUE(ack({{1, 1}}, Initial));

    // Nothing is in flight, but the server may be out of credit: probes go on, ever more slowly.
    Duration timeout = 2 * rtt.PTO(false);
    // An acknowledged Initial doesn't reset the doubling. The sample of 50 ms gives 50 + 4 × 25 =
    // 150 ms, so the waits run 300 ms, 600 ms and on up to 60 s.
    for (int i = 0; i < 12; ++i, timeout = std::min<Duration>(2 * timeout, 60s)) {
        EXPECT_EQ(handler.GetLossDetectionTimeout(), now + timeout);
        fireTimer();
        EXPECT_EQ(handler.SendMode(now), SendMode::PTOInitial);
    }
    EXPECT_EQ(timeout, 60s);
    handler.DropPackets(Initial, now);
    fireTimer();
    EXPECT_EQ(handler.SendMode(now), SendMode::PTOHandshake);

    // An answer at the Handshake level shows that the server has accepted the client's address, so
    // the probing ends.
    PacketNumber number = send(Handshake);
    EXPECT_TRUE(ack({{number, number}}, Handshake));
    EXPECT_EQ(handler.GetLossDetectionTimeout(), noTime);
    EXPECT_EQ(handler.SendMode(now), SendMode::Any);
}

TEST_F(SentPackets, ProbesForApplicationDataNeedAConfirmedHandshake) {
    rtt.SetMaxAckDelay(25ms);
    send(Handshake);
    EXPECT_TRUE(ack({{0, 0}}, Handshake));
    send();
    // The peer may not be able to read 1-RTT packets yet, so no timer runs until the Handshake
    // level is dropped.
    EXPECT_EQ(handler.GetLossDetectionTimeout(), noTime);
    finishHandshake();
    EXPECT_EQ(handler.GetLossDetectionTimeout(), now + 200ms);
    fireTimer();
    EXPECT_EQ(handler.SendMode(now), SendMode::PTOAppData);
    EXPECT_EQ(handler.PeekPacketNumber(OneRTT).Number, 2); // a gap asks for an ACK at once
    // A timeout allows two probes; after them the normal mode returns.
    send();
    EXPECT_EQ(handler.SendMode(now), SendMode::PTOAppData);
    send();
    EXPECT_EQ(handler.SendMode(now), SendMode::Any);
}

TEST_F(SentPackets, RetryStartsAgain) {
    send(Initial);
    send(Initial);
    now += 3ms;
    handler.ResetForRetry(now);
    EXPECT_THAT(lost, ElementsAre(0, 1));
    // Only 3 ms have passed since the first packet, but a sample from a retry is at least 5 ms.
    EXPECT_EQ(rtt.SmoothedRTT(), 5ms);
    EXPECT_EQ(handler.GetLossDetectionTimeout(), noTime);
    EXPECT_EQ(send(Initial), 2);
    EXPECT_TRUE(ack({{2, 2}}, Initial));
}

TEST_F(SentPackets, StopsAtTheCongestionWindow) {
    finishHandshake();
    fillWindow(OneRTT);
    EXPECT_EQ(stats.BytesSent, 32 * 1280U);
    EXPECT_TRUE(ack({{0, 0}}));
    now += 100ms;
    EXPECT_EQ(handler.SendMode(now), SendMode::Any);
}

TEST_F(SentPackets, RefusedEarlyDataFreesTheWindow) {
    fillWindow(EncryptionLevel::ZeroRTT);
    now += 100ms;
    // Dropping 0-RTT takes its bytes out of flight without calling OnAcked or OnLost.
    handler.DropPackets(EncryptionLevel::ZeroRTT, now);
    EXPECT_EQ(handler.SendMode(now), SendMode::Any);
    PacketNumber last = send();
    // Packet 0 belonged to the refused data; its acknowledgement is accepted but has no effect.
    EXPECT_EQ(ack({{last, last}, {0, 0}}), true);
    EXPECT_THAT(acked, ElementsAre(last));
    EXPECT_THAT(lost, IsEmpty());
}

TEST_F(SentPackets, ProbesOfThePathAndItsSize) {
    finishHandshake();
    auto sendProbe = [&](bool ofPath) {
        PacketNumber number = handler.PopPacketNumber(OneRTT);
        Packet packet;
        packet.SendTime = now;
        packet.EncryptionLevel = OneRTT;
        packet.Length = 1400;
        packet.Frames.push_back({MaxDataFrame{number}, this});
        (ofPath ? packet.IsPathProbePacket : packet.IsPathMTUProbePacket) = true;
        handler.SentPacket(number, ECN::Unsupported, std::move(packet));
    };
    sendProbe(true);  // 0
    sendProbe(true);  // 1
    sendProbe(false); // 2
    PacketNumber last = send();
    EXPECT_TRUE(ack({{last, last}, {0, 0}}));
    EXPECT_THAT(acked, ElementsAre(0, last));

    Time sent = now;
    // The size probe goes first, by the usual loss timer; path probe 1 is given a full second.
    fireTimer();
    EXPECT_THAT(lost, ElementsAre(2));
    EXPECT_EQ(stats.PacketsLost, 0U); // too large isn't congestion
    fireTimer();
    EXPECT_EQ(now, sent + 1s);
    EXPECT_THAT(lost, ElementsAre(2, 1));

    send();
    lost.clear();
    // What was in flight on the old path is handed back as lost, and its round-trip times don't
    // apply to the new one.
    handler.MigratedPath(now, 1280);
    EXPECT_EQ(lost.size(), 1U);
    EXPECT_FALSE(rtt.HasMeasurement());
}

TEST(SentPacketsOfAServer, WaitForTheClientsAddress) {
    Time now = noTime + 1h;
    RTTStats rtt;
    ConnectionStats stats;
    SentPacketHandler handler({.InitialMaxDatagramSize = 1280, .Perspective = Perspective::Server}, rtt, stats, {},
                              Logger());
    EXPECT_EQ(handler.SendMode(now), SendMode::None);
    // Before the client's address is proven, a server may send three times what it received: 400
    // bytes allow the 1200 sent below.
    handler.ReceivedBytes(400, now);
    EXPECT_EQ(handler.SendMode(now), SendMode::Any);
    Packet packet{.SendTime = now, .Frames = {{PingFrame{}}}, .Length = 1200};
    handler.SentPacket(handler.PopPacketNumber(EncryptionLevel::Initial), ECN::Unsupported, std::move(packet));
    EXPECT_EQ(handler.SendMode(now), SendMode::None);
    // A probe couldn't leave anyway, so no timer runs.
    EXPECT_EQ(handler.GetLossDetectionTimeout(), noTime);
    // A Handshake packet proves that the client received the server's answer at its address, so
    // the limit is lifted and the timer starts.
    handler.ReceivedPacket(EncryptionLevel::Handshake, now);
    EXPECT_EQ(handler.SendMode(now), SendMode::Any);
    EXPECT_EQ(handler.GetLossDetectionTimeout(), now + 200ms);
}

TEST(SentPacketsTrace, TellsTheStoryOfALoss) {
    struct Keeper final : Recorder {
        std::vector<std::string> events;
        void RecordEvent(const TraceEvent& event) override {
            // Keeps the part after the colon; a name without one stays whole, as npos + 1 is 0.
            std::string text(event.Name().substr(event.Name().find(':') + 1));
            if (auto* timer = event.as<trace::LossTimerUpdated>())
                text += fmt::format(" {} {}", timer->Type, timer->TimerType);
            if (auto* lost = event.as<trace::PacketLost>())
                text += fmt::format(" {} {}", lost->Header.PacketNumber, lost->Trigger);
            if (auto* late = event.as<trace::SpuriousLoss>())
                text += fmt::format(" {} by {}", late->PacketNumber, late->Reordering);
            if (!event.as<trace::MetricsUpdated>()) events.push_back(std::move(text));
        }
        void Close() override {}
    } keeper;
    Time now = noTime + 1h;
    RTTStats rtt;
    ConnectionStats stats;
    SentPacketHandler handler({.InitialMaxDatagramSize = 1280, .Recorder = &keeper}, rtt, stats, [](auto) {}, Logger());
    handler.DropPackets(EncryptionLevel::Handshake, now);
    for (PacketNumber number = 0; number < 4; ++number) {
        PacketNumber popped = handler.PopPacketNumber(EncryptionLevel::OneRTT);
        handler.SentPacket(
            popped, ECN::Unsupported,
            {.SendTime = now, .Frames = {{PingFrame{}}}, .Length = 100, .EncryptionLevel = EncryptionLevel::OneRTT});
    }
    PacketNumber last = handler.PeekPacketNumber(EncryptionLevel::OneRTT).Number - 1;
    now += 10ms;
    EXPECT_TRUE(handler.ReceivedAck({.AckRanges = {{last, last}}}, EncryptionLevel::OneRTT, now));
    // Packet 0 turns up after it was declared lost, which is reported as spurious. Packet 2 was
    // sent at the same moment as 1, so the timer keeps its time and no further event follows.
    EXPECT_TRUE(handler.ReceivedAck({.AckRanges = {{last, last}, {0, 1}}}, EncryptionLevel::OneRTT, now));
    EXPECT_THAT(keeper.events, ElementsAre("congestion_state_updated", "loss_timer_updated set pto",
                                           "packet_lost 0 reordering_threshold", "congestion_state_updated",
                                           "loss_timer_updated set ack", "spurious_loss 0 by 3"));
}
