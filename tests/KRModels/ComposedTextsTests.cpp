/*
 * Checks sentences and attributed texts that are put together from localized parts and arguments.
 * Which language they come out in depends on two settings of the whole process, the main bundle
 * and the preferred locale. The German case therefore runs in a child process with its own table,
 * and the parent restores the locale it changes. Layout is checked with a made-up width function,
 * so no real font is needed.
 */
#include "KRModels/AppFoundation/ComposedTexts.h"

#include "KRModels/AppFoundation/Locale.h"
#include "Localizations/DataUsageCovenant.h"
#include "Localizations/Error.h"
#include "OnlyTexts.h"

#include <gtest/gtest.h>
#include <iostream>

using namespace kestovane;

TEST(ComposedTextsTest, ClustersAreNamedByTheirPlaces) {
    KRCluster entry, exit;
    entry.location.country.localizedName = "Germany";
    entry.location.localizedName = "Berlin";
    exit.location.country.localizedName = "France";
    EXPECT_EQ(L10n::Connection::clusterFullTitle(entry), "Germany, Berlin");
    EXPECT_EQ(L10n::Connection::multihopConnectionDescription(entry), "Germany");
    // The exit cluster turns the description from one country into a "From ... to ..." sentence;
    // cities play no part in it.
    entry.exitCluster = std::make_shared<KRCluster>(exit);
    EXPECT_EQ(L10n::Connection::multihopConnectionDescription(entry), "From Germany to France");
}

TEST(ComposedTextsTest, GermanTextsNameTheFeatureFirst) {
    // The "threadsafe" style starts the test program afresh for the child instead of only forking
    // it.
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // in a process that has read no texts yet
    // The texts must be in place before the message is asked for, and they must live until it is
    // written. It goes to stderr because EXPECT_EXIT matches its pattern there.
    auto tell = [] {
        const OnlyTexts texts("de", "Error", R"({"vpn_reconnection_needed_disable_word": "auszuschalten",
                                                 "vpn_reconnection_needed_message": "Um %@ %@, neu verbinden."})");
        // There is only a "de" table, so "de-AT" has to fall back to its language.
        Locale::setPreferred("de-AT");
        std::cerr << L10n::Error::vpnReconnectionNeededMessage(false, "Tarnwell");
    };
    EXPECT_EXIT((tell(), std::exit(0)), testing::ExitedWithCode(0), "Um Tarnwell auszuschalten, neu verbinden");

    // The preferred locale is shared by the process, so it is put back for whatever runs later.
    const std::string usual = Locale::preferred();
    Locale::setPreferred("de-AT"); // in which this process has no texts
    EXPECT_TRUE(L10n::Error::vpnReconnectionNeededMessage(false, "Tarnwell").starts_with("To turn off Tarnwell,"));
    Locale::setPreferred(usual);
    // The literal could silently convert to bool; the check proves that it arrives as the verb.
    EXPECT_TRUE(L10n::Error::vpnReconnectionNeededMessage("pause", "Tarnwell").starts_with("To pause Tarnwell,"));
}

TEST(ComposedTextsTest, LinesOfAnItemAreAlignedBehindItsBullet) {
    // One unit per byte: the bullet takes 3 bytes in UTF-8 and its spaces 2, so the expected
    // indent is 5.
    auto width = [](const std::string& text, const TextAttributes&) { return double(text.size()); };
    for (bool isAuthorized : {false, true}) {
        AttributedText text =
            L10n::DataUsageCovenant::dataUsageCovenantAttributedString("body", "gray", isAuthorized, width);
        // This is an ASSERT because the lines below index the runs.
        ASSERT_EQ(text.runs.size(), 3u);
        EXPECT_EQ(text.runs[1].text.contains("email"), !isAuthorized);
        EXPECT_EQ(text.runs[1].attributes.paragraph.headIndent, std::string("•  ").size());
        EXPECT_EQ(text.runs[2].attributes, (TextAttributes{"body", "gray", {.paragraphSpacingBefore = 16}}));
    }
}
