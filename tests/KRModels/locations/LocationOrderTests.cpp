#include "KRModels/locations/ClusterListModel.h"
#include "KRModels/locations/LocationSearch.h"
#include "KRModels/locations/StableSort.h"
#include "Locations.h"

#include <gmock/gmock.h>
#include <random>

using namespace kestovane;
using namespace testing;
using enum ClusterListSortOption::SortField;
using enum ClusterListSortOption::SortDirection;

namespace {

std::string cities(const KRClusters& clusters) {
    std::string names;
    for (const auto& cluster : clusters) names += (names.empty() ? "" : " ") + cluster->location.name;
    return names;
}

std::shared_ptr<const KRCluster> multihop(std::uint64_t id, const std::string& countryCode, const std::string& city,
                                          const std::optional<std::string>& exit) {
    LocationCluster location = record(id, countryCode, city, "double");
    if (exit) location.exitLocation = record(id + 100, "US", *exit, "exit");
    return cluster(location);
}

} // namespace

TEST(LocationOrder, PutsTypesFirstThenNamesOrLoads) {
    const KRClusters clusters = {
        multihop(1, "DE", "Bonn", "Zion"),
        multihop(2, "DE", "Kiel", "Ames"),
        multihop(3, "DE", "Ulm", std::nullopt),
        multihop(4, "CH", "Genf", "Zion"),
        cluster(record(12, "FR", "Metz", "dedicated_ip")),
        cluster(record(5, "FR", "Paris", "static")),
        cluster(record(6, "FR", "Lyon", "obfuscated")),
        cluster(record(7, "FR", "Nice", "skyva_line")),
        cluster(record(8, "DE", "Munich", "generic", 10)),
        cluster(record(9, "DE", "Älm", "generic", 30)),
        cluster(record(10, "DE", "Berlin", "generic", 30)),
        cluster(record(11, "AT", "Vienna", "generic", 99)),
    };
    const std::tuple<ClusterListSortOption, const char*> orders[] = {
        {{alphabetically, ascending}, "Vienna Älm Berlin Munich Nice Lyon Paris Ulm Kiel Bonn Genf Metz"},
        {{alphabetically, descending}, "Munich Berlin Älm Vienna Nice Lyon Paris Genf Ulm Bonn Kiel Metz"},
        {{byLoad, ascending}, "Vienna Munich Älm Berlin Nice Lyon Paris Ulm Kiel Bonn Genf Metz"},
        {{byLoad, descending}, "Vienna Älm Berlin Munich Nice Lyon Paris Ulm Bonn Kiel Genf Metz"},
    };
    for (const auto& [option, expected] : orders) {
        KRClusters sorted = clusters;
        stableSort(sorted, isOrderedBefore(option));
        EXPECT_EQ(cities(sorted), expected) << coding::rawValue(option.field) << coding::rawValue(option.direction);
    }
    EXPECT_EQ(cities(sortByLoad({clusters[9], clusters[8], clusters[10]}, descending)), "Älm Berlin Munich");
}

// Its use is with orders that contradict themselves, which the address sanitizer watches.
TEST(StableSort, KeepsEveryElementWhateverTheOrder) {
    std::mt19937 random(1);
    for (int size = 0; size < 70; ++size) {
        std::vector<std::string> names(size);
        for (int i = 0; i < size; ++i) names[i] = "a text that stands on the heap " + std::to_string(i);
        std::vector<std::string> sorted = names;
        stableSort(sorted, [&](const auto&, const auto&) { return random() % 2 == 0; });
        EXPECT_THAT(sorted, UnorderedElementsAreArray(names));
        stableSort(sorted, std::less<>());
        EXPECT_TRUE(std::ranges::is_sorted(sorted));
    }
    std::vector<std::pair<int, int>> pairs{{2, 1}, {1, 1}, {2, 2}, {1, 2}, {2, 3}};
    stableSort(pairs, [](auto a, auto b) { return a.first < b.first; });
    EXPECT_THAT(pairs, ElementsAre(Pair(1, 1), Pair(1, 2), Pair(2, 1), Pair(2, 2), Pair(2, 3)));
}

TEST(LocationSearch, FindsWordsCodesAndInitials) {
    EXPECT_THAT(searchStrings("New  York\nCity a"), ElementsAre("city", "new", "nya", "york"));
    EXPECT_THAT(searchStrings("x"), IsEmpty());

    LocationCluster london = record(1, "GB", "London");
    london.tags = {"virtual", "physical"};
    LocationCluster abidjan = record(4, "CI", "Abidjan", "static");
    abidjan.hostname = "ci-abj-st014.example";
    KRClusters clusters = {cluster(london), cluster(record(2, "US", "New York")), cluster(record(3, "TR", "Iğdır")),
                           cluster(abidjan)};
    EXPECT_THAT(searchStrings(*clusters[0]),
                IsSupersetOf({"uk", "gb", "gbr", "united", "kingdom", "london", "virtual"}));
    const LocationSearch search(clusters);
    const std::pair<const char*, const char*> terms[] = {
        {"", "London New York Iğdır Abidjan"},
        {"u", "London New York"},
        {"uni", "London New York"},
        {"united k", "London"},
        {"NY", "New York"},
        {"york n", "New York"},
        {"York, New", "New York"},
        {"cote d'iv", "Abidjan"},
        {"014", "Abidjan"},
        {"igd", "Iğdır"},
        {"ork", ""},
        {" Virt ", "London"},
        {"physical", ""},
        {"new kingdom", ""},
    };
    for (const auto& [term, found] : terms) EXPECT_EQ(cities(search.matching(term)), found) << term;
}
