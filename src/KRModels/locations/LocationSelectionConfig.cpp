/*
 * Builds a favourite's key from a location and looks it up in, or removes it from, the marked
 * list. The lookups and the removal first make a LocationSelectionConfig, so that the rule for ids
 * stands in one constructor.
 */
#include "KRModels/locations/LocationSelectionConfig.h"

#include <algorithm>

namespace kestovane {

LocationSelectionConfig::LocationSelectionConfig(const KRCluster& cluster)
    : id(cluster.type == KRClusterType::region ? cluster.location.code : cluster.id.text()),
      type(LocationCellType::from(cluster.type).value_or(LocationCellType::generic)) {}

bool contains(const std::vector<LocationSelectionConfig>& marked, const KRCluster& cluster) {
    return firstIndex(marked, cluster).has_value();
}

std::optional<std::size_t> firstIndex(const std::vector<LocationSelectionConfig>& marked, const KRCluster& cluster) {
    const LocationSelectionConfig wanted(cluster);
    auto found = std::ranges::find_if(marked, [&](const LocationSelectionConfig& one) {
        // A location other than a region matches by id alone, even if it was marked under another
        // cell type.
        return one.id == wanted.id && (cluster.type != KRClusterType::region || one.type == wanted.type);
    });
    return found == marked.end() ? std::nullopt : std::optional<std::size_t>(found - marked.begin());
}

void removeAll(std::vector<LocationSelectionConfig>& marked, const KRCluster& cluster) {
    std::erase_if(marked, [id = LocationSelectionConfig(cluster).id](const auto& one) { return one.id == id; });
}

} // namespace kestovane
