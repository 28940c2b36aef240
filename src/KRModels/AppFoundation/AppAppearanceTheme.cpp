/*
 * Gives each appearance theme its display text from the localized settings strings.
 */
#include "KRModels/AppFoundation/AppAppearanceTheme.h"

#include "Localizations/Settings.h"

namespace kestovane {

std::string localizedString(AppAppearanceTheme theme) {
    switch (theme) {
    case AppAppearanceTheme::lightMode: return L10n::Settings::appAppearanceLightMode();
    case AppAppearanceTheme::darkMode: return L10n::Settings::appAppearanceDarkMode();
    case AppAppearanceTheme::followSystem: return L10n::Settings::appAppearanceFollowSystem();
    }
    // Only a value cast from an unlisted number gets here.
    return "";
}

} // namespace kestovane
