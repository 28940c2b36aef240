// What the application keeps of locations outside of the object database: favourites, widgets, entry addresses.

#include "KRModels/Settings/SettingsAPI.h"
#include "KRModels/api/KRIP2GeoInfo.h"
#include "KRModels/api/KRUsersFeedback.h"
#include "KRModels/locations/LocationSelectionConfig.h"
#include "KRModels/locations/ModelProtocols.h"
#include "KRModels/locations/RestrictedIPDecryptor.h"
#include "KRModels/locations/WidgetCluster.h"
#include "Locations.h"
#include "clock/VirtualClock.h"

#include <gmock/gmock.h>

using namespace kestovane;
using namespace testing;

TEST(LocationSelectionConfig, FindsARegionOnlyAsARegionButForgetsItAnyhow) {
    auto berlin = cluster(record(1, "DE", "Berlin", "transit")), region = cluster(record(2, "DE", "", "region"));
    std::vector<LocationSelectionConfig> marked{LocationSelectionConfig(*berlin), LocationSelectionConfig(*region)};
    marked.front().type = LocationCellType::recentlyUsed;
    EXPECT_EQ(firstIndex(marked, *berlin), 0);
    EXPECT_EQ(firstIndex(marked, *region), 1);
    marked.back().type = LocationCellType::generic;
    EXPECT_FALSE(contains(marked, *region));
    removeAll(marked, *region);
    EXPECT_THAT(marked, ElementsAre(Field(&LocationSelectionConfig::id, uuid(1).text())));
}

TEST(WidgetCluster, ShowsALocationWithItsExit) {
    LocationCluster location = record(1, "DE", "Nowhere", "double");
    location.tags = {"virtual"};
    const WidgetCluster alone = WidgetCluster::getWidgetCluster(*cluster(location));
    EXPECT_EQ(alone.type, WidgetClusterType::virtual_);
    EXPECT_EQ(alone.localizedName, "Germany");

    location.exitLocation = record(2, "FR", "Elsewhere", "exit");
    location.hostname = "de-fra-st014.example";
    const WidgetCluster both = WidgetCluster::getWidgetCluster(*cluster(location));
    EXPECT_EQ(both.type, WidgetClusterType::double_);
    EXPECT_THAT(both.localizedName, AllOf(HasSubstr("Germany"), HasSubstr("Nowhere #014")));
    ASSERT_NE(both.exitWidgetCluster, nullptr);
    EXPECT_EQ(both.exitWidgetCluster->type, WidgetClusterType::exit);

    EXPECT_EQ(WidgetCluster::getWidgetCluster(*cluster(record(3, "DE", "", "skyva_line"))).type,
              WidgetClusterType::generic);
}

TEST(WidgetCluster, ALongChainOfExitsIsReleased) {
    WidgetCluster first;
    for (int i = 0; i < 200'000; ++i) {
        auto next = std::make_shared<WidgetCluster>();
        next->exitWidgetCluster = std::move(first.exitWidgetCluster);
        first.exitWidgetCluster = std::move(next);
    }
}

TEST(RestrictedIPDecryptor, GivesNothingButAddresses) {
    // openssl enc -aes-256-cbc -md md5 -a -A -pass pass:passphrase
    const std::vector<std::string> entries = {
        "U2FsdGVkX1/a2t1Gb9IXdYNVJRVWSkQYH/2K84yIel8=", // 192.0.2.7
        "U2FsdGVkX18iW9s9HPIHr1OUYzFSk71IIrG77G3lIeo=", // host.example
        "U2FsdGVkX1957uXlY83tkQlu/ltSnLASlAdyqHw2azY=", // 192.0.2.7:443
        "192.0.2.8",
        "U2FsdGVkX19mV9p+FxqyZbTjccsd2ur3F2y6T+2t16o=", // 2001:db8::1
    };
    const auto& passphrase = KRSettings::standard().api.restrictedPTRValue;
    EXPECT_THAT(RestrictedIPDecryptor::getDecryptedEntryIPValue(entries), IsEmpty());
    passphrase.set("passphrase");
    EXPECT_THAT(RestrictedIPDecryptor::getDecryptedEntryIPValue(entries), ElementsAre("192.0.2.7", "2001:db8::1"));
    passphrase.set(std::nullopt);
}

TEST(ModelProtocols, AnswerFromAnyRecord) {
    auto germany = cluster(record(1, "DE", "Berlin"));
    KRIP2GeoInfo info{.ip = "192.0.2.1", .countryCode = "DE", .secured = true, .torrent = true};
    EXPECT_FALSE(trafficIsRedirected(info, germany.get()));
    info.countryCode = "de";
    EXPECT_TRUE(trafficIsRedirected(info, germany.get()));
    EXPECT_FALSE(trafficIsRedirected(info, nullptr));
    EXPECT_EQ(description(info), R"(KRIP2GeoInfo(publicIPAddress: "192.0.2.1", isp: "nil", countryCode: "de", )"
                                 R"(country: "nil", city: "nil", isSecure: aha, isRedirectedTorrentTraffic: aha, )"
                                 R"(isRestricted: nope))");

    platform::VirtualClock clock{platform::Date{100}};
    const struct {
        std::optional<std::string> status;
        std::optional<coding::IsoDate> postponeDate;
        bool postpones, asksForRating;
    } cases[] = {
        {std::nullopt, std::nullopt, true, false},      {"done", std::nullopt, true, true},
        {"Pending", std::nullopt, true, false},         {"pending", std::nullopt, false, false},
        {"pending", platform::Date{100}, false, false}, {"pending", platform::Date{101}, true, false},
    };
    for (const auto& [status, postponeDate, postpones, asksForRating] : cases) {
        KRAPIUsersFeedback feedback{.status = status, .postponeDate = postponeDate};
        EXPECT_EQ(shouldPostponeFeedback(feedback, clock), postpones) << status.value_or("none");
        EXPECT_EQ(shouldAskForRating(feedback), asksForRating) << status.value_or("none");
    }
}
