#pragma once
// How often the network did not answer: the rounds of pings that check it, and what a session remembers of them.
// Time stamps are seconds since 1970. A burst is a run of two or more rounds in which every ping failed.

#include "coding/Enum.h"
#include "platform/Error.h"

namespace kestovane {

CODING_ENUM_NAMES(VPNNoNetCheckDestination, cloudflare, google, kestovaneApi)

struct VPNNoNetCheckDestinationResult {
    VPNNoNetCheckDestination destination{};
    std::int64_t packetLossPct = 0;
    std::optional<std::int64_t> latencyMs;
    CODING_RECORD(VPNNoNetCheckDestinationResult, destination, packetLossPct, latencyMs)
};

struct VPNNoNetCheckRoundResult {
    double timestamp = 0;
    std::vector<VPNNoNetCheckDestinationResult> results;
    std::int64_t totalPings = 0;
    std::int64_t failedPings = 0;
    std::vector<std::int64_t> successfulLatenciesMs;

    bool hasSuccessfulPing() const { return failedPings < totalPings; }
};

/// A round as a log keeps it.
struct VPNNoNetCheckRecord {
    double timestamp = 0;
    std::vector<VPNNoNetCheckDestinationResult> results;
    std::int64_t burstCounter = 0; // failed rounds in a row, this one included
    CODING_RECORD(VPNNoNetCheckRecord, timestamp, results, burstCounter)

    std::optional<VPNNoNetCheckDestinationResult> result(VPNNoNetCheckDestination forDestination) const;
};

struct NoNetBurstTracker {
    std::int64_t consecutiveFailedRoundCount = 0;

    /// Returns the new count.
    std::int64_t trackRound(std::int64_t totalPings, std::int64_t failedPings);
    void reset() { consecutiveFailedRoundCount = 0; }
};

/// The summary of a session's rounds.
struct NoNetCheckSessionStats {
    std::int64_t roundCount = 0;
    std::int64_t successfulRoundCount = 0; // with at least one answer
    std::int64_t totalPingCount = 0;
    std::int64_t failedPingCount = 0;
    std::optional<std::int64_t> averageLatencyMs;
    std::optional<std::int64_t> medianLatencyMs;
    std::optional<std::int64_t> packetLossPct;
    std::int64_t burstEventCount = 0;
    std::optional<double> lastBurstStartTimestamp;
    std::optional<double> lastBurstEndTimestamp;
    std::optional<std::int64_t> lastBurstFailureCount; // rounds
    std::optional<double> lastCheckTimestamp;
    friend bool operator==(const NoNetCheckSessionStats&, const NoNetCheckSessionStats&) = default;
};

struct VPNNoNetTelemetry {
    std::int64_t totalPingCount = 0;
    std::int64_t failedPingCount = 0;
    std::int64_t consecutiveFailedRoundCount = 0;
    std::optional<double> currentFailedRoundStartTimestamp;
    std::int64_t burstEventCount = 0;
    std::optional<double> lastBurstStartTimestamp;
    std::optional<double> lastBurstEndTimestamp;
    std::optional<std::int64_t> lastBurstFailureCount;
    std::optional<std::int64_t> averageLatencyMs;
    std::optional<std::int64_t> medianLatencyMs;
    std::optional<std::int64_t> packetLossPct;
    std::optional<double> lastCheckTimestamp;
    std::int64_t roundCount = 0;
    // In memory only.
    std::vector<std::int64_t> latencySamplesMs;
    std::vector<VPNNoNetCheckRecord> records;

    CODING_RECORD(VPNNoNetTelemetry, totalPingCount, failedPingCount, consecutiveFailedRoundCount,
                  currentFailedRoundStartTimestamp, burstEventCount, lastBurstStartTimestamp, lastBurstEndTimestamp,
                  lastBurstFailureCount, averageLatencyMs, medianLatencyMs, packetLossPct, lastCheckTimestamp,
                  roundCount)
    static constexpr std::string_view codingDefaults[] = {
        "totalPingCount", "failedPingCount", "consecutiveFailedRoundCount", "burstEventCount", "roundCount"};
    static platform::Result<> codingUpgrade(coding::Json&, const coding::Path&);

    /// Counts the pings, and follows the run of failed rounds.
    void trackRound(double timestamp, std::int64_t totalPings, std::int64_t failedPings,
                    const std::vector<std::int64_t>& successfulLatenciesMs);
    /// The same, and keeps a record of the round.
    void appendRound(double timestamp, std::vector<VPNNoNetCheckDestinationResult> results, std::int64_t totalPings,
                     std::int64_t failedPings, const std::vector<std::int64_t>& successfulLatenciesMs);
    /// Takes over all but the run under way and the lists.
    void applySessionStats(const NoNetCheckSessionStats&);
};

} // namespace kestovane
