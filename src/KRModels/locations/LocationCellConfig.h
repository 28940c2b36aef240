#pragma once

#include "KRModels/locations/LocationCellType.h"

namespace kestovane {

/// One of the two locations of a cell that recommends some.
struct RecommendedForYouCellItemConfig {
    LocationCellType type;
    std::shared_ptr<const KRCluster> cluster; // may be null

    /// What the user picks with it.
    std::optional<ClusterSelection> clusterSelection() const;
};

/// All that a cell of the location picker shows. Cells of one type with equal locations are equal.
struct LocationCellConfig {
    platform::Uuid id = platform::Uuid::random();
    LocationCellType type;
    std::shared_ptr<const KRCluster> cluster; // null where the cell shows none
    bool isFavourite = false;
    bool isExpanded = false;
    std::int64_t numberOfCities = 0;
    bool showNumberOfCities = true;
    bool isMostPopularLocation = false;
    std::optional<RecommendedForYouCellItemConfig> recommendedForYouFirstItem;
    std::optional<RecommendedForYouCellItemConfig> recommendedForYouSecondItem;

    /// What the user picks with the cell. Nothing for the cell that opens a country.
    std::optional<ClusterSelection> clusterSelection() const;
    bool isCustom() const { return cluster && cluster->isCustom(); }
    bool isSkyvaLineed() const { return cluster && cluster->isSkyvaLine(); }
    /// Whether the country of the cell's location has others.
    bool isRegionMultiLocation() const;

    friend bool operator==(const LocationCellConfig&, const LocationCellConfig&);
};

} // namespace kestovane
