/*
 * Maps each error to a localized title, and the restart error alone to a button label as well.
 */
#include "KRModels/connection/WebContentBlockerErrorType.h"

#include "Localizations/Localizable.h"
#include "Localizations/Settings.h"

namespace kestovane {

std::string text(WebContentBlockerErrorType error) {
    switch (error) {
    case WebContentBlockerErrorType::restart: return L10n::Settings::webContentBlockerSettingsRestartErrorTitle();
    case WebContentBlockerErrorType::unsupportedProtocol:
        return L10n::Settings::webContentBlockerSettingsTellunOrWireguardErrorTitle();
    case WebContentBlockerErrorType::ipv6NotSupported: return L10n::Settings::webContentBlockerSettingsIpv6ErrorTitle();
    }
    // Reached only by a value that is none of the three enumerators, such as one cast from an
    // integer; without it the function could end with no result.
    return "";
}

std::optional<std::string> buttonTitle(WebContentBlockerErrorType error) {
    if (error != WebContentBlockerErrorType::restart) return std::nullopt;
    return L10n::Localizable::restartButton();
}

} // namespace kestovane
