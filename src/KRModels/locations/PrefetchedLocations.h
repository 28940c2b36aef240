#pragma once
// The locations that suit the user best in one network, fetched in advance.

#include "KRModels/connection/VPNServer.h"
#include "KRModels/locations/KRCluster.h"
#include "KRModels/locations/LocationCluster.h"

namespace kestovane {

class PrefetchedLocations;

/// As the object database keeps them, with the network's profile.
struct DBPrefetchedLocations {
    using Locations = std::vector<platform::store::Link<LocationCluster>>;

    Locations optimalLocations;
    Locations neighbourCountries;
    platform::Date prefetchDate;
    bool obfuscated = false;   // fetched for obfuscated servers
    bool unrestricted = false; // fetched for entry from a restricted region
    /// Set by whoever has tried the servers.
    std::optional<VPNServer> fastestOptimalServer;
    std::optional<VPNServer> fastestNeighbourServer;
    CODING_RECORD(DBPrefetchedLocations, optimalLocations, neighbourCountries, prefetchDate, obfuscated, unrestricted,
                  fastestOptimalServer, fastestNeighbourServer)

    DBPrefetchedLocations() = default;
    DBPrefetchedLocations(const KRAPISuggestedLocations&, platform::Date prefetchDate, bool obfuscated,
                          bool unrestricted);
    explicit DBPrefetchedLocations(const PrefetchedLocations&);

    /// That of the fastest server; without one in the list, the first.
    platform::store::Link<LocationCluster> fastestOptimalLocation() const;
    platform::store::Link<LocationCluster> fastestNeighbourLocation() const;
};

class PrefetchedLocations {
public:
    KRClusters optimalLocations;
    KRClusters neighbourCountries;
    std::shared_ptr<const KRCluster> fastestOptimalLocation; // null for none
    std::shared_ptr<const KRCluster> fastestNeighbourLocation;
    platform::Date prefetchDate;
    bool obfuscated = false;
    bool unrestricted = false;

    /// Fails with the first location that can't be converted.
    static platform::Result<PrefetchedLocations> from(const DBPrefetchedLocations&);
};

} // namespace kestovane
