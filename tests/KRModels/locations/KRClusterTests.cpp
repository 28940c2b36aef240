#include "KRModels/locations/ModelProtocols.h"
#include "ListedLog.h"
#include "Locations.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(KRClusterTest, CutsALocationThatLeadsBackToItself) {
    ListedLog log;
    auto self = std::make_shared<LocationCluster>(record(1, "DE", "Berlin", "double"));
    self->exitLocation = self;
    EXPECT_EQ(KRCluster::from(*self)->exitCluster, nullptr);
    EXPECT_EQ(log.messages(), std::vector<std::string>{"KRCluster circular reference detected"});
    self->exitLocation = {};

    log.messages().clear();
    auto there = std::make_shared<LocationCluster>(record(1, "DE", "Berlin", "double"));
    auto back = std::make_shared<LocationCluster>(record(2, "FR", "Paris", "exit"));
    there->exitLocation = back;
    back->exitLocation = there;
    auto value = KRCluster::from(*there).value();
    ASSERT_NE(value.exitCluster, nullptr);
    EXPECT_EQ(value.exitCluster->location.name, "Paris");
    EXPECT_EQ(value.exitCluster->exitCluster, nullptr);
    EXPECT_EQ(log.messages().size(), 1);
    back->exitLocation = {};
}

TEST(KRClusterTest, ComesFromARecordAndGoesBack) {
    LocationCluster exit = record(2, "FR", "Paris", "exit", 70), via = record(3, "CH", "Bern"),
                    broken = record(4, "IT", "Rome");
    broken.id = "none";
    LocationCluster original = record(1, "DE", "Nowhere am Main", "obfuscated", 40);
    original.hostname = "de-fra-st014.example";
    original.tags = {"p2p", "Virtual"};
    original.pubKey = "key";
    original.countryHasSingleLocation = false;
    original.exitLocation = exit;
    original.viaLocation = via;
    original.unrestrictedServers = {UnrestrictedServer{uuid(5).text(), "entry"}};
    original.dedicatedServerId = "id";
    original.dedicatedServerIp = "192.0.2.1";

    KRCluster value = KRCluster::from(original).value();
    EXPECT_EQ(value.location.localizedName, "Nowhere am Main #014");
    EXPECT_EQ(value.location.country.localizedName, "Germany");
    EXPECT_EQ(value.exitCluster->load.load, 0);
    const KRCluster busier = value.settingLoad({90});
    EXPECT_FALSE(isEqual(value, &busier));
    LocationCluster again(value, true);
    EXPECT_TRUE(again.userCreatedLocation);
    again.userCreatedLocation = false;
    EXPECT_EQ(again, original);

    original.exitLocation = broken;
    EXPECT_EQ(KRCluster::from(original)->exitCluster, nullptr);
    original.dedicatedServerId.reset();
    EXPECT_FALSE(KRCluster::from(original)->dedicatedServer);
    EXPECT_TRUE(KRCluster::from(broken).error().is(KRCluster::Error::persistentClusterHasNotValidID));
    original.unrestrictedServers = {UnrestrictedServer{"none", ""}};
    EXPECT_TRUE(
        KRCluster::from(original).error().is(KRCluster::UnrestrictedDetails::Error::persistentDetailsHasNotValidID));
    original.unrestrictedServers.clear();
    original.region.reset();
    EXPECT_TRUE(
        KRCluster::from(original).error().is(KRCluster::Location::Country::Region::Error::persistentRegionHasNoName));
}

TEST(KRClusterTest, NamesTheServerThatChecksPasswords) {
    const struct {
        const char* host;
        bool isVallorinOn, isDedicatedIP;
        const char* server;
    } cases[] = {
        {"de-fra-qz.node.test", false, false, "de-fra.node.test"},
        {"de-fra.node.test", false, true, "de-fra.node.test"},
        {"de-fra.node.test", true, false, "de-fra-qz.node.test"},
        {"de-fra-qz.node.test", true, false, "de-fra-qz.node.test"},
        {"de-fra-st014.node.test", true, false, "de-fra-qz.node.test"},
        {"de-fra-st014-qz.node.test", true, false, "de-fra-st014-qz.node.test"},
        {"de-fra-105.node.test", true, false, "de-fra-105-qz.node.test"},
        {"de-fra-105.node.test", true, true, "de-fra-qz.node.test"},
        {"de-fra-105-7.node.test", true, true, "de-fra-qz.node.test"},
        {"de.node.test", true, true, "de-qz.node.test"},
        {"a..b", true, false, "a-qz.b"},
        {"", true, false, ""},
        {"..", true, true, ".."},
    };
    for (const auto& [host, isVallorinOn, isDedicatedIP, server] : cases)
        EXPECT_EQ(KRCluster::authenticatingServerAddress(host, isVallorinOn, isDedicatedIP), server) << host;
}

TEST(LoadTest, StandsInABand) {
    using LoadType = KRCluster::Load::LoadType;
    const std::pair<std::int64_t, LoadType::Band> bounds[] = {
        {-1, LoadType::unknown}, {0, LoadType::empty},     {5, LoadType::empty}, {6, LoadType::low},
        {20, LoadType::low},     {21, LoadType::mid},      {50, LoadType::mid},  {51, LoadType::midHigh},
        {65, LoadType::midHigh}, {66, LoadType::high},     {80, LoadType::high}, {81, LoadType::full},
        {100, LoadType::full},   {101, LoadType::unknown},
    };
    for (auto [load, band] : bounds) EXPECT_EQ(KRCluster::Load{load}.type().band(), band) << load;
    EXPECT_LT(LoadType(-1), LoadType(101));
    EXPECT_LT(LoadType(0), LoadType(101));
    EXPECT_FALSE(LoadType(10) < LoadType(101) || LoadType(101) < LoadType(10));
}
