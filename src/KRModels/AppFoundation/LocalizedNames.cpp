/*
 * Looks names up in the localization tables and tells a miss from a hit by comparing the result
 * with the key. On a miss, the functions fall back to what the caller passed in, not to a key that
 * they have put together.
 */
#include "KRModels/AppFoundation/LocalizedNames.h"

#include "KRModels/AppFoundation/BundleIdentity.h"
#include "KRModels/AppFoundation/StringHelpers.h"
#include "Localizations/Cities.h"
#include "Localizations/Countries.h"
#include "Localizations/Menu.h"

namespace kestovane::L10n {

// A key that a table lacks comes back from it.

std::string localizedCountry(const std::string& countryCode, const std::optional<std::string>& defaultValue) {
    std::string text = tr(Countries::_table, countryCode);
    return text == countryCode ? defaultValue.value_or(countryCode) : text;
}

std::string localizedCity(const std::string& countryCode, const std::string& location,
                          const std::optional<std::string>& defaultValue) {
    std::string key = countryCode + "_" + location;
    // "DE" and "Frankfurt am Main" give the key "DE_FrankfurtamMain".
    std::erase(key, ' ');
    std::string text = tr(Cities::_table, key);
    return normalized(text) == normalized(key) ? defaultValue.value_or(location) : text;
}

std::string localizedMenuTitle(const std::string& title) {
    std::string key = title;
    for (std::size_t dots; (dots = key.find("..")) != key.npos;) key.replace(dots, 2, "Ellipsis");
    std::string text = key.contains("<app_name>") ? tr(Menu::_table, key, {}, {BundleUtils::mainAppDisplayName()})
                                                  : tr(Menu::_table, key);
    return text == key ? title : text;
}

} // namespace kestovane::L10n
