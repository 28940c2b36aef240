/*
 * Gives the picker's headers, segments and optimal cells their texts, and converts cell kinds to
 * and from server types and JSON. A cell kind is a variant of a plain kind, a header or an optimal
 * choice, so the code that reads one first finds out which alternative it holds. Going from a
 * server type to a cell loses detail, so the two mappings are written out separately. The JSON
 * encoder and decoder share one rule on which plain kinds may be stored, and have to change
 * together.
 */
#include "KRModels/locations/LocationCellType.h"

#include "Localizations/ClustersList.h"
#include "Localizations/Connection.h"
#include "Localizations/DedicatedIP.h"
#include "coding/Json.h"
#include "platform/Overloaded.h"

namespace kestovane {

// MARK: headers

std::string headerTitle(LocationCellHeaderType header) {
    using enum LocationCellHeaderType;
    // There is no default case: a header added to the enum without a title here ends up with the
    // empty string, as `empty` and `dedicatedIpPromo` do.
    switch (header) {
    case recents: return L10n::ClustersList::sectionHeaderRecentlyUsed();
    case favourites: return L10n::ClustersList::sectionHeaderFavourites();
    case custom: return "Custom Locations";
    case locations: return L10n::ClustersList::navigationBarTitle();
    case staticIp: return L10n::ClustersList::clusterListFilterStaticTitle();
    case multihop: return L10n::ClustersList::multihopNavigationBarTitle();
    case dedicatedIp: return L10n::DedicatedIP::dedicatedIPTitle();
    case optimal: return L10n::Connection::quickConnectCollectionHeader();
    case preferred: return L10n::Connection::quickConnectOptionsCurrentPreferredHeader();
    case recommended: return L10n::ClustersList::clusterListRecommended();
    case recommendedForYou: return L10n::ClustersList::clusterListRecommendedForYou();
    case mostPopularInYourCountry: return L10n::ClustersList::clusterListMostPopularInYourCountry();
    case yourDedicatedIp: return L10n::DedicatedIP::dedicatedIPSectionTitle();
    case empty:
    case dedicatedIpPromo: break;
    }
    return "";
}

std::optional<std::string> headerInfoTitle(LocationCellHeaderType header) {
    switch (header) {
    case LocationCellHeaderType::locations: return L10n::ClustersList::clusterListFilterVirtualQuestion();
    case LocationCellHeaderType::staticIp: return L10n::ClustersList::clusterListFilterStaticQuestion();
    case LocationCellHeaderType::multihop: return L10n::ClustersList::clusterListFilterMultihopQuestion();
    default: return std::nullopt;
    }
}

std::optional<std::string> headerInfoMessage(LocationCellHeaderType header) {
    // Covers the same three headers as headerInfoTitle. A header added to only one of the two
    // would have a title without a message, or the reverse.
    switch (header) {
    case LocationCellHeaderType::locations: return L10n::ClustersList::clusterListFilterVirtualDescription();
    case LocationCellHeaderType::staticIp: return L10n::ClustersList::clusterListFilterStaticDescription();
    case LocationCellHeaderType::multihop: return L10n::ClustersList::clusterListFilterMultihopDescription();
    default: return std::nullopt;
    }
}

bool isInfoButtonHidden(LocationCellHeaderType header) {
    using enum LocationCellHeaderType;
    return header != locations && header != staticIp && header != multihop && header != empty &&
           header != recommendedForYou;
}

// MARK: optimal locations and segments

std::optional<LocationCellOptimalType> optimalTypeFrom(std::string_view string) {
    // The candidates are spelled out, so a new optimal type isn't recognized until it is added
    // here. The comparison is exact: "nearest" is found, "Nearest" gives nothing.
    for (auto type : {LocationCellOptimalType::fastest, LocationCellOptimalType::nearest})
        if (stringValue(type) == string) return type;
    return std::nullopt;
}

// Goes through the selection that the cell stands for, so that both share one title.
std::string optimalTitle(LocationCellOptimalType type) { return localizedTitle(clusterListModelSelection(type)); }

ClusterSelection::OptimalType clusterListModelSelection(LocationCellOptimalType type) {
    // Only `nearest` is tested; whatever else the enum holds, which now is just `fastest`, becomes
    // `optimalLocation`.
    return type == LocationCellOptimalType::nearest ? ClusterSelection::OptimalType::neigbourCountry
                                                    : ClusterSelection::OptimalType::optimalLocation;
}

std::string segmentTitle(LocationListType type) {
    // Static, multi-hop and dedicated IP segments use the same strings as the headers of those
    // groups in headerTitle, so a changed text shows in both places. `locations` has a different
    // string in each.
    switch (type) {
    case LocationListType::locations: return L10n::ClustersList::clusterListFilterLocationsTitle();
    case LocationListType::staticIp: return L10n::ClustersList::clusterListFilterStaticTitle();
    case LocationListType::multihops: return L10n::ClustersList::multihopNavigationBarTitle();
    case LocationListType::dedicatedIP: return L10n::DedicatedIP::dedicatedIPTitle();
    }
    return "";
}

// MARK: cells

std::optional<LocationCellType> LocationCellType::from(KRClusterType type) {
    switch (type) {
    case KRClusterType::generic: return generic;
    case KRClusterType::static_: return staticIp;
    case KRClusterType::double_: return multihop;
    case KRClusterType::dedicatedIp: return dedicatedIp;
    case KRClusterType::region: return region;
    // The type is lost on the way back: clusterType() of the resulting cell says `generic`.
    case KRClusterType::skyvaLine: return generic;
    // These types have no cell, so callers must be ready for an empty result.
    case KRClusterType::transit:
    case KRClusterType::exit:
    case KRClusterType::obfuscated: break;
    }
    return std::nullopt;
}

std::optional<LocationCellOptimalType> LocationCellType::optimal() const {
    // For a plain or header cell get_if gives null, where std::get would throw.
    const auto* optimal = std::get_if<LocationCellOptimalType>(&value_);
    return optimal ? std::optional(*optimal) : std::nullopt;
}

std::optional<KRClusterType> LocationCellType::clusterType() const {
    const Plain* plain = std::get_if<Plain>(&value_);
    // Header and optimal cells stand for no server type.
    if (!plain) return std::nullopt;
    switch (*plain) {
    case generic: return KRClusterType::generic;
    case staticIp: return KRClusterType::static_;
    case multihop: return KRClusterType::double_;
    case dedicatedIp: return KRClusterType::dedicatedIp;
    case region: return KRClusterType::region;
    case skyvaLine: return KRClusterType::skyvaLine;
    // Reached by `countryGroup`, `empty`, `infoContainer`, `recentlyUsed`, `recommendedForYou` and
    // `search`, whose kind alone doesn't tell a server type.
    default: return std::nullopt;
    }
}

} // namespace kestovane

