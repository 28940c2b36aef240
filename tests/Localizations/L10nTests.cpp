#include "Localizations/AllTables.h"

#include "BundleUtils/BundleUtils.h"
#include "Localizations/LocalizationsBundle.h"
#include "Localizations/PreferredLanguages.h"
#include "TemporaryFolder.h"
#include "platform/Bundle.h"
#include "platform/store/Preferences.h"

#include <fstream>
#include <gtest/gtest.h>
#include <thread>

using namespace kestovane;
namespace fs = std::filesystem;

namespace {

void write(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file) << text;
}

/// The program's English texts, with parts of a German and a French table beside them.
class L10nTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        static TemporaryFolder folder;
        const fs::path name = "Localizations_Localizations.bundle";
        fs::copy(platform::Bundle::executable().resources / name, folder.path() / name, fs::copy_options::recursive);
        write(folder.path() / name / "de.lproj/Progress.json", R"({"loading_with_ellipsis": "Wird geladen …"})");
        write(folder.path() / name / "fr.lproj/Progress.json", R"({"loading": "Chargement"})");
        write(folder.path() / name / "fr.lproj/Countries.json", R"({"DE": "Allemagne"})");
        write(folder.path() / name / "zh-Hans.lproj/Countries.json", R"({"DE": "德国"})");
        write(folder.path() / name / "pt-BR.lproj/Countries.json", R"({"DE": "Alemanha"})");
        platform::Bundle program = platform::Bundle::main();
        program.resources = folder.path();
        platform::Bundle::setMain(program);
    }
    void SetUp() override {
        for (const char* name : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) ::unsetenv(name);
    }
};

} // namespace

TEST_F(L10nTest, TheFirstLanguageWithAFolderAnswers) {
    struct {
        std::vector<std::string> languages;
        const char *table, *key, *text;
    } cases[] = {
        {{"de-AT", "fr"}, "Progress", "loading_with_ellipsis", "Wird geladen …"},
        {{"de-AT", "fr"}, "Progress", "loading", "Loading"}, // in English, not in French
        {{"de-AT", "fr"}, "Countries", "DE", "DE"},          // capitals have no English to fall back on
        {{"", "xx", "fr-Latn-CA"}, "Countries", "DE", "Allemagne"},
        {{"zh-CN", "fr"}, "Countries", "DE", "德国"},
        {{"pt-PT"}, "Countries", "DE", "Alemanha"}, // as it's written elsewhere, when there is nothing better
        {{"pt-PT", "fr"}, "Countries", "DE", "Allemagne"},
        {{"zh-TW"}, "Countries", "DE", "Germany"}, // which reads other characters
        {{"../en"}, "Countries", "DE", "Germany"},
        {{}, "Countries", "DE", "Germany"},
        {{"en"}, "Countries", "de", "de"},
        {{"en"}, "Nothing", "at_all", "at_all"},
    };
    for (const auto& c : cases) EXPECT_EQ(L10n::tr(c.table, c.key, c.languages), c.text) << c.table << " " << c.key;
}

TEST_F(L10nTest, ArgumentsTakeTheirPlaces) {
    // A text that no table has is its own key.
    struct {
        const char *text, *result;
    } cases[] = {
        {"%@, %lld of %lld", "Berlin, 2 of 5"},
        {"%@{city}: %d{n}", "Berlin: 2{n}"},
        {"%2$lld in %1$@", "2 in Berlin"},
        {"%lld %@ %@ %9$@", "%lld %@ %@ %9$@"}, // wrong kinds, and too many
        {"100%% of %@, 5 % x, %s %n %", "100% of Berlin, 5 % x, %s %n %"},
        {"%@{", "Berlin{"},
    };
    for (const auto& c : cases) EXPECT_EQ(L10n::tr("", c.text, {}, {"Berlin", 2, 5}), c.result);
}

