#include "KRModels/AppFoundation/ComposedTexts.h"

#include "KRModels/AppFoundation/Locale.h"
#include "Localizations/DataUsageCovenant.h"
#include "Localizations/Error.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(ComposedTextsTest, ClustersAreNamedByTheirPlaces) {
    KRCluster entry, exit;
    entry.location.country.localizedName = "Germany";
    entry.location.localizedName = "Berlin";
    exit.location.country.localizedName = "France";
    EXPECT_EQ(L10n::Connection::clusterFullTitle(entry), "Germany, Berlin");
    EXPECT_EQ(L10n::Connection::multihopConnectionDescription(entry), "From Germany to ");
    entry.exitCluster = std::make_shared<KRCluster>(exit);
    EXPECT_EQ(L10n::Connection::multihopConnectionDescription(entry), "From Germany to France");
}

TEST(ComposedTextsTest, GermanNamesTheFeatureFirst) {
    const std::string usual = Locale::preferred();
    for (const auto& [locale, beginning] :
         {std::pair("en-US", "To turn off Tarnwell,"), {"de-DE", "To Tarnwell turn off,"}}) {
        Locale::setPreferred(locale);
        EXPECT_TRUE(L10n::Error::vpnReconnectionNeededMessage(false, "Tarnwell").starts_with(beginning)) << locale;
    }
    Locale::setPreferred(usual);
    EXPECT_TRUE(L10n::Error::vpnReconnectionNeededMessage("pause", "Tarnwell").starts_with("To pause Tarnwell,"));
}

TEST(ComposedTextsTest, LinesOfAnItemAreAlignedBehindItsBullet) {
    auto width = [](const std::string& text, const TextAttributes&) { return double(text.size()); };
    for (bool isAuthorized : {false, true}) {
        AttributedText text =
            L10n::DataUsageCovenant::dataUsageCovenantAttributedString("body", "gray", isAuthorized, width);
        ASSERT_EQ(text.runs.size(), 3u);
        EXPECT_EQ(text.runs[1].text.contains("email"), !isAuthorized);
        EXPECT_EQ(text.runs[1].attributes.paragraph.headIndent, std::string("•  ").size());
        EXPECT_EQ(text.runs[2].attributes, (TextAttributes{"body", "gray", {.paragraphSpacingBefore = 16}}));
    }
}
