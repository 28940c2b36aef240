/*
 * Tests three parts that a connection keeps for its paths: the search for the largest packet size,
 * the peer's connection IDs that we send to, and our own IDs that we issue. Each runs alone on a
 * clock passed in as a value. Callbacks and small registries record the frames, tokens and IDs
 * they hand out, and the order of those records is part of what is checked. The steps within a
 * test build on each other, so moving one changes the results after it.
 */
#include "engine/quic/conn/ConnIDGenerator.h"
#include "engine/quic/conn/ConnIDManager.h"
#include "engine/quic/conn/MtuDiscoverer.h"

#include <gmock/gmock.h>
#include <set>

using namespace engine::quic;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

// ID and token are made of the sequence number: newID(5) has the ID "05" and a token that starts
// with 5. It must fit into a byte to stay unique.
NewConnectionIDFrame newID(std::uint64_t sequence, std::uint64_t retirePriorTo = 0) {
    const auto byte = static_cast<std::uint8_t>(sequence);
    return {sequence, retirePriorTo, ConnectionID(Bytes{byte}), {byte}};
}

} // namespace

TEST(MtuDiscovererTest, AnsweredAndLostProbesNarrowTheSearch) {
    RTTStats rtt;
    struct Updates final : Recorder {
        std::vector<std::pair<ByteCount, bool>> sizes;
        void RecordEvent(const TraceEvent& event) override {
            const auto& update = *event.as<trace::MTUUpdated>();
            sizes.emplace_back(update.Value, update.Done);
        }
        void Close() override {}
    } updates;
    MtuDiscoverer finder(rtt, 1280, 1452, &updates);
    Time now = Time(1h);
    EXPECT_FALSE(finder.ShouldSendProbe(now)) << "not started";
    finder.Start(now);
    std::vector<ByteCount> sizes;
    std::optional<SentFrame> stale;
    for (bool arrives : {false, true, true, true, true}) {
        // A probe is due 500ms after the start or after the last probe, and not a millisecond
        // sooner.
        EXPECT_FALSE(finder.ShouldSendProbe(now + 499ms));
        now += 500ms;
        if (!finder.ShouldSendProbe(now)) break;
        auto probe = finder.GetPing(now);
        EXPECT_FALSE(finder.ShouldSendProbe(now + 10s)) << "one at a time";
        sizes.push_back(probe.size);
        if (arrives)
            probe.ping.handler->OnAcked(probe.ping.frame);
        else
            probe.ping.handler->OnLost(Frame(probe.ping.frame));
        // Keeps the last probe, whose answer is replayed after the reset below.
        stale = probe.ping;
    }
    // Each probe is a midpoint: (1280 + 1452) / 2 = 1366. That one is lost, so (1280 + 1366) / 2 =
    // 1323 follows. When it arrives, the search reaches up to 1452 again, as one loss does not
    // prove a size too large: 1387, 1419, 1435. With 17 bytes left, it is done.
    EXPECT_THAT(sizes, ElementsAre(1366, 1323, 1387, 1419, 1435));
    EXPECT_EQ(finder.CurrentSize(), 1435);
    EXPECT_EQ(updates.sizes.back(), std::pair(ByteCount(1435), true));
    finder.Reset(now, 1200, 1300);
    // An answer to a probe from before the reset must not raise the size, or packets of 1435 bytes
    // would go out on a path limited to 1300.
    stale->handler->OnAcked(stale->frame);
    EXPECT_EQ(finder.CurrentSize(), 1200) << "that was another path";
}

