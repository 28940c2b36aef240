#include "KRModels/locations/PrefetchedLocations.h"

#include <algorithm>

namespace kestovane {

namespace {

using Locations = DBPrefetchedLocations::Locations;

Locations converted(const std::vector<KRAPICluster>& clusters) {
    Locations locations;
    for (const KRAPICluster& cluster : clusters) locations.push_back(LocationCluster(cluster, false, false, false));
    return locations;
}

platform::store::Link<LocationCluster> fastest(const std::optional<VPNServer>& server, const Locations& among) {
    const std::string id = server && server->locationId ? server->locationId->text() : "";
    const auto found = std::ranges::find(among, id, [](const auto& location) { return location->id; });
    if (found != among.end()) return *found;
    return among.empty() ? platform::store::Link<LocationCluster>() : among.front();
}

} // namespace

DBPrefetchedLocations::DBPrefetchedLocations(const KRAPISuggestedLocations& suggested, platform::Date prefetchDate,
                                             bool obfuscated, bool unrestricted)
    : optimalLocations(converted(suggested.optimal)), neighbourCountries(converted(suggested.foreign)),
      prefetchDate(prefetchDate), obfuscated(obfuscated), unrestricted(unrestricted) {}

platform::store::Link<LocationCluster> DBPrefetchedLocations::fastestOptimalLocation() const {
    return fastest(fastestOptimalServer, optimalLocations);
}
platform::store::Link<LocationCluster> DBPrefetchedLocations::fastestNeighbourLocation() const {
    return fastest(fastestNeighbourServer, neighbourCountries);
}

} // namespace kestovane
