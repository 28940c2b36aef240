#pragma once

#include "KRModels/locations/LocationCellType.h"

namespace kestovane {

/// Where quick connect leads to.
struct PreferredLocation {
    std::string id; // the location's, as upper-case text; of a region its code
    std::string hostname;
    LocationCellType type;
    CODING_RECORD(PreferredLocation, id, hostname, type)

    PreferredLocation() = default;
    PreferredLocation(const platform::Uuid& clusterId, std::string hostname, LocationCellType type)
        : id(clusterId.text()), hostname(std::move(hostname)), type(type) {}
    /// The fastest location of a region.
    PreferredLocation(std::string regionCode, LocationCellType type)
        : id(std::move(regionCode)), hostname("Region fastest location"), type(type) {}
    static PreferredLocation from(const KRCluster&, LocationCellType);

    /// Nothing for a region.
    std::optional<platform::Uuid> clusterId() const { return platform::Uuid::parse(id); }
};

} // namespace kestovane
