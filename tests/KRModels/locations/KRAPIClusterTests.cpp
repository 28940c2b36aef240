#include "KRModels/locations/KRAPICluster.h"
#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;

namespace {

KRAPICluster cluster(std::string type, std::string location, bool hasEntries = false,
                     std::shared_ptr<KRAPICluster> transit = nullptr) {
    KRAPICluster cluster;
    cluster.type = std::move(type);
    cluster.countryCode = "DE";
    cluster.location = std::move(location);
    cluster.info.emplace(hasEntries ? 1 : 0);
    cluster.transitCluster = std::move(transit);
    return cluster;
}

} // namespace

TEST(KRAPIClusterTest, CountriesWithASingleLocation) {
    auto transit = std::make_shared<KRAPICluster>(cluster("generic", "Bonn"));
    const struct {
        std::vector<KRAPICluster> clusters;
        bool single, singleWhenRestricted; // of the first
    } cases[] = {
        {{cluster("generic", "Berlin"), cluster("generic", "Berlin")}, true, true},
        {{cluster("generic", "K\u00f6ln"), cluster("generic", "Ko\u0308ln")}, true, true},
        {{cluster("generic", "Berlin"), cluster("generic", "Bonn", true)}, false, true},
        {{cluster("generic", "Berlin", true), cluster("generic", "Bonn", true)}, false, false},
        {{cluster("generic", "Berlin", true), cluster("static", "Bonn", true)}, true, true},
        {{cluster("generic", "Berlin"), cluster("double", "Berlin", false, transit)}, false, true},
    };
    for (const auto& [clusters, single, singleWhenRestricted] : cases) {
        EXPECT_FALSE(clusters[0].countryHasSingleLocation());
        EXPECT_TRUE(clusters[0].countryHasSingleLocationInRestrictedMode());
        auto resolved = KRAPICluster::resolveCountryHasSingleLocationFlag(clusters);
        ASSERT_EQ(resolved.size(), clusters.size());
        EXPECT_EQ(resolved[0].countryHasSingleLocation(), single);
        EXPECT_EQ(resolved[0].countryHasSingleLocationInRestrictedMode(), singleWhenRestricted);
    }
    // A transit cluster is resolved too, as a copy.
    auto resolved = KRAPICluster::resolveCountryHasSingleLocationFlag(cases[5].clusters);
    EXPECT_EQ(resolved[1].transitCluster->_countryHasManyLocations, true);
    EXPECT_EQ(transit->_countryHasManyLocations, std::nullopt);
}

TEST(KRAPIClusterTest, ALongChainOfTransitsIsReleased) {
    std::shared_ptr<KRAPICluster> chain;
    for (int i = 0; i < 200'000; ++i) chain = std::make_shared<KRAPICluster>(cluster("", "", false, chain));
}

TEST(KRAPIClusterTest, AnAnswerWithTooManyTransitsIsRefused) {
    auto read = [](int transits) {
        std::string begin = R"({"id":"00000000-0000-0000-0000-000000000000","type":"","countryCode":"","country":"",)"
                            R"("location":"","connectionName":"","load":0,"tags":[],"transitCluster":)";
        std::string text = "null";
        for (int i = 0; i < transits; ++i) text.insert(0, begin).push_back('}');
        return coding::fromJson<KRAPICluster>(text);
    };
    EXPECT_TRUE(read(511));
    EXPECT_NE(read(513).error().as<coding::DecodingError>(), nullptr);
}
