/*
 * Converts suggested locations between the API's answer, the stored record and the form used in
 * memory. Lists keep their order on each way, because fastest() falls back to the first entry. The
 * stored record holds servers, not a fastest location; PrefetchedLocations::from() works the
 * location out from them while it converts.
 */
#include "KRModels/locations/PrefetchedLocations.h"

#include <algorithm>

namespace kestovane {

namespace {

using Locations = DBPrefetchedLocations::Locations;

Locations converted(const std::vector<KRAPICluster>& clusters) {
    Locations locations;
    for (const KRAPICluster& cluster : clusters) locations.push_back(LocationCluster(cluster));
    return locations;
}

Locations converted(const KRClusters& clusters) {
    Locations locations;
    for (const auto& cluster : clusters) locations.push_back(LocationCluster(*cluster, false));
    return locations;
}

// Matches the server's location id as text against the list. No server, a server without a
// location id, or one whose location is not listed all lead to the first entry; an empty list
// gives an empty link.
platform::store::Link<LocationCluster> fastest(const std::optional<VPNServer>& server, const Locations& among) {
    if (server && server->locationId) {
        const auto found =
            std::ranges::find(among, server->locationId->text(), [](const auto& location) { return location->id; });
        if (found != among.end()) return *found;
    }
    return among.empty() ? platform::store::Link<LocationCluster>() : among.front();
}

} // namespace

DBPrefetchedLocations::DBPrefetchedLocations(const KRAPISuggestedLocations& suggested, platform::Date prefetchDate,
                                             bool obfuscated, bool unrestricted)
    : optimalLocations(converted(suggested.optimal)), neighbourCountries(converted(suggested.foreign)),
      prefetchDate(prefetchDate), obfuscated(obfuscated), unrestricted(unrestricted) {}

// The fastest locations are not taken over: both server fields stay empty, so the stored record
// answers with its first locations until they are set.
DBPrefetchedLocations::DBPrefetchedLocations(const PrefetchedLocations& locations)
    : optimalLocations(converted(locations.optimalLocations)),
      neighbourCountries(converted(locations.neighbourCountries)), prefetchDate(locations.prefetchDate),
      obfuscated(locations.obfuscated), unrestricted(locations.unrestricted) {}

platform::store::Link<LocationCluster> DBPrefetchedLocations::fastestOptimalLocation() const {
    return fastest(fastestOptimalServer, optimalLocations);
}
platform::store::Link<LocationCluster> DBPrefetchedLocations::fastestNeighbourLocation() const {
    return fastest(fastestNeighbourServer, neighbourCountries);
}

platform::Result<PrefetchedLocations> PrefetchedLocations::from(const DBPrefetchedLocations& stored) {
    std::optional<platform::Error> error;
    auto convert = [&](const platform::store::Link<LocationCluster>& location) -> std::shared_ptr<const KRCluster> {
        // After the first error nothing more is converted, so a later one can't replace it. An
        // empty link is no error: an empty list gives one as its fastest.
        if (error || !location) return nullptr;
        auto cluster = KRCluster::from(*location);
        if (cluster) return std::make_shared<const KRCluster>(std::move(*cluster));
        error = cluster.error();
        return nullptr;
    };
    PrefetchedLocations locations;
    for (const auto& location : stored.optimalLocations) locations.optimalLocations.push_back(convert(location));
    for (const auto& location : stored.neighbourCountries) locations.neighbourCountries.push_back(convert(location));
    // Converted anew, so these are separate objects from the equal ones in the lists; compare
    // values, not pointers.
    locations.fastestOptimalLocation = convert(stored.fastestOptimalLocation());
    locations.fastestNeighbourLocation = convert(stored.fastestNeighbourLocation());
    if (error) return platform::fail(*error);
    locations.prefetchDate = stored.prefetchDate;
    locations.obfuscated = stored.obfuscated;
    locations.unrestricted = stored.unrestricted;
    return locations;
}

} // namespace kestovane