using kestovane::LocationCellHeaderType;
using kestovane::LocationCellOptimalType;
using kestovane::LocationCellType;

namespace {

// Both encode and decode ask this. If only one of them did, a kind could be written and then
// refused, or accepted though it is never written.
bool isRemembered(LocationCellType::Plain plain) {
    return plain != LocationCellType::empty && plain != LocationCellType::infoContainer &&
           plain != LocationCellType::search;
}

} // namespace

coding::Json coding::Codec<LocationCellType>::encode(const LocationCellType& type) {
    // The visitor needs a branch for each alternative of the variant, or it doesn't compile.
    // Headers and optimal types put their own encoding under a fixed key, which decode looks for
    // by the same name.
    return std::visit(platform::Overloaded{
                          [](LocationCellHeaderType header) { return Json{{"header", coding::encode(header)}}; },
                          [](LocationCellOptimalType optimal) { return Json{{"optimal", coding::encode(optimal)}}; },
                          [](LocationCellType::Plain plain) {
                              // The `true` only fills the place of a value: decode goes by the
                              // key, so {"generic":false} would read as `generic` too.
                              return isRemembered(plain) ? Json{{caseName(plain), true}} : notEncodable();
                          },
                      },
                      type.value());
}

platform::Result<LocationCellType> coding::Codec<LocationCellType>::decode(const Json& json, const Path& path) {
    if (!json.is_object()) return platform::fail(wrongKind(path, "an object", json));
    // Extends the path with the key, so that an error points inside the object, and hands a
    // failure on as it is.
    auto read = [&]<class T>(std::string_view key, const Json& value) -> Result<LocationCellType> {
        Result<T> carried = coding::decode<T>(value, Path{&path, key});
        if (!carried) return platform::fail(carried.error());
        return *carried;
    };
    // The first key that names a kind counts.
    for (const auto& [key, value] : json.items()) {
        // These two keys decide at once. If their value can't be decoded, that failure is the
        // result and later keys aren't tried.
        if (key == "header") return read.operator()<LocationCellHeaderType>(key, value);
        if (key == "optimal") return read.operator()<LocationCellOptimalType>(key, value);
        // Other keys, and kinds that aren't remembered, are passed over. An extra key beside a
        // known one does no harm, while {"search":true} or an empty object ends in the failure
        // below.
        if (auto plain = fromRaw<LocationCellType::Plain>(key); plain && isRemembered(*plain)) return *plain;
    }
    return platform::fail(decodingError(DecodingError::Kind::dataCorrupted, path, "Unabled to decode enum."));
}
