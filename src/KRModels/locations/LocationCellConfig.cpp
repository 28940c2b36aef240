/*
 * Works out what picking a location cell selects: the cell's own cluster wins, then the fastest or
 * nearest choice, then nothing.
 */
#include "KRModels/locations/LocationCellConfig.h"

namespace kestovane {

std::optional<ClusterSelection> RecommendedForYouCellItemConfig::clusterSelection() const {
    if (cluster) return ClusterSelection{ClusterSelection::Cluster{cluster}};
    if (auto optimal = type.optimal()) return ClusterSelection{clusterListModelSelection(*optimal)};
    return std::nullopt;
}

std::optional<ClusterSelection> LocationCellConfig::clusterSelection() const {
    // Tested first, because a country group that holds a cluster would otherwise select it.
    if (type == LocationCellType::countryGroup) return std::nullopt;
    return RecommendedForYouCellItemConfig{type, cluster}.clusterSelection();
}

bool LocationCellConfig::isRegionMultiLocation() const {
    return cluster && type != LocationCellType::region && type != LocationCellType::countryGroup &&
           !cluster->location.country.countryHasSingleLocation;
}

bool operator==(const LocationCellConfig& a, const LocationCellConfig& b) {
    // Comparing nullness first means that the clusters are dereferenced only when both are set.
    return a.type == b.type && !a.cluster == !b.cluster && (!a.cluster || *a.cluster == *b.cluster);
}

} // namespace kestovane
