/*
 * Runs the ECN check of a path through a table of outcomes. Each case sends eleven packets through
 * a fresh tracker, reports losses, then acknowledgements with the peer's counts, and compares the
 * mode that is left.
 */
#include "engine/quic/recovery/ECNTracker.h"

#include <gtest/gtest.h>

using namespace engine::quic;

TEST(ECNValidation, EndsByWhatThePeerCounts) {
    // Sends 10 marked packets (0 to 9) and one more (10), which is marked once the path is known to cope.
    struct Ack {
        std::vector<PacketNumber> packets;
        // Running totals since the start, as ACK frames carry them, not increases.
        std::int64_t ect0, ect1, ce;
        // Set only where CE rises from 1 to 2 after the path was confirmed; the first rise in that
        // case came too early to count.
        bool congestion = false;
    };
    struct Case {
        const char* name;
        std::vector<PacketNumber> lost;
        std::vector<Ack> acks;
        ECN mode; // afterwards
    };
    // Totals are checked against what was sent and newly acknowledged. In "too few counted" three
    // packets bring 1 + 1 = 2 marks; in "too many counted" 11 exceeds the ten sent. A failure is
    // final: the ACK that follows doesn't revive the path.
    const Case cases[] = {
        {"unanswered", {}, {}, ECN::NotECT},
        {"confirmed", {}, {{{9}, 1, 0, 0}}, ECN::ECT0},
        {"one of ten arrives", {0, 1, 2, 3, 4, 5, 6, 7, 8}, {{{9}, 1, 0, 0}}, ECN::ECT0},
        {"all lost", {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, {{{10}, 1, 0, 0}}, ECN::NotECT},
        {"marks removed", {}, {{{0}, 0, 0, 0}, {{1}, 2, 0, 0}}, ECN::NotECT},
        {"too few counted", {}, {{{0, 1, 2}, 1, 0, 1}, {{3}, 4, 0, 0}}, ECN::NotECT},
        {"too many counted", {}, {{{0}, 11, 0, 0}, {{1}, 2, 0, 0}}, ECN::NotECT},
        {"everything is congestion", {}, {{{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, 0, 0, 10}, {{10}, 1, 0, 10}}, ECN::NotECT},
        {"congestion counts once confirmed", {}, {{{0}, 0, 0, 1}, {{1}, 1, 0, 1}, {{2}, 1, 0, 2, true}}, ECN::ECT0},
        {"counts go back", {}, {{{0, 1}, 2, 0, 0}, {{2}, 1, 0, 2}}, ECN::NotECT},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        ECNTracker tracker{Logger()};
        for (PacketNumber number = 0; number <= 10; ++number) {
            ECN mode = tracker.Mode();
            // Ten marks are all the tracker risks before an answer.
            EXPECT_EQ(mode, number < 10 ? ECN::ECT0 : ECN::NotECT);
            tracker.SentPacket(number, mode);
        }
        for (PacketNumber number : c.lost) tracker.LostPacket(number);
        for (const Ack& ack : c.acks) {
            std::vector<NumberedPacket> packets;
            for (PacketNumber number : ack.packets) packets.push_back({number, {}});
            EXPECT_EQ(tracker.HandleNewlyAcked(packets, ack.ect0, ack.ect1, ack.ce), ack.congestion);
        }
        EXPECT_EQ(tracker.Mode(), c.mode);
    }
}
