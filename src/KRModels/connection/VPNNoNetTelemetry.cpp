#include "KRModels/connection/VPNNoNetTelemetry.h"

#include "coding/Json.h"

#include <algorithm>

namespace kestovane {

namespace {

bool allFailed(std::int64_t totalPings, std::int64_t failedPings) {
    return totalPings > 0 && failedPings == totalPings;
}

} // namespace

std::optional<VPNNoNetCheckDestinationResult>
VPNNoNetCheckRecord::result(VPNNoNetCheckDestination forDestination) const {
    auto found = std::ranges::find(results, forDestination, &VPNNoNetCheckDestinationResult::destination);
    return found == results.end() ? std::nullopt : std::optional(*found);
}

std::int64_t NoNetBurstTracker::trackRound(std::int64_t totalPings, std::int64_t failedPings) {
    return consecutiveFailedRoundCount = allFailed(totalPings, failedPings) ? consecutiveFailedRoundCount + 1 : 0;
}

void VPNNoNetTelemetry::trackRound(double timestamp, std::int64_t totalPings, std::int64_t failedPings,
                                   const std::vector<std::int64_t>& successfulLatenciesMs) {
    totalPingCount += totalPings;
    failedPingCount += failedPings;
    latencySamplesMs.insert(latencySamplesMs.end(), successfulLatenciesMs.begin(), successfulLatenciesMs.end());

    if (!allFailed(totalPings, failedPings)) {
        consecutiveFailedRoundCount = 0;
        currentFailedRoundStartTimestamp.reset();
        return;
    }
    if (++consecutiveFailedRoundCount == 1) {
        currentFailedRoundStartTimestamp = timestamp;
        return;
    }
    if (consecutiveFailedRoundCount == 2) {
        ++burstEventCount;
        lastBurstStartTimestamp = currentFailedRoundStartTimestamp;
    }
    lastBurstEndTimestamp = timestamp;
    lastBurstFailureCount = consecutiveFailedRoundCount;
}

void VPNNoNetTelemetry::appendRound(double timestamp, std::vector<VPNNoNetCheckDestinationResult> results,
                                    std::int64_t totalPings, std::int64_t failedPings,
                                    const std::vector<std::int64_t>& successfulLatenciesMs) {
    trackRound(timestamp, totalPings, failedPings, successfulLatenciesMs);
    records.push_back({timestamp, std::move(results), consecutiveFailedRoundCount});
}

void VPNNoNetTelemetry::applySessionStats(const NoNetCheckSessionStats& stats) {
    roundCount = stats.roundCount;
    totalPingCount = stats.totalPingCount;
    failedPingCount = stats.failedPingCount;
    averageLatencyMs = stats.averageLatencyMs;
    medianLatencyMs = stats.medianLatencyMs;
    packetLossPct = stats.packetLossPct;
    burstEventCount = stats.burstEventCount;
    lastBurstStartTimestamp = stats.lastBurstStartTimestamp;
    lastBurstEndTimestamp = stats.lastBurstEndTimestamp;
    lastBurstFailureCount = stats.lastBurstFailureCount;
    lastCheckTimestamp = stats.lastCheckTimestamp;
}

// Others may send the lists: they must be what they claim to be, and are left out all the same.
platform::Result<> VPNNoNetTelemetry::codingUpgrade(coding::Json& json, const coding::Path& path) {
    auto check = [&]<class List>(const char* key, std::type_identity<List>) -> platform::Result<> {
        if (!json.contains(key)) return {};
        auto list = coding::decode<std::optional<List>>(json[key], coding::Path{&path, key});
        return list ? platform::Result<>() : platform::fail(list.error());
    };
    if (auto samples = check("latencySamplesMs", std::type_identity<std::vector<std::int64_t>>()); !samples)
        return samples;
    return check("records", std::type_identity<std::vector<VPNNoNetCheckRecord>>());
}

} // namespace kestovane
