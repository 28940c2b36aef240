/*
 * Checks the location picker's list model: which sections and rows it builds for a filter and a
 * search term, which clusters count as recent, and how rows compare and sort. The text functions
 * turn sections and rows into short strings, so a whole list can be compared as one line. The
 * tests share a fixture because the builder takes favourites from the standard settings, which
 * outlive a single test. The last test feeds random lists to the sorting code and checks that no
 * element is lost or added.
 */
#include "KRModels/Settings/SettingsUI.h"
#include "KRModels/locations/ClusterListModel.h"
#include "KRModels/locations/LocationSelectionConfig.h"
#include "KRModels/locations/StableSort.h"
#include "Locations.h"
#include "platform/Overloaded.h"

#include <gtest/gtest.h>
#include <random>

using namespace kestovane;
using Section = ClusterListModel::Section;
using Item = ClusterListModel::Item;
using Fixed = Section::SectionType::Fixed;
using OptimalType = ClusterSelection::OptimalType;
using enum KRClusterListFilter;

namespace {

// Brackets set a section title apart from a row, so [locations] cannot be mistaken for a place.
std::string text(const Section::SectionType& type) {
    return std::visit(platform::Overloaded{
                          [](const Section::Region& section) { return "[" + section.region->code + "]"; },
                          [](auto value) { return "[" + std::string(coding::caseName(value)) + "]"; },
                      },
                      type.value);
}

std::string text(const Item& item) {
    return std::visit(platform::Overloaded{
                          [](const Section::SectionType& type) { return text(type); },
                          [](const ClusterSelection::Country& row) { return row.country->code; },
                          [](const ClusterSelection::Cluster& row) { return row.cluster->location.name; },
                          [](const Item::Location& row) { return row.location->name; },
                          [](auto value) { return std::string(coding::caseName(value)); },
                      },
                      item.row);
}

std::string text(const auto& items) {
    std::string all;
    // Picks the overload for Item, since a plain function wins over this template when both fit
    // equally well.
    for (const Item& item : items) all += (all.empty() ? "" : ", ") + text(item);
    return all;
}

const ClusterListSortOption byName;

struct ClusterListModelTest : testing::Test {
    const Setting<std::vector<LocationSelectionConfig>>& favourites = KRSettings::standard().ui.favouriteClusters;
    // Runs even when a test stops early, so favourites do not leak into the next test.
    ~ClusterListModelTest() override { favourites.set({}); }
};

} // namespace

TEST_F(ClusterListModelTest, HasSectionsByFilterAndSearchTerm) {
    auto berlin = cluster(record(1, "DE", "Berlin")), paris = cluster(record(2, "FR", "Paris", "static"));
    auto europe = cluster(record(3, "EU", "Europe", "region")), transit = cluster(record(4, "CH", "Bern", "transit"));
    // Paris is in twice and ahead of Berlin, so the rows also show that duplicates are dropped and
    // that the builder makes the order.
    const KRClusters clusters = {paris, transit, berlin, europe, paris};

    auto rows = [&](KRClusterListFilter filter, const char* searchTerm = "") {
        return text(ClusterListModel::Builder::model(clusters, filter, searchTerm, byName));
    };
    EXPECT_EQ(rows(locations), "optimalLocation, neigbourCountry, [locations], Berlin, Paris");
    // Even a blank counts as a search term: it hides the two optimal rows but filters out neither
    // city.
    EXPECT_EQ(rows(locations, " "), "[locations], Berlin, Paris");
    EXPECT_EQ(rows(physical), "optimalLocation, neigbourCountry, Berlin, Paris");
    favourites.set({LocationSelectionConfig(*paris), LocationSelectionConfig(*europe)});
    // Paris is listed again below its section, as a favourite is not taken out of the rest. Under
    // a search term, as in the next check, the favourites section goes.
    EXPECT_EQ(rows(all), "[favourites], Paris, Europe, Berlin, Paris");
    EXPECT_EQ(rows(all, "p"), "Berlin, Paris");

    EXPECT_EQ(text(ClusterListModel::default_(spotlight, byName)), "optimalLocation, neigbourCountry");
    EXPECT_EQ(text(ClusterListModel::default_(all, byName)), "");
    // An index out of range gives the optimal location instead of failing.
    EXPECT_EQ(ClusterListModel()[-1], Item{OptimalType::optimalLocation});
}

TEST_F(ClusterListModelTest, RecentsAreTheLastThree) {
    KRClusters clusters;
    // The days are out of order, and day 0 gets no date, so it cannot count as recent.
    for (int day : {3, 1, 5, 2, 4, 0}) {
        LocationCluster location = record(day + 1, "DE", "Day" + std::to_string(day), "generic", 50);
        if (day) location.lastConnectionDate = platform::Date{day * 86400.0};
        clusters.push_back(cluster(location));
    }
    std::vector<Item> recents = ClusterListModel::Builder::recents(clusters, byName);
    EXPECT_EQ(text(recents), "Day5, Day4, Day3");
    // The records were made with 50 as their last argument, but a recent row shows a load of 0.
    EXPECT_EQ(std::get<ClusterSelection::Cluster>(recents[0].row).cluster->load.load, 0);
    EXPECT_TRUE(std::get<ClusterSelection::Cluster>(recents[0].row).isRecent);
}

