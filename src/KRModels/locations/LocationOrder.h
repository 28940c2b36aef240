#pragma once
// How the location picker orders locations, cities, countries and regions. ClusterSelection.h and ClusterListModel.h
// add the orders of selections and rows.
//
//     stableSort(clusters, isOrderedBefore(sortOption));
//
// None of these is an order for the standard library: sort with StableSort.h.

#include "KRModels/locations/ClusterListSortOption.h"
#include "KRModels/locations/KRCluster.h"

namespace kestovane {

/// Types first; then by name, or by load within each country. Multi-hop locations are never ordered by load.
bool isOrderedBefore(const KRCluster& lhs, const KRCluster& rhs, ClusterListSortOption);
/// The same for two locations of one type.
bool compareClusters(const KRCluster& lhs, const KRCluster& rhs, ClusterListSortOption);

// By name. Only `alphabetically` has a descending order.
bool isOrderedBefore(const KRCluster::Location& lhs, const KRCluster::Location& rhs, ClusterListSortOption);
bool isOrderedBefore(const KRCluster::Location::Country& lhs, const KRCluster::Location::Country& rhs,
                     ClusterListSortOption);
bool isOrderedBefore(const KRCluster::Location::Country::Region& lhs, const KRCluster::Location::Country::Region& rhs,
                     ClusterListSortOption);

/// Any of the picker's orders as a comparison of two values, or of pointers to them.
inline auto isOrderedBefore(ClusterListSortOption sortOption) {
    return [sortOption]<class T>(const T& lhs, const T& rhs) {
        if constexpr (requires { *lhs; })
            return isOrderedBefore(*lhs, *rhs, sortOption);
        else
            return isOrderedBefore(lhs, rhs, sortOption);
    };
}

/// By nothing but the load.
KRClusters sortByLoad(KRClusters, ClusterListSortOption::SortDirection);

} // namespace kestovane
