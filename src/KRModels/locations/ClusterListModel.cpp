/*
 * Orders, titles and flattens the sections and rows of the location picker. The constructor lays
 * the sections out one after another, and a section's title becomes an ordinary row of the flat
 * list. The comparisons therefore have to place titles, optimal choices and places against each
 * other. Rows that stand for a country or location are reduced to a `PickedPlace` and compared
 * through it, while other kinds follow the order of the variant's alternatives, so reordering
 * those alternatives changes what the user sees.
 */
#include "KRModels/locations/ClusterListModel.h"

#include "Localizations/ClustersList.h"
#include "platform/Overloaded.h"

namespace kestovane {

using platform::Overloaded;
using Section = ClusterListModel::Section;
using SectionType = Section::SectionType;
using Item = ClusterListModel::Item;
using OptimalType = ClusterSelection::OptimalType;

namespace {

// The sign is tested before the cast, which would turn -1 into a huge number. With three rows,
// both -1 and 3 give the fallback. It is static so that the returned reference stays valid after
// the call; a reference to a real row lasts only until the vector changes.
const Item& at(const std::vector<Item>& items, std::ptrdiff_t index) {
    static const Item beyond{OptimalType::optimalLocation};
    return index >= 0 && static_cast<std::size_t>(index) < items.size() ? items[index] : beyond;
}

/// The country or location of a row; nothing for other rows.
std::optional<PickedPlace> placeOf(const Item& item) {
    // The result holds bare pointers into objects that the row shares, so it must not be used once
    // their last owner is gone.
    auto ofCluster = [](const KRCluster& cluster, bool isRecent) {
        return PickedPlace{&cluster.location.country, &cluster, isRecent};
    };
    return std::visit(
        Overloaded{
            [&](const ClusterSelection::Country& row) -> std::optional<PickedPlace> {
                return PickedPlace{row.country.get(), nullptr, row.isRecent};
            },
            [&](const ClusterSelection::Cluster& row) -> std::optional<PickedPlace> {
                return ofCluster(*row.cluster, row.isRecent);
            },
            [&](const Item::Location& row) -> std::optional<PickedPlace> { return ofCluster(*row.cluster, false); },
            [](const auto&) -> std::optional<PickedPlace> { return std::nullopt; },
        },
        item.row);
}

/// A region's title stands above the region's rows, any other title above all rows.
bool isTitleBefore(const SectionType& title, PickedPlace row, ClusterListSortOption sortOption) {
    // The row's own region needs the equality test, because a strict order says false for equal
    // regions and the title would then not precede its own rows.
    const auto* section = std::get_if<Section::Region>(&title.value);
    return !section || *section->region == row.country->region ||
           isOrderedBefore(*section->region, row.country->region, sortOption);
}

} // namespace

// MARK: sections

bool SectionType::isSectionHeaderAvailable() const {
    if (const auto* filter = std::get_if<KRClusterListFilter>(&value))
        return kestovane::isSectionHeaderAvailable(*filter);
    // Recents, favourites and regions are left with a title; a filter's section has already been
    // settled by the filter's own rule.
    return *this != SectionType{Fixed::header} && *this != SectionType{Fixed::optimal};
}

std::optional<std::string> SectionType::localizedTitle() const {
    return std::visit(Overloaded{
                          [](KRClusterListFilter filter) { return std::optional(kestovane::localizedTitle(filter)); },
                          [](const Region& section) { return std::optional(section.region->localizedName); },
                          [](Fixed fixed) {
                              return fixed == Fixed::favourites
                                         ? std::optional(L10n::ClustersList::sectionHeaderFavourites())
                                     : fixed == Fixed::recents
                                         ? std::optional(L10n::ClustersList::sectionHeaderRecentlyUsed())
                                         : std::nullopt;
                          },
                      },
                      value);
}

const Item& Section::operator[](std::ptrdiff_t index) const { return at(items, index); }

bool isOrderedBefore(const Section& lhs, const Section& rhs, ClusterListSortOption sortOption) {
    return isOrderedBefore(lhs.type, rhs.type, sortOption);
}

bool isOrderedBefore(const SectionType& lhs, const SectionType& rhs, ClusterListSortOption sortOption) {
    // Fixed sections have index 0, regions 1 and filters 2, so favourites come before any region.
    // Past this line both sides hold the same alternative, and `std::get` on the right one can't
    // throw.
    if (lhs.value.index() != rhs.value.index()) return lhs.value.index() < rhs.value.index();
    return std::visit(Overloaded{
                          [&](const Section::Region& section) {
                              return isOrderedBefore(*section.region, *std::get<Section::Region>(rhs.value).region,
                                                     sortOption);
                          },
                          [&]<class Other>(Other value) { return value < std::get<Other>(rhs.value); },
                      },
                      lhs.value);
}

// MARK: rows

std::optional<ClusterSelection> Item::selection() const {
    // A city row picks its whole location, without the mark of a recent one. Optimal, country and
    // location rows are wrapped as they are and keep theirs.
    return std::visit(
        Overloaded{
            [](KRClusterListFilter) { return std::optional<ClusterSelection>(); },
            [](const SectionType&) { return std::optional<ClusterSelection>(); },
            [](const Location& row) { return std::optional(ClusterSelection{ClusterSelection::Cluster{row.cluster}}); },
            [](const auto& row) { return std::optional(ClusterSelection{row}); },
        },
        row);
}

std::vector<Item> Item::optimalItems(KRClusterListFilter filter) {
    if (!hasOptimalItems(filter)) return {};
    // The two stand in the order of their enumeration, so sorting the section leaves them in
    // place.
    return {{OptimalType::optimalLocation}, {OptimalType::neigbourCountry}};
}

bool isOrderedBefore(const Item& lhs, const Item& rhs, ClusterListSortOption sortOption) {
    std::optional<PickedPlace> left = placeOf(lhs), right = placeOf(rhs);
    // Countries are compared by value and not by pointer, as two rows may point to separate copies
    // of one country.
    if (left && right) return isOrderedBefore(*left, *right, sortOption, *left->country == *right->country);
    const auto *leftTitle = std::get_if<SectionType>(&lhs.row), *rightTitle = std::get_if<SectionType>(&rhs.row);
    if (leftTitle && right) return isTitleBefore(*leftTitle, *right, sortOption);
    // The mirror of the case above: a row precedes a title exactly when the title doesn't precede
    // the row. Against the favourites' title, which stands above all rows, this gives false.
    if (rightTitle && left) return !isTitleBefore(*rightTitle, *left, sortOption);
    // Headers, then optimal choices, then the rest, as the kinds of rows are listed.
    if (lhs.row.index() != rhs.row.index()) return lhs.row.index() < rhs.row.index();
    return std::visit(Overloaded{
                          [&](const SectionType& title) {
                              return isOrderedBefore(title, std::get<SectionType>(rhs.row), sortOption);
                          },
                          [&]<class Other>(const Other& value) {
                              // Only filters and optimal choices get this far, since two places
                              // were settled above. The compile-time test is there because the
                              // lambda is instantiated for the place rows too.
                              if constexpr (std::is_enum_v<Other>) return value < std::get<Other>(rhs.row);
                              return false;
                          },
                      },
                      lhs.row);
}

bool sortByDate(const Item& lhs, const Item& rhs, ClusterListSortOption sortOption) {
    auto date = [](const Item& item) -> std::optional<platform::Date> {
        std::optional<PickedPlace> place = placeOf(item);
        if (!place) return std::nullopt;
        // A location row goes by its own last use, a country row by the country's.
        return place->cluster ? place->cluster->lastConnectionDate : place->country->lastConnectionDate;
    };
    auto left = date(lhs), right = date(rhs);
    // If either row has no date, as with titles and optimal choices, the usual order of rows
    // decides.
    return left && right ? *left < *right : isOrderedBefore(lhs, rhs, sortOption);
}

// MARK: the list

ClusterListModel::ClusterListModel(const std::vector<Section>& sections) {
    for (const Section& section : sections) {
        // The title is added even if the section has no rows, so empty sections have to be dropped
        // by the caller, as `Builder::model` does.
        if (section.type.isSectionHeaderAvailable()) items_.push_back({section.type});
        items_.insert(items_.end(), section.begin(), section.end());
    }
}

const Item& ClusterListModel::operator[](std::ptrdiff_t index) const { return at(items_, index); }

void ClusterListModel::replaceSubrange(std::size_t begin, std::size_t end, const std::vector<Item>& items) {
    // `erase` returns the position behind the removed rows, and inserting there keeps the rest in
    // order. Replacing rows 1 to before 3 of five by a single row leaves four; with `begin` equal
    // to `end` nothing is removed.
    auto place = items_.erase(items_.begin() + begin, items_.begin() + end);
    items_.insert(place, items.begin(), items.end());
}

ClusterListModel ClusterListModel::default_(KRClusterListFilter filter, SortOption sortOption) {
    // Without locations the favourites and the filter's own section are empty and dropped, so at
    // most the optimal choices remain.
    return Builder::model({}, filter, "", sortOption);
}

} // namespace kestovane
