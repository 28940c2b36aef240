#pragma once

#include "KRModels/AppFoundation/NetworkProfile.h"
#include "KRModels/locations/PrefetchedLocations.h"

namespace kestovane {

/// A network's profile as the object database keeps it.
struct DBNetworkProfile {
    std::string name; // "wifi:HomeNet"
    std::string type; // of `NetworkProfileType`
    std::optional<std::string> unrestrictedHost;
    std::optional<DBPrefetchedLocations> prefetchedLocations;
    std::vector<PortScanDataEntity> portScanData;
    std::optional<std::string> preferredTransport; // of `ControlTransportPreference`
    std::optional<std::int64_t> preferredLinkMTU;
    CODING_RECORD(DBNetworkProfile, name, type, unrestrictedHost, prefetchedLocations, portScanData, preferredTransport,
                  preferredLinkMTU)
    STORED_CLASS(DBNetworkProfile, name)

    DBNetworkProfile() = default;
    explicit DBNetworkProfile(const NetworkProfile&);
};

} // namespace kestovane
