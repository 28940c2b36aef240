/*
 * Checks which name wins when places, menu titles and languages are localized. A known text comes
 * first, then the name passed in by the caller, and at last the code itself, as with "QQ". A known
 * text can also correct a name, as "Bankok" becomes "Bangkok", and placeholders in menu titles are
 * filled in.
 */
#include "KRModels/AppFoundation/AvailableLanguage.h"
#include "KRModels/AppFoundation/LocalizedNames.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(LocalizedNamesTest, WhatHasNoTextKeepsItsName) {
    using namespace L10n;
    const struct {
        std::string name, expected;
    } cases[] = {
        {localizedCountry("DE", "Allemagne"), "Germany"},
        {localizedCountry("QQ"), "QQ"},
        {localizedCountry("QQ", "Nowhere"), "Nowhere"},
        {localizedCity("DE", "Frankfurt am Main"), "Frankfurt am Main"},
        {localizedCity("TH", "Bankok"), "Bangkok"},
        {localizedCity("TH", "Chiang Mai"), "Chiang Mai"},
        {localizedCity("TH", "Chiang Mai", "The North"), "The North"},
        {localizedMenuTitle("Quit <app_name>"), "Quit Kestovane"},
        {localizedMenuTitle("Find"), "Find"},
        {localizedMenuTitle("Look up..."), "Look up..."},
    };
    for (const auto& c : cases) EXPECT_EQ(c.name, c.expected);
}

TEST(AvailableLanguageTest, LanguagesNameThemselves) {
    EXPECT_EQ(getSystemLanguageFullName(AvailableLanguage::portuguese), "Português (Brasil)");
    // Goes through all cases of the enum, so a language added without a name fails here.
    for (auto language : coding::allCases<AvailableLanguage>()) EXPECT_NE(getFullLanguageName(language), "");
}
