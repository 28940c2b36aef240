/*
 * Builds the picker's rows from the given locations. Both entry points narrow the locations with a
 * predicate, turn them into unique rows and sort these. Without a search term the result also
 * depends on the favourites in the shared settings, which are read anew at each call.
 */
#include "KRModels/Settings/SettingsUI.h"
#include "KRModels/locations/ClusterListModel.h"
#include "KRModels/locations/LocationSelectionConfig.h"
#include "KRModels/locations/StableSort.h"

#include <unordered_set>

namespace kestovane {

using Section = ClusterListModel::Section;
using Item = ClusterListModel::Item;

namespace {

/// Whether the location has a row of its own.
bool isListed(const KRCluster& cluster) {
    return cluster.type != KRClusterType::transit && cluster.type != KRClusterType::exit &&
           cluster.type != KRClusterType::region;
}

/// The rows of the chosen locations, each once.
template <class IsChosen>
std::vector<Item> rows(const KRClusters& clusters, bool isRecent, const IsChosen& isChosen) {
    std::vector<Item> items;
    std::unordered_set<Item> known(clusters.size());
    for (const auto& cluster : clusters) {
        if (!isChosen(*cluster)) continue;
        Item item{ClusterSelection::Cluster{cluster, isRecent}};
        // The set receives a copy, so the row can still be moved into the list. Of equal rows the
        // first stays, and the order of the input is kept.
        if (known.insert(item).second) items.push_back(std::move(item));
    }
    return items;
}

} // namespace

ClusterListModel ClusterListModel::Builder::model(const KRClusters& clusters, KRClusterListFilter clusterListFilter,
                                                  const std::string& searchTerm, SortOption sortOption) {
    using enum Section::SectionType::Fixed;
    std::vector<Section> sections;
    if (searchTerm.empty()) {
        const auto marked = KRSettings::standard().ui.favouriteClusters.get();
        // Favourites don't pass through `isListed`, so a marked location can appear here without
        // having a row in the main section.
        auto isFavourite = [&](const KRCluster& cluster) { return contains(marked, cluster); };
        sections.push_back({{optimal}, Item::optimalItems(clusterListFilter)});
        sections.push_back({{favourites}, rows(clusters, false, isFavourite)});
    }
    sections.push_back({{clusterListFilter}, rows(clusters, false, isListed)});

    std::erase_if(sections, [](const Section& section) { return section.items.empty(); });
    // Sorting stays within each section; the sections themselves keep the order in which they were
    // added.
    for (Section& section : sections) stableSort(section.items, isOrderedBefore(sortOption));
    return ClusterListModel(sections);
}

std::vector<Item> ClusterListModel::Builder::recents(const KRClusters& clusters, SortOption sortOption) {
    KRClusters used;
    for (const auto& cluster : clusters)
        if (isListed(*cluster) && cluster->lastConnectionDate)
            used.push_back(std::make_shared<const KRCluster>(cluster->settingLoad({0})));
    std::vector<Item> items = rows(used, true, isListed);
    stableSort(items, [&](const Item& lhs, const Item& rhs) { return sortByDate(lhs, rhs, sortOption); });
    // The sort puts the oldest first. Locations used on days 1, 5, 3 and 9 become 1, 3, 5, 9, then
    // 9, 5, 3, 1, and the cut below leaves 9, 5, 3.
    std::ranges::reverse(items);
    // The minimum keeps `resize` from filling a shorter list up with default rows.
    items.resize(std::min<std::size_t>(items.size(), 3));
    return items;
}

} // namespace kestovane
