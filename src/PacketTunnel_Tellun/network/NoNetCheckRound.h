#pragma once

#include "KRModels/connection/VPNNoNetTelemetry.h"
#include "VantoNetworking/PingResult.h"

namespace kestovane {

/// Adds up the pings of one round.
struct NoNetCheckRound {
    VPNNoNetCheckRoundResult result;
    std::vector<platform::Error> errors; // in the order in which they arose
    bool success = false;                // something answered

    /// What a series of pings to a destination came to; its failure counts as one lost ping.
    void add(VPNNoNetCheckDestination destination, const platform::Result<VantoNetworking::PingResult>& pings);
};

} // namespace kestovane
