#pragma once
// What the cells of the location picker are.

#include "KRModels/locations/ClusterSelection.h"

namespace kestovane {

/// The headers above groups of cells.
CODING_ENUM(LocationCellHeaderType, int, (recents, 0), (favourites, 1), (custom, 2), (locations, 3), (staticIp, 4),
            (multihop, 5), (dedicatedIp, 6), (optimal, 7), (preferred, 8), (empty, 9), (recommended, 10),
            (recommendedForYou, 11), (mostPopularInYourCountry, 12), (yourDedicatedIp, 13), (dedicatedIpPromo, 14))

std::string headerTitle(LocationCellHeaderType);
/// What the header's information button tells; only some headers have it.
std::optional<std::string> headerInfoTitle(LocationCellHeaderType);
std::optional<std::string> headerInfoMessage(LocationCellHeaderType);
bool isInfoButtonHidden(LocationCellHeaderType);

/// The cells that leave the choice of a location to the application.
CODING_ENUM(LocationCellOptimalType, int, (fastest, 0), (nearest, 1))

inline std::string_view stringValue(LocationCellOptimalType type) { return coding::caseName(type); }
std::optional<LocationCellOptimalType> optimalTypeFrom(std::string_view string);
std::string optimalTitle(LocationCellOptimalType);
ClusterSelection::OptimalType clusterListModelSelection(LocationCellOptimalType);

/// The picker's segments.
CODING_ENUM(LocationListType, int, (locations, 0), (staticIp, 1), (multihops, 2), (dedicatedIP, 3))

std::string segmentTitle(LocationListType);

/// The kind of one cell. Header and optimal cells are told apart further.
///
/// In JSON an object with the kind as its one key: {"generic":true}, {"header":3}. `empty`, `infoContainer` and
/// `search` cells are never remembered, and have no JSON.
class LocationCellType {
public:
    CODING_NESTED_ENUM_NAMES(Plain, generic, staticIp, countryGroup, multihop, empty, infoContainer, dedicatedIp,
                             recentlyUsed, recommendedForYou, region, search, skyvaLine)
    using enum Plain;

    LocationCellType(Plain plain = generic) : value_(plain) {}
    LocationCellType(LocationCellHeaderType header) : value_(header) {}
    LocationCellType(LocationCellOptimalType optimal) : value_(optimal) {}
    /// The cell that shows a location of this type; nothing when none does.
    static std::optional<LocationCellType> from(KRClusterType);

    bool isHeader() const { return std::holds_alternative<LocationCellHeaderType>(value_); }
    /// Nothing when the cell is no optimal one.
    std::optional<LocationCellOptimalType> optimal() const;
    /// Of the locations that the cell shows. Not the reverse of `from`: routed locations have `generic` cells.
    std::optional<KRClusterType> clusterType() const;

    const auto& value() const { return value_; }
    friend bool operator==(const LocationCellType&, const LocationCellType&) = default;

private:
    std::variant<Plain, LocationCellHeaderType, LocationCellOptimalType> value_;
};

} // namespace kestovane

template <>
struct coding::Codec<kestovane::LocationCellType> {
    static Json encode(const kestovane::LocationCellType&);
    static platform::Result<kestovane::LocationCellType> decode(const Json&, const Path&);
};
