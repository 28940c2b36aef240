/*
 * Folds the outcome of each destination's pings into the totals, latencies and errors of one
 * round, with one summary per destination.
 */
#include "PacketTunnel_Tellun/network/NoNetCheckRound.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace kestovane {

namespace {

// Rounds to the nearest: 0.0126 seconds become 13.
std::int64_t milliseconds(double seconds) { return std::llround(seconds * 1000); }

} // namespace

void NoNetCheckRound::add(VPNNoNetCheckDestination destination,
                          const platform::Result<VantoNetworking::PingResult>& pings) {
    if (!pings) {
        result.results.push_back({destination, 100, std::nullopt});
        errors.push_back(pings.error());
        ++result.totalPings;
        ++result.failedPings;
        return;
    }
    std::vector<std::int64_t> latencies;
    for (const auto& response : pings->responses) {
        if (response.error)
            errors.push_back(*response.error);
        else
            latencies.push_back(milliseconds(response.duration));
    }
    // At least 1, so the division below never has a zero divisor. With 3 packets transmitted and 1
    // received, 2 are lost, and the summary says 67 percent.
    const std::int64_t sent =
        std::max({static_cast<std::int64_t>(pings->responses.size()), pings->packetsTransmitted, std::int64_t{1}});
    const std::int64_t lost = sent - pings->packetsReceived;
    result.totalPings += sent;
    result.failedPings += lost;
    // Once true it stays so: one destination that answers is enough for the round.
    success = success || pings->packetsReceived > 0;

    VPNNoNetCheckDestinationResult summary{
        destination, std::llround(100.0 * static_cast<double>(lost) / static_cast<double>(sent)), std::nullopt};
    // The mean of the answered pings, rounded: 12 and 15 give 14. Without any, latencyMs stays
    // empty rather than 0.
    if (!latencies.empty())
        summary.latencyMs =
            std::llround(static_cast<double>(std::accumulate(latencies.begin(), latencies.end(), std::int64_t{0})) /
                         static_cast<double>(latencies.size()));
    result.results.push_back(summary);
    result.successfulLatenciesMs.insert(result.successfulLatenciesMs.end(), latencies.begin(), latencies.end());
}

} // namespace kestovane