TEST_F(L10nTest, PlainTextsStayUntilAReload) {
    EXPECT_EQ(L10n::tr("Progress", "loading", {{"fr"}}), "Chargement");
    EXPECT_EQ(L10n::Progress::loading(), "Loading") << "named languages change nothing for others";
    ::setenv("LANG", "fr_FR.UTF-8", 1);
    EXPECT_EQ(L10n::Progress::loading(), "Loading");
    EXPECT_EQ(L10n::tr("Progress", "loading", {}, {1}), "Chargement");
    L10n::reloadLocalizations();
    EXPECT_EQ(L10n::Progress::loading(), "Chargement");
}

TEST_F(L10nTest, ThreadsReadWhileOthersReload) {
    std::vector<std::jthread> readers;
    for (int i = 0; i < 4; ++i)
        readers.emplace_back([] {
            for (int n = 0; n < 300; ++n) {
                EXPECT_EQ(L10n::Localizable::cancelButton() + L10n::Countries::tr(), "CancelTurkey");
                EXPECT_EQ(L10n::tr("Cities", "XX_" + std::to_string(n)), "XX_" + std::to_string(n));
                if (n % 50 == 0) L10n::reloadLocalizations();
            }
        });
}

TEST_F(L10nTest, KeysHaveFunctions) {
    struct {
        std::string text;
        const char *table, *key;
    } cases[] = {
        {L10n::Countries::do_(), "Countries", "DO"},
        {L10n::Countries::tr(), "Countries", "TR"},
        {L10n::Cities::RUSt::petersburg(), L10n::Cities::RUSt::_table, "RU_St.Petersburg"},
        {L10n::ClustersList::clusterListFilterMenuPopUpTitle(), "ClustersList", "cluster_list_filter_menuPopUp_title"},
        {L10n::Onboarding::vpnSkipButton(), "Onboarding", "VPN_skip_button"},
        {L10n::Onboarding::Vpn::title(), "Onboarding", "VPN.title"},
        {L10n::Onboarding::VPNFinished::skippedTitle(), "Onboarding", "VPN_finished.skipped_title"},
        {L10n::OrvantaID::PhoneTab::Status::Ready::title(), "OrvantaID", "phone_tab.status.ready.title"},
        {L10n::Settings::settingsAccountNewsletterDescription(), "Settings",
         "settings_account_newsletter_description-"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.text, L10n::tr(c.table, c.key));
        EXPECT_NE(c.text, c.key);
    }
    EXPECT_EQ(L10n::Menu::delete_() + L10n::Menu::findAndReplace(), "DeleteFind and Replace…");
    EXPECT_EQ(L10n::Menu::quitAppName("Kestovane"), "Quit Kestovane");
    EXPECT_EQ(L10n::ClustersList::voiceoverStepNOfM(2, 5), "Step 2 of 5");
}

TEST_F(L10nTest, TheUsersLanguagesAreInOrder) {
    using Tags = std::vector<std::string>;
    EXPECT_EQ(preferredLanguages(), Tags{"en"});
    ::setenv("LANG", "C.UTF-8", 1);
    EXPECT_EQ(preferredLanguages(), Tags{"en"});
    ::setenv("LC_MESSAGES", "pt_BR.UTF-8@x", 1);
    ::setenv("LANGUAGE", "de_AT:de:de_AT", 1);
    EXPECT_EQ(preferredLanguages(), (Tags{"de-AT", "de", "pt-BR"}));

    auto preferences =
        platform::store::Preferences::suite(BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup());
    ASSERT_TRUE(preferences->set(preferredLocaleKey, "fr"));
    EXPECT_EQ(preferredLanguages(), (Tags{"fr", "de-AT", "de", "pt-BR"}));
    EXPECT_TRUE(preferences->remove(preferredLocaleKey));
}

TEST(LocalizationsBundleTest, AProgramWithoutTextsSaysWhereItLooked) {
    EXPECT_DEATH(LocalizationsBundle({"/nowhere", "/else"}),
                 "unable to find bundle named Localizations_Localizations.*\n.*/nowhere/.*\n.*/else/");
}
