#pragma once

#include "KRModels/locations/LocationCellType.h"

namespace kestovane {

/// A location that the user marked as a favourite.
struct LocationSelectionConfig {
    std::string id; // the location's, as upper-case text; of a region its code
    LocationCellType type;
    CODING_RECORD(LocationSelectionConfig, id, type)

    LocationSelectionConfig() = default;
    LocationSelectionConfig(const platform::Uuid& id, LocationCellType type) : id(id.text()), type(type) {}
    explicit LocationSelectionConfig(const KRCluster&);
};

// Finding a location among those that were marked. A region is only found under its code with the type `region`, but
// removed with any.
bool contains(const std::vector<LocationSelectionConfig>&, const KRCluster&);
std::optional<std::size_t> firstIndex(const std::vector<LocationSelectionConfig>&, const KRCluster&);
void removeAll(std::vector<LocationSelectionConfig>&, const KRCluster&);

} // namespace kestovane
