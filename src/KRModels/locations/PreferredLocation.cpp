/*
 * Picks quick connect's target: the region's code when either the cell or the cluster is a region,
 * otherwise the cluster's id and hostname.
 */
#include "KRModels/locations/PreferredLocation.h"

namespace kestovane {

PreferredLocation PreferredLocation::from(const KRCluster& cluster, LocationCellType type) {
    bool isRegion = type == LocationCellType::region || cluster.type == KRClusterType::region;
    return isRegion ? PreferredLocation(cluster.location.code, LocationCellType::region)
                    : PreferredLocation(cluster.id, cluster.hostname, type);
}

} // namespace kestovane
