// How the records of the object database are made from those of the API and of the frameworks, and back.

#include "KRModels/AppFoundation/AppRealm.h"
#include "KRModels/AppFoundation/DBNetworkProfile.h"
#include "KRModels/connection/VPNServer.h"
#include "KRModels/connection/WebContentBlockerDeviceConfig.h"
#include "KRModels/features/BreachAlerts.h"
#include "KRModels/features/OrvantaIDProfile.h"
#include "KRModels/locations/DedicatedIPToken.h"
#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(LocationCluster, AMultihopLocationIsItsEntryWithAnExit) {
    KRAPICluster entry;
    entry.id.bytes[0] = 1;
    entry.type = "transit";
    entry.connectionName = "entry.example";
    entry.info.emplace(1, KRAPIUnrestrictedClusterDetails{{}, {"sealed"}});
    KRAPICluster cluster;
    cluster.id.bytes[0] = 2;
    cluster.type = "double";
    cluster.connectionName = "exit.example";
    cluster.dedicatedServer = {"192.0.2.1", "server"};

    const struct {
        bool hasEntry, isExit, isDedicatedIP;
        const char *type, *hostname;
    } cases[] = {
        {true, false, true, "double", "entry.example"},
        {true, true, true, "exit", "exit.example"},
        {false, false, false, "double", "exit.example"},
    };
    for (const auto& [hasEntry, isExit, isDedicatedIP, type, hostname] : cases) {
        cluster.transitCluster = hasEntry ? std::make_shared<KRAPICluster>(entry) : nullptr;
        const LocationCluster location(cluster, isExit, true, isDedicatedIP);
        EXPECT_EQ(location.type, type);
        EXPECT_EQ(location.hostname, hostname);
        EXPECT_EQ(location.dedicatedServerId, "server");
        EXPECT_TRUE(location.userCreatedLocation);
        ASSERT_EQ(bool(location.exitLocation), hasEntry && !isExit);
        if (!location.exitLocation) continue;
        EXPECT_EQ(location.id, entry.id.text());
        EXPECT_EQ(location.unrestrictedServers[0]->entry, "sealed");
        EXPECT_EQ(location.exitLocation->id, cluster.id.text());
        EXPECT_EQ(location.exitLocation->type, "exit");
        EXPECT_FALSE(location.exitLocation->exitLocation);
        EXPECT_FALSE(location.exitLocation->userCreatedLocation);
    }
    cluster.type = "static";
    EXPECT_EQ(DedicatedIPToken({"token", cluster}, {}).cluster->type, "dedicated_ip");
}

TEST(VPNServer, KeepsAProtocolThatItDoesNotKnow) {
    VPNServerData data("a.example");
    data.type = KRClusterType::dedicatedIp;
    data.vpnProtocol = KRVPNProtocol::wireGuard;
    data.ipsAddress.append("192.0.2.1");
    data.multihopTransitlocationId = "transit";
    VPNServer server(data);
    const VPNServerData again(server);
    data.multihopTransitlocationId = {};
    EXPECT_EQ(coding::toJson(again), coding::toJson(data));
    server.vpnProtocol = "Carrier pigeon";
    EXPECT_TRUE(server.isCustom());
    EXPECT_FALSE(VPNServerData(server).isCustom());
}

TEST(WebContentBlockerDeviceConfig, ComesBackFromTheDatabase) {
    using Slug = KRAPIWebContentBlockerCategorySlugType;
    using Type = KRAPIWebContentBlockerCategoryType;
    WebContentBlockerDeviceConfig config{"id", "user", "device", true, false};
    EXPECT_EQ(config.categoryBitwiseValue(), std::nullopt);
    config.categories = {
        {"1", "Spam", 1, {{"a.example", "domain"}}, Slug::spam, Type::selected},
        {"2", "Spam again", 4, {}, Slug::spam, Type::default_},
        {"3", "Own", {}, {}, {}, Type::user},
    };
    EXPECT_EQ(config.categoryBitwiseValue(), 5);
    EXPECT_EQ(config.categoryFlagsMapping(), (std::map<std::string, std::int64_t>{{"spam", 4}}));
    config.state = WebContentBlockerState::error;
    WebContentBlockerDeviceConfigDBO stored(config);
    EXPECT_EQ(WebContentBlockerDeviceConfig::from(stored), config);
    stored.state = "asleep";
    EXPECT_EQ(WebContentBlockerDeviceConfig::from(stored).state, std::nullopt);
}

