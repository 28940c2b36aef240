/*
 * Reduces a picked choice to identifiers for storage, orders choices, and converts the stored form
 * to and from JSON. A live selection shares ownership of whole locations, while the stored one
 * holds only a code, an identifier or an optimal choice. Ordering takes two steps: selections are
 * first told apart by kind, then countries and locations go as `PickedPlace` to a comparison that
 * the rows of the list use as well. Reading accepts more forms than writing produces.
 */
#include "KRModels/locations/ClusterSelection.h"

#include "KRModels/AppFoundation/StringHelpers.h"
#include "Localizations/ClustersList.h"
#include "coding/Json.h"
#include "platform/Overloaded.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

namespace kestovane {

// The mark of a recent choice is not stored, so a location picked among the recent ones and the
// same one picked elsewhere give equal results.
ClusterSelection::Storable ClusterSelection::storableSelection() const {
    return std::visit(
        platform::Overloaded{
            [](const Country& picked) { return Storable{Storable::Country{picked.country->code}}; },
            [](const Cluster& picked) { return Storable{Storable::Cluster{picked.cluster->id}}; },
            [](OptimalType optimal) { return Storable{optimal}; },
            [](const Region& picked) { return Storable{Storable::Region{picked.cluster->location.code}}; },
        },
        choice);
}

std::shared_ptr<const KRCluster> ClusterSelection::selectedCluster() const {
    // A region holds a cluster too, but only to stand for the region, so it doesn't count as a
    // picked location.
    const Cluster* picked = std::get_if<Cluster>(&choice);
    return picked ? picked->cluster : nullptr;
}

std::optional<platform::Uuid> ClusterSelection::selectedClusterId() const {
    auto cluster = selectedCluster();
    return cluster ? std::optional(cluster->id) : std::nullopt;
}

std::string localizedTitle(ClusterSelection::OptimalType type) {
    return type == ClusterSelection::OptimalType::optimalLocation ? L10n::ClustersList::optimalLocationFastestLocation()
                                                                  : L10n::ClustersList::optimalLocationCity();
}

bool isOrderedBefore(const ClusterSelection& lhs, const ClusterSelection& rhs, ClusterListSortOption sortOption) {
    // Choices by their kind, and what a country or location stands for.
    enum Kind { optimal, region, place };
    auto kind = [](const ClusterSelection& selection) {
        return selection.isOptimal()                                                ? optimal
               : std::holds_alternative<ClusterSelection::Region>(selection.choice) ? region
                                                                                    : place;
    };
    // Kinds rank as 0 for optimal, 1 for a region and 2 for a country or location. Past this line
    // both sides are of the same kind, which the `std::get` calls below rely on.
    if (kind(lhs) != kind(rhs)) return kind(lhs) < kind(rhs);
    if (kind(lhs) == region) return true;
    if (kind(lhs) == optimal)
        return std::get<ClusterSelection::OptimalType>(lhs.choice) <
               std::get<ClusterSelection::OptimalType>(rhs.choice);

    auto picked = [](const ClusterSelection& selection) -> PickedPlace {
        if (const auto* country = std::get_if<ClusterSelection::Country>(&selection.choice))
            return {country->country.get(), nullptr, country->isRecent};
        // Optimal choices and regions have returned by now, so whatever isn't a country is a
        // location.
        const auto& cluster = std::get<ClusterSelection::Cluster>(selection.choice);
        return {&cluster.cluster->location.country, cluster.cluster.get(), cluster.isRecent};
    };
    PickedPlace left = picked(lhs), right = picked(rhs);
    // Here countries are the same if their codes match, whatever else differs in them.
    return isOrderedBefore(left, right, sortOption, left.country->code == right.country->code);
}

// `isSameCountry` matters only if at least one side is a country; two locations are compared
// directly. Within one country, the country precedes its location, and a recent country row
// precedes one that isn't recent. Two country rows with the same mark give false both ways, so
// they count as equal.
bool isOrderedBefore(PickedPlace lhs, PickedPlace rhs, ClusterListSortOption sortOption, bool isSameCountry) {
    if (lhs.cluster && rhs.cluster) return isOrderedBefore(*lhs.cluster, *rhs.cluster, sortOption);
    if (!isSameCountry) return isOrderedBefore(*lhs.country, *rhs.country, sortOption);
    // A country comes before its own locations.
    return !lhs.cluster && (rhs.cluster || (lhs.isRecent && !rhs.isRecent));
}

} // namespace kestovane

using kestovane::ClusterSelection;
using Storable = ClusterSelection::Storable;

// Each alternative writes the single key under which `decode` looks for it, so the two have to
// change together.
coding::Json coding::Codec<Storable>::encode(const Storable& selection) {
    return std::visit(
        platform::Overloaded{
            [](const Storable::Country& country) { return Json{{"country", country.code}}; },
            [](const Storable::Cluster& cluster) { return Json{{"cluster", cluster.id.text()}}; },
            [](ClusterSelection::OptimalType optimal) { return Json{{"optimal", coding::encode(optimal)}}; },
            [](const Storable::Region& region) { return Json{{"region", region.code}}; },
        },
        selection.choice);
}

platform::Result<Storable> coding::Codec<Storable>::decode(const Json& json, const Path& path) {
    // A member that can't be read is passed over.
    auto member = [&]<class T>(const char* key, std::type_identity<T>) -> std::optional<T> {
        auto found = json.find(key);
        if (found == json.end()) return std::nullopt;
        // A failed read counts as an absent key: with a number under "country" and a valid UUID
        // under "cluster", the result is the cluster.
        Result<T> value = coding::decode<T>(*found);
        return value ? std::optional<T>(std::move(*value)) : std::nullopt;
    };
    if (json.is_object()) {
        // The order of the keys decides if several can be read:
        // {"country":"DE","optimal":"neigbourCountry"} gives the country.
        if (auto code = member("country", std::type_identity<std::string>())) return Storable{Storable::Country{*code}};
        if (auto type = member("optimal", std::type_identity<ClusterSelection::OptimalType>())) return Storable{*type};
        if (auto id = member("cluster", std::type_identity<platform::Uuid>())) return Storable{Storable::Cluster{*id}};
        if (auto code = member("region", std::type_identity<std::string>())) return Storable{Storable::Region{*code}};
    }
    if (json.is_string()) {
        const auto& text = json.get_ref<const std::string&>();
        // Bare strings are tried from the strictest form to the loosest: a UUID, the name of an
        // optimal choice, and only then a code of two characters.
        if (auto id = platform::Uuid::parse(text)) return Storable{Storable::Cluster{*id}};
        if (auto type = fromRaw<ClusterSelection::OptimalType>(text)) return Storable{*type};
        if (kestovane::characterCount(text) == 2) {
            std::string code;
            // The root locale keeps the result independent of the device's language; Turkish rules
            // would give "it" a dotted capital I. So "de" is read as "DE". The conversion appends
            // to `code`, which therefore starts out empty.
            icu::UnicodeString::fromUTF8(text).toUpper(icu::Locale::getRoot()).toUTF8String(code);
            return Storable{Storable::Country{code}};
        }
    }
    // One of the four would have done.
    const Path country{&path, "country"}, cluster{&country, "cluster"}, optimal{&cluster, "optimal"};
    // Reached by objects without a readable key, by strings of no known form and by other JSON
    // types. Each step of the path points to the one before it, so the steps are named locals that
    // live until the error is made.
    return platform::fail(
        decodingError(DecodingError::Kind::dataCorrupted, {&optimal, "region"}, "Can't decode value"));
}