TEST(ConnIDManagerTest, UsesRetiresAndRefusesIDs) {
    std::vector<std::uint64_t> retired;
    struct Tokens : ConnIDRegistry {
        std::set<StatelessResetToken> known;
        void AddResetToken(const StatelessResetToken& token) override { known.insert(token); }
        void RemoveResetToken(const StatelessResetToken& token) override { known.erase(token); }
    };
    const auto tokens = std::make_shared<Tokens>();
    ConnIDManager manager(ConnectionID(Bytes{0xff}), tokens, [&](Frame frame) {
        retired.push_back(std::get<RetireConnectionIDFrame>(frame).SequenceNumber);
    });
    auto current = [&] { return manager.Get().String(); };
    // The IDs come out of order and one comes twice, which is no error, as frames may be sent
    // again.
    ASSERT_TRUE(manager.Add(newID(2)));
    ASSERT_TRUE(manager.Add(newID(1)));
    ASSERT_TRUE(manager.Add(newID(1))) << "sent again";
    EXPECT_EQ(current(), "ff");
    // Until the handshake is complete the first ID stays in use. Then the lowest number waiting
    // takes over and 0 is retired; asking again changes nothing.
    manager.SetHandshakeComplete();
    EXPECT_EQ(current(), "01");
    EXPECT_EQ(current(), "01");
    EXPECT_THAT(retired, ElementsAre(0));
    EXPECT_TRUE(manager.IsActiveResetToken(newID(1).StatelessResetToken));

    auto conflicting = newID(2);
    conflicting.ConnectionID = ConnectionID(Bytes{7});
    EXPECT_EQ(manager.Add(conflicting).error().text(), "received conflicting connection IDs for sequence number 2");
    // Everything below 3 has to go: 2, still waiting, is retired first, then 1, which was in use.
    // As 3 has not come yet, 4 takes over.
    ASSERT_TRUE(manager.Add(newID(4, 3)));
    EXPECT_EQ(current(), "04") << "at once";
    EXPECT_THAT(retired, ElementsAre(0, 2, 1));
    // It is below the number in use, so it is retired without ever being used.
    ASSERT_TRUE(manager.Add(newID(3)));
    EXPECT_THAT(retired, ElementsAre(0, 2, 1, 3)) << "it came late";

    for (std::uint64_t sequence : {5, 6, 7}) ASSERT_TRUE(manager.Add(newID(sequence)));
    // 4 is in use and 5, 6 and 7 are waiting; a fifth ID is over the limit.
    EXPECT_EQ(manager.Add(newID(8)).error().as<TransportError>()->ErrorCode,
              TransportErrorCode::CONNECTION_ID_LIMIT_ERROR);
    // The ID is also changed after many packets, and 15,000 are enough for that.
    for (int i = 0; i < 15'000; ++i) manager.SentPacket();
    EXPECT_EQ(current(), "05");

    // A path takes the next waiting ID and keeps it, so the second call returns the same one.
    EXPECT_EQ(manager.GetConnIDForPath(1)->String(), "06");
    EXPECT_EQ(manager.GetConnIDForPath(1)->String(), "06");
    EXPECT_EQ(manager.GetConnIDForPath(2)->String(), "07");
    EXPECT_TRUE(manager.IsActiveResetToken(newID(7).StatelessResetToken));
    manager.RetireConnIDForPath(2);
    EXPECT_EQ(retired.back(), 7u);
    // Retiring the ID of path 2 took its token away, too. What is left belongs to 5, in use, and
    // to 6 on path 1.
    EXPECT_THAT(tokens->known, ElementsAre(newID(5).StatelessResetToken, newID(6).StatelessResetToken));
    manager.Close();
    EXPECT_TRUE(tokens->known.empty());

    // A peer that chose an empty ID may not issue others.
    ConnIDManager empty(ConnectionID(), tokens, [](Frame) {});
    EXPECT_EQ(empty.Add(newID(1)).error().as<TransportError>()->ErrorCode, TransportErrorCode::PROTOCOL_VIOLATION);
}

TEST(ConnIDGeneratorTest, IssuesAndRetiresOurIDs) {
    struct Registry : ConnIDRegistry {
        // Counts from 1, so that each ID's byte equals its sequence number; the first ID, 0, is
        // given to the generator.
        std::uint8_t next = 1;
        std::vector<std::string> removed;
        Result<ConnectionID> AddConnectionID() override { return ConnectionID(Bytes{next++}); }
        void RemoveConnectionID(const ConnectionID& id) override { removed.push_back(id.String()); }
        StatelessResetToken GetStatelessResetToken(const ConnectionID& id) override { return {id.Bytes()[0]}; }
    };
    const auto registry = std::make_shared<Registry>();
    std::vector<std::uint64_t> issued;
    auto queue = [&](Frame frame) { issued.push_back(std::get<NewConnectionIDFrame>(frame).SequenceNumber); };
    ConnIDGenerator generator(ConnectionID(Bytes{0}), registry, queue);
    const Time now = Time(1h);
    const ConnectionID other(Bytes{9});
    ASSERT_TRUE(generator.SetMaxActiveConnIDs(8));
    // The peer would take 8, but with the first ID these five make six, where the generator stops.
    EXPECT_THAT(issued, ElementsAre(1, 2, 3, 4, 5));
    ASSERT_TRUE(generator.Retire(0, other, now + 1s));
    ASSERT_TRUE(generator.Retire(3, other, now + 2s));
    ASSERT_TRUE(generator.Retire(3, other, now + 2s)) << "sent again";
    EXPECT_EQ(issued.back(), 6u) << "only the first one is not replaced";
    // Retired IDs stay known until their time, as late packets may still carry them: 0 is due at
    // 1s, 3 only at 2s.
    generator.RemoveRetiredConnIDs(now + 1s);
    EXPECT_THAT(registry->removed, ElementsAre("00"));
    EXPECT_FALSE(generator.Retire(7, other, now)) << "never issued";
    EXPECT_FALSE(generator.Retire(1, ConnectionID(Bytes{1}), now)) << "the packet itself came to it";

    // With an empty ID of our own there is nothing to issue, so the shared list still holds the
    // six numbers from before.
    ConnIDGenerator alone(ConnectionID(), std::make_shared<ConnIDRegistry>(), queue);
    ASSERT_TRUE(alone.SetMaxActiveConnIDs(8));
    EXPECT_EQ(issued.size(), 6u);
}
