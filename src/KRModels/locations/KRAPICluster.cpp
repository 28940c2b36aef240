/*
 * Settles for a list of API clusters whether a country has several cities of one type, once over
 * all clusters and once over those with entry servers only. The first pass collects the cities,
 * transit clusters included, and the second writes the flags into copies, since no answer is final
 * before the whole list is read.
 */
#include "KRModels/locations/KRAPICluster.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "platform/Chain.h"

#include <map>

namespace kestovane {

std::string KRAPIUnrestrictedClusterDetails::description() const {
    return "KRAPIUnrestrictedClusterDetails(id: \"" + id.text() + "\", entryIPValue: \"" + entry.value + "\")";
}

KRAPICluster::~KRAPICluster() { platform::releaseChain(transitCluster, &KRAPICluster::transitCluster); }

namespace {

/// Finds out whether there are several.
struct Cities {
    const std::string* first = nullptr;
    bool areMany = false;

    void add(const std::string& city) {
        if (!first) first = &city;
        // Comparing with the first city is enough: Berlin, Berlin, Munich turns this true at
        // Munich, and it stays true.
        areMany = areMany || !isCanonicallyEqual(*first, city);
    }
};

} // namespace

std::vector<KRAPICluster> KRAPICluster::resolveCountryHasSingleLocationFlag(const std::vector<KRAPICluster>& clusters) {
    struct Country {
        Cities all, unrestricted;
    };
    std::map<std::pair<std::string, std::string>, Country> countries; // by type and country code
    auto count = [&](const KRAPICluster& cluster) {
        Country& country = countries[{cluster.type, cluster.countryCode}];
        country.all.add(cluster.location);
        if (cluster.info && !cluster.info->empty()) country.unrestricted.add(cluster.location);
    };
    for (const KRAPICluster& cluster : clusters) {
        count(cluster);
        if (cluster.transitCluster) count(*cluster.transitCluster);
    }

    auto resolve = [&](KRAPICluster& cluster) {
        const Country& country = countries[{cluster.type, cluster.countryCode}];
        cluster._countryHasManyLocations = country.all.areMany;
        cluster._countryHasManyLocationsInRestrictedMode = country.unrestricted.areMany;
    };
    std::vector<KRAPICluster> resolved = clusters;
    for (KRAPICluster& cluster : resolved) {
        resolve(cluster);
        if (!cluster.transitCluster) continue;
        // Copied clusters still share their transit cluster with the caller's list, so it is
        // cloned before its flags are written. Only this first link is cloned and resolved.
        cluster.transitCluster = std::make_shared<KRAPICluster>(*cluster.transitCluster);
        resolve(*cluster.transitCluster);
    }
    return resolved;
}

} // namespace kestovane
