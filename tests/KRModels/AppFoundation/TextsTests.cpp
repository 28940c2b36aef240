// What the models say in the user's language.

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/AppFoundation/DynamicIPRange.h"
#include "KRModels/AppFoundation/Locale.h"
#include "KRModels/AppFoundation/NetworkProfile.h"
#include "KRModels/AppFoundation/PushNotificationCategory.h"
#include "KRModels/AppFoundation/SysExType.h"
#include "KRModels/connection/SettingsVPNProtocolConfiguration.h"
#include "Localizations/PreferredLanguages.h"
#include "platform/Machine.h"
#include "platform/Task.h"
#include "platform/store/Preferences.h"

#include <gtest/gtest.h>
#include <set>

using namespace kestovane;

TEST(SysExTypeTest, ScreensFollowTheSystem) {
    std::set<std::string> texts;
    const struct {
        int version;
        const char *wireGuardVideo, *tarnwellVideo;
    } cases[] = {{12, "sysExSetupVideo", "sysExSetupVideo"},
                 {13, "venturaSysExSetupVideo", "venturaSysExSetupVideo"},
                 {14, "venturaSysExSetupVideo", "venturaSysExSetupVideo"},
                 {15, "sequoiaWireguardSysExSetupVideo", "sequoiaTarnwellSysExSetupVideo"}};
    for (const auto& [version, wireGuardVideo, tarnwellVideo] : cases) {
        // Changes the version for the whole program, so the checks after the loop still see 15.
        platform::SystemVersion::setCurrent({version});
        EXPECT_EQ(video(SysExPermissionType::wireGuard), wireGuardVideo);
        EXPECT_EQ(video(SysExPermissionType::tarnwell), tarnwellVideo);
        texts.insert(description(SysExPermissionType::antivirus));
    }
    // Four versions give three different texts, so exactly two of them share one.
    EXPECT_EQ(texts.size(), 3u);
    EXPECT_FALSE(learnButtonTitle(SysExPermissionType::webContentBlocker));
    // Every type must find its way back from its identifier, which also means that no two types
    // share one.
    for (SysExType type : allSysExTypes) EXPECT_EQ(sysExType(bundleIdentifier(type)), type);
    EXPECT_FALSE(sysExType("com.kestovane.vpn.direct.PacketTunnel-OpenVPN"));
}

TEST(DynamicIPRangeTest, RegionsRangesAndUnits) {
    // Joining the regions must give every country once and in the order of the enumeration. A new
    // country therefore needs a place in the right region as well, and a new total below.
    std::vector<DynamicIPCountry> all;
    for (DynamicIPRegion region : coding::allCases<DynamicIPRegion>())
        for (DynamicIPCountry country : countries(region)) all.push_back(country);
    EXPECT_EQ(all, coding::allCases<DynamicIPCountry>());
    EXPECT_EQ(all.size(), 100u);
    EXPECT_EQ(countries(DynamicIPRegion::westEurope).back(), DynamicIPCountry::netherlands);
    EXPECT_EQ(localizedName(DynamicIPCountry::southKorea), "South Korea");

    using namespace DynamicIPRangeUnitMapper;
    // Each range has a unit of either kind, and a unit leads back to its range only through the
    // function for its own kind.
    for (DynamicIPRange range : coding::allCases<DynamicIPRange>()) {
        EXPECT_EQ(rotatorRange(unit(range, UnitType::rotator)), range);
        EXPECT_EQ(rotatorRange(unit(range, UnitType::randomizer)), std::nullopt);
        EXPECT_EQ(randomizerRange(unit(range, UnitType::randomizer)), range);
    }
    EXPECT_EQ(unit(DynamicIPRange::worldwide, UnitType::rotator).rawValue(), "global-rotator");
    const DARESdnUnit randomizer = DARESdnUnit::countryRandomizer;
    // A randomizer has no rotator range of its own. The form with a second argument then returns
    // the range given there, or city if there is none.
    EXPECT_EQ(rotatorRange(randomizer, {}), DynamicIPRange::city);
    EXPECT_EQ(rotatorRange(randomizer, DynamicIPRange::region), DynamicIPRange::region);
    // Numbers outside the segments, on either side, give no range instead of a wrong one.
    EXPECT_FALSE(DynamicIPRangeSegmentMapping::range(4));
    EXPECT_FALSE(DynamicIPRangeSegmentMapping::range(-1));
}

TEST(SettingsVPNProtocolConfigurationTest, SaysWhatWasChosen) {
    using Configuration = SettingsVPNProtocolConfiguration;
    EXPECT_EQ(Configuration::openVPNTCP.protocolDescription(), "OpenVPN (TCP)");
    EXPECT_EQ(Configuration::wireGuard.protocolDescription(), "WireGuard®");
    // What was chosen automatically keeps the port and names the protocol, but it is not equal to
    // the same protocol chosen by hand. Code that compares configurations can thus tell the two
    // apart.
    const auto automatic =
        Configuration::automatic({KRVPNProtocol::openVPN, KRVPNTransportLayer::tcp, {443, false}, 3});
    EXPECT_EQ(automatic.port, Configuration::openVPNTCP.port);
    EXPECT_NE(automatic, Configuration::openVPNTCP);
    EXPECT_TRUE(automatic.protocolDescription().contains("OpenVPN (TCP)"));
}

TEST(LocaleTest, TheUsersChoiceThenTheSystems) {
    ::setenv("LANGUAGE", "xx:en_GB", 1);
    // LANGUAGE lists languages by preference. There are no texts for "xx", so it is passed over,
    // and en_GB comes down to "en".
    EXPECT_EQ(Locale::currentPreferred(), "en");
    EXPECT_EQ(Locale::mainAppSupportedLocales(), std::vector<std::string>{"en"});
    EXPECT_EQ(Locale::preferred(), "en");
    // The choice is kept as it was made, even without texts for it. Links use a form of their own:
    // "zh-Hans" loses its script, while "pt-BR" keeps its region with an underscore.
    Locale::setPreferred("zh-Hans");
    EXPECT_EQ(Locale::preferred(), "zh-Hans");
    EXPECT_EQ(Locale::webLinkLocale(), "zh");
    Locale::setPreferred("pt-BR");
    EXPECT_EQ(Locale::webLinkLocale(), "pt_BR");
    EXPECT_EQ(Locale::currentPreferred(), "en"); // in which there are texts
    EXPECT_TRUE(Locale::isRTLCharacterDirection("ar"));
    EXPECT_EQ(Locale::actualCurrencyCode("de_DE"), "EUR");
    // The currency belongs to the region, and a language alone has none.
    EXPECT_FALSE(Locale::actualCurrencyCode("de"));
}

TEST(LocaleTest, WhoObservesTheChoiceMayAskForIt) {
    // Declared before the observer, so that it still exists for as long as the observer can be
    // called.
    platform::Task<std::string> asks;
    auto preferences = platform::store::Preferences::suite(Constants::mainSecurityApplicationGroupID());
    auto observer = preferences->observe(preferredLocaleKey, [&](const auto&) {
        // Asks from another thread while the observer is still being notified. If setPreferred
        // held a lock during the notification that preferred needs too, the wait would time out
        // and give "nothing".
        asks = {"asks", [](const platform::Context&) { return Locale::preferred(); }};
        EXPECT_EQ(asks.wait(platform::Context().withTimeout(std::chrono::seconds(10))).value_or("nothing"), "fr");
    });
    Locale::setPreferred("fr");
    // Without this the test would also pass if the observer was not called at all.
    EXPECT_TRUE(asks);
}
