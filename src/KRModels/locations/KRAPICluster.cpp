#include "KRModels/locations/KRAPICluster.h"

#include "platform/Chain.h"

#include <map>
#include <set>

namespace kestovane {

std::string KRAPIUnrestrictedClusterDetails::description() const {
    return "KRAPIUnrestrictedClusterDetails(id: \"" + id.text() + "\", entryIPValue: \"" + entry.value + "\")";
}

KRAPICluster::~KRAPICluster() { platform::releaseChain(transitCluster, &KRAPICluster::transitCluster); }

std::vector<KRAPICluster> KRAPICluster::resolveCountryHasSingleLocationFlag(const std::vector<KRAPICluster>& clusters) {
    struct Cities {
        std::set<std::string> all, unrestricted;
    };
    std::map<std::pair<std::string, std::string>, Cities> countries; // by type and country code
    auto count = [&](const KRAPICluster& cluster) {
        Cities& cities = countries[{cluster.type, cluster.countryCode}];
        cities.all.insert(cluster.location);
        if (cluster.info && !cluster.info->empty()) cities.unrestricted.insert(cluster.location);
    };
    for (const KRAPICluster& cluster : clusters) {
        count(cluster);
        if (cluster.transitCluster) count(*cluster.transitCluster);
    }

    auto resolve = [&](KRAPICluster& cluster) {
        const Cities& cities = countries[{cluster.type, cluster.countryCode}];
        cluster._countryHasManyLocations = cities.all.size() > 1;
        cluster._countryHasManyLocationsInRestrictedMode = cities.unrestricted.size() > 1;
    };
    std::vector<KRAPICluster> resolved = clusters;
    for (KRAPICluster& cluster : resolved) {
        resolve(cluster);
        if (!cluster.transitCluster) continue;
        cluster.transitCluster = std::make_shared<KRAPICluster>(*cluster.transitCluster);
        resolve(*cluster.transitCluster);
    }
    return resolved;
}

} // namespace kestovane
