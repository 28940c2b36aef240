/*
 * These tests check a log of network check rounds, kept as one CSV line for each round, and the
 * statistics computed from it. Rounds go in through append or write, or as raw text where a
 * damaged file is needed, and come back through aggregateStats. startSession empties the log, so
 * the loop over cut lines calls it before each case.
 */
#include "KRVPNShared/NoNetCheckLogStore.h"

#include "OnDisk.h"
#include "TemporaryFolder.h"

#include <gtest/gtest.h>

namespace kestovane {
namespace {

using Destination = VPNNoNetCheckDestination;

struct NoNetCheckLogStoreTest : testing::Test {
    /// A round at that time; a destination without a latency has lost its ping.
    platform::Result<> append(double timestamp, std::vector<std::optional<std::int64_t>> latencies) {
        VPNNoNetCheckRoundResult round{timestamp};
        // Latencies are matched to destinations by position, in an order other than that of the
        // file's columns. So {{}, 12} is a lost Google ping and 12 ms for Cloudflare, written as
        // "0,12,100,". A shorter list leaves the remaining destinations out, and their columns
        // stay empty.
        const Destination order[] = {Destination::google, Destination::cloudflare, Destination::kestovaneApi};
        for (std::size_t i = 0; i < latencies.size(); ++i)
            round.results.push_back({order[i], latencies[i] ? 0 : 100, latencies[i]});
        return store.append(round, 7, folder.path());
    }
    NoNetCheckSessionStats stats() { return store.aggregateStats(folder.path()).value(); }
    void appendText(std::string_view text) { std::ofstream(file, std::ios::app) << text; }

    TemporaryFolder folder;
    NoNetCheckLogStore store;
    // Must stay below folder and store, since its initial value is computed from both.
    const std::filesystem::path file = store.persistedFileURL(folder.path());
};

TEST_F(NoNetCheckLogStoreTest, KeepsALineForEachRound) {
    EXPECT_TRUE(store.aggregateStats(folder.path()).error().is(NoNetCheckLogStoreError::noRecordsFound));
    ASSERT_TRUE(append(1'714'558'830.0625, {{}, 12}));
    const std::string header = "ts,cf_packet_loss_pct,cf_latency_ms,g_packet_loss_pct,g_latency_ms,"
                               "api_packet_loss_pct,api_latency_ms,nonet_burst_counter";
    // The line break stands before the line, not after it. The time ends in .0625 seconds, which
    // is 62.5 ms and is rounded to 063.
    const std::string line = "\n2024-05-01T10:20:30.063Z,0,12,100,,,,7";
    EXPECT_EQ(contentOf(file), header + line);
    EXPECT_TRUE(store.hasRecords(folder.path()));

    // The results are listed in another order than in append, yet must give the same line. The
    // write adds to the file and keeps what was there.
    const std::vector<VPNNoNetCheckRecord> records(
        2, {1'714'558'830.0625, {{Destination::cloudflare, 0, 12}, {Destination::google, 100, {}}}, 7});
    EXPECT_EQ(store.write(records, folder.path()), file);
    EXPECT_EQ(contentOf(file), header + line + line);

    ASSERT_TRUE(store.startSession(folder.path()));
    EXPECT_FALSE(store.hasRecords(folder.path()));
    EXPECT_TRUE(store.aggregateStats(folder.path()).error().is(NoNetCheckLogStoreError::noRecordsFound));
    EXPECT_TRUE(store.write({}, folder.path()).error().is(NoNetCheckLogStoreError::noRecordsFound));
    EXPECT_FALSE(store.startSession(folder.path() / "missing"));
}

TEST_F(NoNetCheckLogStoreTest, SumsUpTheRounds) {
    ASSERT_TRUE(append(100, {{}, {}, {}})); // alone: no burst
    ASSERT_TRUE(append(115, {10, 40, {}}));
    for (double time : {130, 145, 160}) ASSERT_TRUE(append(time, {{}, {}, {}}));
    ASSERT_TRUE(append(175, {31, 20}));
    // The total is three pings for each of six rounds, so the ping absent from the last round is
    // among the 18 but not among the failures. Those are 3 + 1 + 9 = 13, and 13 of 18 is 72.2
    // percent. The latencies 10, 20, 31 and 40 add up to 101.
    const NoNetCheckSessionStats expected{.roundCount = 6,
                                          .successfulRoundCount = 2,
                                          .totalPingCount = 18,
                                          .failedPingCount = 13,
                                          .averageLatencyMs = 25, // of 25.25
                                          .medianLatencyMs = 26,  // of 25.5
                                          .packetLossPct = 72,
                                          .burstEventCount = 1,
                                          .lastBurstStartTimestamp = 130,
                                          .lastBurstEndTimestamp = 160,
                                          .lastBurstFailureCount = 3,
                                          .lastCheckTimestamp = 175};
    EXPECT_EQ(stats(), expected);
}

/// Cut off at any place, a line counts whole or not at all, and the next ones are read as if nothing had been.
TEST_F(NoNetCheckLogStoreTest, SurvivesTheEndOfTheProgramInALine) {
    const std::string line = "\n1970-01-01T00:01:40.000Z,100,,100,,0,25,1";
    for (std::size_t length = 0; length <= line.size(); ++length) {
        ASSERT_TRUE(store.startSession(folder.path()));
        appendText(line.substr(0, length));
        ASSERT_TRUE(append(115, {10, 10, 10}));
        // Without its last character the line still ends in the comma after 25, so the latency is
        // known to be complete. One character less and 25 might be the start of a longer number,
        // so the line is dropped. A whole line gives (25 + 10 + 10 + 10) / 4 = 13.75, rounded to
        // 14.
        const bool isWhole = length + 1 >= line.size();
        EXPECT_EQ(stats().roundCount, isWhole ? 2 : 1) << length;
        EXPECT_EQ(stats().averageLatencyMs, isWhole ? 14 : 10) << length;
    }
}

TEST_F(NoNetCheckLogStoreTest, ARoundOfUnknownTimeEndsABurst) {
    ASSERT_TRUE(append(100, {{}, {}, {}}));
    // The time can't be read, but the three losses still count, which makes nine in all. The
    // unreadable latency and the extra column do no harm.
    appendText("\nyesterday,100,x,100,,100,,1,more");
    ASSERT_TRUE(append(130, {{}, {}, {}}));
    EXPECT_EQ(stats().failedPingCount, 9);
    EXPECT_EQ(stats().burstEventCount, 0);
}

} // namespace
} // namespace kestovane
