#pragma once

#include "KRModels/locations/LocationCellType.h"
#include "platform/Uuid.h"

namespace kestovane {

/// A location that the user marked as a favourite.
struct LocationSelectionConfig {
    std::string id; // the location's, as upper-case text; of a region its code
    LocationCellType type;
    CODING_RECORD(LocationSelectionConfig, id, type)

    LocationSelectionConfig() = default;
    LocationSelectionConfig(const platform::Uuid& id, LocationCellType type) : id(id.text()), type(type) {}
};

} // namespace kestovane
