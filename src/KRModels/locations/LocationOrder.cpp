/*
 * Compares locations for the picker, working down from cluster to location, country and finally
 * sort string. Server types decide first; then multi-hop locations go by entry country and exit,
 * the others by load or name. Each comparison tells whether the left value comes strictly before
 * the right one, so equal values give false both ways.
 */
#include "KRModels/locations/LocationOrder.h"

#include "KRModels/locations/StableSort.h"

namespace kestovane {

using SortField = ClusterListSortOption::SortField;
using SortDirection = ClusterListSortOption::SortDirection;

namespace {

/// Sort strings are folded and normalized: their bytes have the order of their characters.
bool isNameBefore(const std::string& lhs, const std::string& rhs, ClusterListSortOption sortOption) {
    // Sorting by load in descending order doesn't reverse names, so countries still run from A to
    // Z.
    bool isReversed =
        sortOption.field == SortField::alphabetically && sortOption.direction == SortDirection::descending;
    // Swapping the operands, rather than negating the result, keeps equal names equal in both
    // directions.
    return isReversed ? rhs < lhs : lhs < rhs;
}

bool isTypeBefore(KRClusterType lhs, KRClusterType rhs) {
    using enum KRClusterType;
    constexpr KRClusterType types[] = {generic, skyvaLine, obfuscated,  static_, double_,
                                       transit, exit,      dedicatedIp, region};
    // The position in the list is the rank: `generic` (0) comes before `double_` (4). A type left
    // out of the list would rank last.
    return std::ranges::find(types, lhs) < std::ranges::find(types, rhs);
}

bool isMultihopBefore(const KRCluster& lhs, const KRCluster& rhs, ClusterListSortOption sortOption) {
    // Only the entry's country is compared, not its city: two locations with entries in one
    // country are ordered by their exits.
    if (lhs.location.country.code != rhs.location.country.code)
        return isOrderedBefore(lhs.location.country, rhs.location.country, sortOption);
    // A location without an exit comes before one that has it, and two without are equal. Past
    // this line both exits can be dereferenced.
    if (!lhs.exitCluster || !rhs.exitCluster) return !lhs.exitCluster && rhs.exitCluster;
    // Exits go by name even when the picker sorts by load. Exits of different types are still
    // ordered by type first.
    return isOrderedBefore(*lhs.exitCluster, *rhs.exitCluster, sortOption.settingSortField(SortField::alphabetically));
}

} // namespace

bool isOrderedBefore(const KRCluster& lhs, const KRCluster& rhs, ClusterListSortOption sortOption) {
    if (lhs.type != rhs.type) return isTypeBefore(lhs.type, rhs.type);
    return lhs.type == KRClusterType::double_ ? isMultihopBefore(lhs, rhs, sortOption)
                                              : compareClusters(lhs, rhs, sortOption);
}

bool compareClusters(const KRCluster& lhs, const KRCluster& rhs, ClusterListSortOption sortOption) {
    // Load counts only within one country and only when it differs. Ascending, a load of 20 comes
    // before 35 there; with equal loads, or in two countries, the names decide.
    bool decidesLoad = sortOption.field == SortField::byLoad && lhs.load != rhs.load &&
                       lhs.location.country.code == rhs.location.country.code;
    if (!decidesLoad) return isOrderedBefore(lhs.location, rhs.location, sortOption);
    return sortOption.direction == SortDirection::ascending ? lhs.load < rhs.load : rhs.load < lhs.load;
}

bool isOrderedBefore(const KRCluster::Location& lhs, const KRCluster::Location& rhs, ClusterListSortOption sortOption) {
    if (lhs.country.code != rhs.country.code) return isOrderedBefore(lhs.country, rhs.country, sortOption);
    return isNameBefore(lhs.sortString, rhs.sortString, sortOption);
}

bool isOrderedBefore(const KRCluster::Location::Country& lhs, const KRCluster::Location::Country& rhs,
                     ClusterListSortOption sortOption) {
    return isNameBefore(lhs.sortString, rhs.sortString, sortOption);
}

bool isOrderedBefore(const KRCluster::Location::Country::Region& lhs, const KRCluster::Location::Country::Region& rhs,
                     ClusterListSortOption sortOption) {
    return isNameBefore(lhs.sortString, rhs.sortString, sortOption);
}

KRClusters sortByLoad(KRClusters clusters, SortDirection sortDirection) {
    // Only the load is compared, so clusters with equal loads keep the order they came in.
    stableSort(clusters, [&](const auto& lhs, const auto& rhs) {
        return sortDirection == SortDirection::ascending ? lhs->load < rhs->load : rhs->load < lhs->load;
    });
    return clusters;
}

} // namespace kestovane
