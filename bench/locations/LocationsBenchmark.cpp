// What the location picker costs with 5,000 locations: each letter of a search term, beside reading the same locations
// from the API's JSON.

#include "KRModels/Settings/SettingsUI.h"
#include "KRModels/locations/ClusterListModel.h"
#include "KRModels/locations/LocationCluster.h"
#include "KRModels/locations/LocationSearch.h"
#include "KRModels/locations/StableSort.h"
#include "coding/Json.h"

#include <benchmark/benchmark.h>
#include <random>

using namespace kestovane;

namespace {

constexpr int count = 5000;
const ClusterListSortOption byName, byLoad = ClusterListSortOption::byLoadAscending;

/// As the API lists them: in no order, some of each kind.
const std::string& json() {
    // The first caller makes the text and later ones get the same, so making it costs once and
    // each benchmark here reads equal input.
    static const std::string text = [] {
        // With a fixed seed the countries, types, names and loads are the same in each run of the
        // program. The ids don't come from this generator.
        std::mt19937 random(1);
        constexpr std::pair<const char*, const char*> countries[] = {
            {"DE", "Germany"}, {"GB", "United Kingdom"}, {"US", "United States"}, {"FR", "France"},  {"JP", "Japan"},
            {"BR", "Brazil"},  {"TR", "Türkiye"},        {"CA", "Canada"},        {"SE", "Sweden"},  {"GR", "Greece"},
            {"GE", "Georgia"}, {"ZA", "South Africa"},   {"AU", "Australia"},     {"CH", "Schweiz"}, {"AE", "Emirates"},
        };
        // Generic stands here twice, so it is drawn about twice as often as another type: of 5,000
        // locations some 1,670 are generic and some 830 double.
        constexpr const char* types[] = {"generic", "generic", "static", "double", "obfuscated", "dedicated_ip"};
        auto make = [&](const std::string& type) {
            const auto& [code, country] = countries[random() % std::size(countries)];
            KRAPICluster cluster;
            cluster.id = platform::Uuid::random();
            cluster.type = type;
            cluster.regionCode = "EU";
            cluster.region = "Europe";
            cluster.countryCode = code;
            cluster.country = country;
            // One letter, repeated one to five times, as in "San cccberg". That allows at most 26
            // * 5 = 130 names, so many locations share one.
            cluster.location = "San " + std::string(1 + random() % 5, char('a' + random() % 26)) + "berg";
            cluster.connectionName = "xx-yyy-st" + std::to_string(100 + random() % 900) + ".node.example";
            cluster.pubKey = std::string(44, 'k');
            cluster.load = random() % 100;
            cluster.tags = {"p2p", "physical"};
            return cluster;
        };
        std::vector<KRAPICluster> clusters;
        for (int i = 0; i < count; ++i) {
            KRAPICluster& cluster = clusters.emplace_back(make(types[random() % std::size(types)]));
            // The second cluster hangs on the first and doesn't count towards the 5,000.
            if (cluster.type == "double") cluster.transitCluster = std::make_shared<KRAPICluster>(make("transit"));
        }
        return coding::toJson(clusters);
    }();
    return text;
}

std::vector<KRAPICluster> read() { return coding::fromJson<std::vector<KRAPICluster>>(json()).value(); }

// Takes each record through its stored form to what the list shows, then sorts by name. `type`
// starts from this order, also when it asks for rows by load.
KRClusters open(const std::vector<KRAPICluster>& records) {
    KRClusters clusters;
    for (const KRAPICluster& record : records) {
        LocationCluster stored(record, false, false, record.type == "dedicated_ip");
        // The size before adding is the record's index, so records 0, 500 and so on up to 4,500
        // get a date: ten in all, each different.
        if (clusters.size() % 500 == 0) stored.lastConnectionDate = platform::Date{double(clusters.size())};
        clusters.push_back(std::make_shared<const KRCluster>(KRCluster::from(stored).value()));
    }
    stableSort(clusters, isOrderedBefore(byName));
    return clusters;
}

double secondsSince(std::chrono::steady_clock::time_point start) {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// The shortest of ten runs.
double readingSeconds() {
    // Measured at the first call and then kept, so all percentages have the same base. The first
    // run may also have to make the JSON text, which the shortest of ten leaves out.
    static const double seconds = [] {
        double shortest = 1e9;
        for (int i = 0; i < 10; ++i) {
            auto start = std::chrono::steady_clock::now();
            benchmark::DoNotOptimize(read());
            shortest = std::min(shortest, secondsSince(start));
        }
        return shortest;
    }();
    return seconds;
}

template <class Work>
void run(benchmark::State& state, const Work& work) {
    // Has to come before the clock starts, as the first call reads the JSON ten times.
    const double reading = readingSeconds();
    auto start = std::chrono::steady_clock::now();
    for (auto _ : state) benchmark::DoNotOptimize(work());
    // If reading takes 20 ms and 50 iterations take 0.5 s, one takes 10 ms, which is 50 %.
    state.counters["% of reading"] = 100 * secondsSince(start) / double(state.iterations()) / reading;
}

void readJson(benchmark::State& state) { run(state, read); }

void openPicker(benchmark::State& state) {
    // The records are read once, while the lambda is made. What is timed is converting and sorting
    // them and building the search.
    run(state, [records = read()] { return LocationSearch(open(records)); });
}

void type(benchmark::State& state, const std::string& searchTerm, ClusterListSortOption sortOption) {
    const KRClusters clusters = open(read());
    const LocationSearch search(clusters);
    const auto& favourites = KRSettings::standard().ui.favouriteClusters;
    std::vector<LocationSelectionConfig> marked;
    // Takes the locations at 0, 100 and so on up to 1,900 in the order of names.
    for (int i = 0; i < 20; ++i) marked.emplace_back(*clusters[i * 100]);
    favourites.set(marked);
    auto rows = [&] {
        benchmark::DoNotOptimize(ClusterListModel::Builder::recents(clusters, sortOption));
        return ClusterListModel::Builder::model(search.matching(searchTerm), KRClusterListFilter::locations, searchTerm,
                                                sortOption);
    };
    run(state, rows);
    // Counted while the favourites are still set, so that it describes the rows that were timed.
    state.counters["rows"] = double(rows().size());
    // The settings are shared, so favourites left behind would be there for the next benchmark.
    favourites.set({});
}

BENCHMARK(readJson)->Unit(benchmark::kMillisecond);
BENCHMARK(openPicker)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(type, nothing, "", byName)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(type, nothing_by_load, "", byLoad)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(type, s, "s", byName)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(type, g, "g", byName)->Unit(benchmark::kMillisecond);
// Two of the countries begin with "ge", Germany and Georgia; the next letter leaves one.
BENCHMARK_CAPTURE(type, ge, "ge", byName)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(type, ger, "ger", byName)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(type, germany_b, "germany b", byName)->Unit(benchmark::kMillisecond);

} // namespace