TEST(BreachAlerts, ReadTheDatesThatTheServiceWrites) {
    const std::pair<const char*, std::optional<double>> cases[] = {
        {"2024-05-01T10:20:30Z", 1714558830},
        {"2024-05-01T12:20:30+02:00", 1714558830},
        {"", std::nullopt},
        {"yesterday", std::nullopt},
    };
    for (const auto& [text, seconds] : cases) {
        const AlertCreditCardDBO card(KRAPIAlertCreditCardData{"id", AlertFeatureStatus::scanning, text, 1, 2, "4111"});
        EXPECT_EQ(card.lastCheckedAt, seconds ? std::optional(platform::Date{*seconds}) : std::nullopt) << text;
        EXPECT_EQ(card.status + card.cardNumber, "scanning4111");
    }
}

TEST(OrvantaIDProfile, TheFirstPrimaryAddressCounts) {
    OrvantaIDProfile profile;
    EXPECT_FALSE(profile.doesEmailExist());
    profile.emails = {{"1"}, {"2"}, {"3"}};
    EXPECT_TRUE(profile.doesEmailExist());
    EXPECT_EQ(profile.isEmailVerified(), std::nullopt);
    profile.emails[1].primary = profile.emails[2].primary = profile.emails[2].active = true;
    EXPECT_EQ(profile.getPrimaryEmail()->id, "2");
    EXPECT_EQ(profile.isEmailVerified(), false);
}

TEST(NetworkProfile, ComesBackFromTheDatabase) {
    LocationCluster location;
    location.id = platform::Uuid::random().text();
    location.region = location.regionCode = "EU";
    LocationCluster other = location;
    other.id = platform::Uuid::random().text();
    DBPrefetchedLocations suggested;
    suggested.optimalLocations = {location, other};
    suggested.prefetchDate = {5};
    suggested.fastestOptimalServer.emplace("a.example").locationId = platform::Uuid::parse(other.id);

    DBPrefetchedLocations untried;
    untried.optimalLocations = {location, LocationCluster()};
    EXPECT_EQ(untried.fastestOptimalLocation()->id, location.id);

    NetworkProfile profile{"Cafe:Guest", NetworkProfileType::cellular, "api.example"};
    profile.prefetchedLocations = std::make_shared<PrefetchedLocations>(*PrefetchedLocations::from(suggested));
    EXPECT_EQ(profile.prefetchedLocations->fastestOptimalLocation->id.text(), other.id);
    EXPECT_EQ(profile.prefetchedLocations->fastestNeighbourLocation, nullptr);
    profile.portScanData = {{KRVPNTransportLayer::tcp, 443, true}, {KRVPNTransportLayer::udp, 0, false}};
    profile.preferredTransport = ControlTransportPreference::quic;
    profile.preferredLinkMTU = 1400;

    // Through a database, as the locations have a table of their own.
    auto realm = getAppRealm();
    ASSERT_TRUE(realm) << realm.error().text();
    ASSERT_TRUE((*realm)->save(DBNetworkProfile(profile), platform::store::Existing::replaced));
    DBNetworkProfile stored = **(*realm)->find<DBNetworkProfile>("cellular:Cafe:Guest");
    const NetworkProfile again = NetworkProfile::from(stored);
    EXPECT_EQ(std::tie(again.name, again.type, again.unrestrictedHost, again.portScanData, again.preferredTransport,
                       again.preferredLinkMTU),
              std::tie(profile.name, profile.type, profile.unrestrictedHost, profile.portScanData,
                       profile.preferredTransport, profile.preferredLinkMTU));
    ASSERT_TRUE(again.prefetchedLocations);
    EXPECT_EQ(again.prefetchedLocations->optimalLocations[1]->id.text(), other.id);
    // Who was fastest is not part of the value.
    EXPECT_EQ(again.prefetchedLocations->fastestOptimalLocation->id.text(), location.id);

    stored.type = "satellite";
    stored.preferredTransport = "tcp80";
    stored.preferredLinkMTU = 1ll << 40;
    stored.portScanData[0].port = 65536;
    stored.portScanData[1].transportLayer = "TCP";
    stored.prefetchedLocations->neighbourCountries = {LocationCluster()}; // has no identifier
    for (const auto& [key, name] : {std::pair("wifi:", "wifi"), std::pair("HomeNet", "HomeNet"), std::pair("::", "")}) {
        stored.name = key;
        EXPECT_EQ(NetworkProfile::from(stored).name, name);
    }
    const NetworkProfile damaged = NetworkProfile::from(stored);
    EXPECT_EQ(damaged.type, NetworkProfileType::wifi);
    EXPECT_EQ(damaged.portScanData, (std::vector<PortScanData>{{KRVPNTransportLayer::udp, 0, false}}));
    EXPECT_FALSE(damaged.preferredTransport || damaged.preferredLinkMTU || damaged.prefetchedLocations);
}
