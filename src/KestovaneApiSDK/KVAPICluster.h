#pragma once
// Answers about server locations.

#include "KRModels/locations/KRAPICluster.h"

namespace kestovane {

using KVAPICluster = KRAPICluster;
/// The same, but it names itself after the SDK. A location's own are of the other type, and become this one.
struct KVAPIUnrestrictedClusterDetails : KRAPIUnrestrictedClusterDetails {
    KVAPIUnrestrictedClusterDetails(KRAPIUnrestrictedClusterDetails details = {})
        : KRAPIUnrestrictedClusterDetails(std::move(details)) {}

    std::string description() const { return KRAPIUnrestrictedClusterDetails::description().replace(0, 2, "KV"); }
};

/// Which way traffic is best routed from a place.
struct KVAPISkyvaline {
    struct Flow {
        std::string to;
        std::string via;
        CODING_RECORD(Flow, to, via)
    };
    std::string from;
    std::vector<Flow> sorvendal;
    CODING_RECORD(KVAPISkyvaline, from, sorvendal)
};

} // namespace kestovane