TEST_F(ClusterListModelTest, RowsHaveAnOrder) {
    auto berlin = cluster(record(1, "DE", "Berlin")), london = cluster(record(2, "GB", "London"));
    LocationCluster tokyo = record(3, "JP", "Tokyo");
    tokyo.regionCode = "AP";
    tokyo.region = "Asia";
    auto asia = cluster(tokyo);
    auto country = [](const auto& cluster, bool isRecent = false) {
        // The country pointer points into the cluster, which is passed along with it.
        return Item{ClusterSelection::Country{{cluster, &cluster->location.country}, isRecent}};
    };
    auto region = [](const auto& cluster) {
        return Item{Section::SectionType{Section::Region{{cluster, &cluster->location.country.region}}}};
    };
    const std::vector<Item> inOrder = {
        {locations},
        {all},
        {OptimalType::optimalLocation},
        {OptimalType::neigbourCountry},
        {Section::SectionType{Fixed::recents}},
        {Section::SectionType{Fixed::favourites}},
        region(asia),
        region(berlin),
        {Section::SectionType{physical}},
        country(berlin, true),
        country(berlin),
        {ClusterSelection::Cluster{berlin}},
        country(london),
        {Item::Location{{london, &london->location}, london}},
    };
    // Goes through all 14 by 14, or 196, ordered pairs, so it also checks that no item comes
    // before itself and that no pair is ordered both ways.
    for (std::size_t i = 0; i < inOrder.size(); ++i)
        for (std::size_t j = 0; j < inOrder.size(); ++j)
            EXPECT_EQ(isOrderedBefore(inOrder[i], inOrder[j], byName), i < j) << text(inOrder[i]) << text(inOrder[j]);
}

// Several of the picker's orders contradict themselves; the address sanitizer watches what sorting does with them.
TEST_F(ClusterListModelTest, AnyListCanBeSorted) {
    // A fixed seed, so a failing round can be repeated with the same build.
    std::mt19937 random(1);
    auto any = [&](auto... values) {
        std::common_type_t<decltype(values)...> all[] = {values...};
        return all[random() % sizeof...(values)];
    };
    for (int round = 0; round < 200; ++round) {
        KRClusters clusters;
        std::vector<ClusterSelection> selections;
        std::vector<Item> items;
        for (std::size_t count = random() % 100; count > 0; --count) {
            // Only 50 different numbers are drawn, so they can repeat within a list. The index
            // random() % 9 needs KRClusterType to have at least nine cases.
            LocationCluster location =
                record(random() % 50, any("DE", "FR", "JP"), any("A", "B", "C"),
                       std::string(coding::rawValue(coding::allCases<KRClusterType>()[random() % 9])), random() % 4);
            if (random() % 2)
                location.exitLocation = record(100, any("DE", "FR"), any("A", "B"), any("exit", "double"));
            if (random() % 2) location.lastConnectionDate = platform::Date{double(random() % 5)};
            location.regionCode = any("EU", "AP", "AM");
            auto one = clusters.emplace_back(cluster(location));
            ClusterSelection::Country country{{one, &one->location.country}, random() % 2 == 0};
            selections.push_back(any(ClusterSelection{ClusterSelection::Region{one}}, ClusterSelection{country},
                                     ClusterSelection{ClusterSelection::Cluster{one}},
                                     ClusterSelection{OptimalType::neigbourCountry}));
            items.push_back(any(Item{ClusterSelection::Cluster{one}}, Item{country},
                                Item{Section::SectionType{Section::Region{{one, &one->location.country.region}}}},
                                Item{Section::SectionType{spotlight}}, Item{OptimalType::optimalLocation}));
        }
        ClusterListSortOption option{
            any(ClusterListSortOption::SortField::alphabetically, ClusterListSortOption::SortField::byLoad),
            any(ClusterListSortOption::SortDirection::ascending, ClusterListSortOption::SortDirection::descending)};
        std::vector<ClusterSelection> sortedSelections = selections;
        // std::stable_sort has undefined behaviour without a strict weak ordering, which these
        // orders do not always give. No particular sequence can be expected of them either, so the
        // check below looks only at the elements.
        stableSort(sortedSelections, isOrderedBefore(option));
        EXPECT_TRUE(std::ranges::is_permutation(sortedSelections, selections));
        std::vector<Item> sortedItems = items;
        stableSort(sortedItems, isOrderedBefore(option));
        // Works on the list sorted just before, so rows that the date leaves equal keep the order
        // of that first sort.
        stableSort(sortedItems, [&](const Item& lhs, const Item& rhs) { return sortByDate(lhs, rhs, option); });
        EXPECT_TRUE(std::ranges::is_permutation(sortedItems, items));
        // Favourites are empty here and the filter adds no rows of its own, so there is at most
        // one row per cluster.
        EXPECT_LE(ClusterListModel::Builder::model(clusters, all, "", option).size(), clusters.size());
    }
}
