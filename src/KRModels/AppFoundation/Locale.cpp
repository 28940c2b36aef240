/*
 * Holds the application's language in a process-wide value and derives region, writing direction
 * and currency through ICU. `preferred` fills the value on demand and from then on only reads it,
 * while `currentPreferred` works the choice out anew at each call. `setPreferred` changes the
 * value first and then writes it to the shared preferences, so this process has the new language
 * even where those can't be opened.
 */
#include "KRModels/AppFoundation/Locale.h"

#include "AsyncVanto/Atomic.h"
#include "KRModels/AppFoundation/Constants.h"
#include "Localizations/LocalizationsBundle.h"
#include "Localizations/PreferredLanguages.h"
#include "platform/store/Preferences.h"

#include <algorithm>
#include <cctype>
#include <unicode/locid.h>
#include <unicode/ucurr.h>
#include <unicode/uloc.h>

namespace kestovane::Locale {

namespace {

/// Nothing until somebody asks.
Atomic<std::optional<std::string>>& current() {
    static auto& locale = *new Atomic<std::optional<std::string>>;
    return locale;
}

} // namespace

std::string preferred() {
    // Test and filling happen in one `modify`, so threads that ask first at the same time get the
    // same locale.
    return current().modify([](std::optional<std::string>& locale) {
        if (!locale) locale = currentPreferred();
        return *locale;
    });
}

void setPreferred(const std::string& identifier) {
    current().setValue(identifier);
    auto suite = platform::store::Preferences::suite(Constants::mainSecurityApplicationGroupID());
    if (!suite) return;
    // Without a lock: who observes the key may ask for the locale. Of several that are set, the last is stored last.
    std::string stored, latest = identifier;
    // If another thread sets "fr" while "de" is being written, `preferred()` gives "fr", which
    // differs from `stored`, and this loop writes "fr" as well.
    do suite->set(preferredLocaleKey, stored = latest);
    while ((latest = preferred()) != stored);
}

std::string currentPreferred() { return std::string(LocalizationsBundle::shared().localization(preferredLanguages())); }

std::string webLinkLocale() {
    std::string identifier = preferred();
    std::ranges::replace(identifier, '-', '_');
    // The hyphens are already replaced here, hence "zh_Hans"; "zh-Hant" leaves as "zh_Hant".
    return identifier == "zh_Hans" ? "zh" : identifier;
}

std::vector<std::string> mainAppSupportedLocales() {
    std::vector<std::string> supported;
    auto language = [](const std::string& tag) { return tag.substr(0, tag.find('-')); };
    for (const std::string& tag : preferredLanguages()) {
        // The tags are looked up one at a time, since the whole list would give only a single
        // locale.
        std::string locale(LocalizationsBundle::shared().localization({tag}));
        bool isOwn = language(tag) == language(locale); // English also stands in for others
        if (isOwn && std::ranges::find(supported, locale) == supported.end()) supported.push_back(locale);
    }
    return supported;
}

std::optional<std::string> currentRegionLocale() {
    // Worked out at the first call and kept, so a later change of ICU's default locale has no
    // effect.
    static const auto locale = []() -> std::optional<std::string> {
        const std::string region = icu::Locale::getDefault().getCountry();
        std::string identifier = region;
        std::ranges::transform(identifier, identifier.begin(), [](unsigned char c) { return std::tolower(c); });
        identifier += "_" + region;
        std::int32_t count = 0;
        const icu::Locale* available = icu::Locale::getAvailableLocales(count);
        // Region "DE" gives "de_DE", which ICU lists. Where the region's code isn't also that of a
        // language spoken there, nothing is found: "AT" gives "at_AT".
        bool isKnown =
            std::any_of(available, available + count, [&](const auto& l) { return l.getName() == identifier; });
        return isKnown ? std::optional(identifier) : std::nullopt;
    }();
    return locale;
}

CharacterDirection characterDirection(const std::string& identifier) {
    UErrorCode status = U_ZERO_ERROR;
    switch (uloc_getCharacterOrientation(identifier.c_str(), &status)) {
    case ULOC_LAYOUT_LTR: return CharacterDirection::leftToRight;
    case ULOC_LAYOUT_RTL: return CharacterDirection::rightToLeft;
    case ULOC_LAYOUT_TTB: return CharacterDirection::topToBottom;
    case ULOC_LAYOUT_BTT: return CharacterDirection::bottomToTop;
    case ULOC_LAYOUT_UNKNOWN: break;
    }
    return CharacterDirection::unknown;
}
bool isRTLCharacterDirection(const std::string& identifier) {
    return characterDirection(identifier) == CharacterDirection::rightToLeft;
}

std::optional<std::string> actualCurrencyCode(const std::string& identifier) {
    char16_t code[4] = {};
    UErrorCode status = U_ZERO_ERROR;
    // A currency code has three letters; the fourth place in the buffer is for the terminator. Any
    // other length counts as no currency.
    if (ucurr_forLocale(identifier.c_str(), code, 4, &status) != 3 || U_FAILURE(status)) return std::nullopt;
    return std::string(code, code + 3);
}

} // namespace kestovane::Locale
