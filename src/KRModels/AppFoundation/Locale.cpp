#include "KRModels/AppFoundation/Locale.h"

#include "KRModels/Settings/KRSettings.h"
#include "Localizations/LocalizationsBundle.h"
#include "Localizations/PreferredLanguages.h"

namespace kestovane {

namespace {

struct {
    std::mutex mutex;
    std::optional<std::string> identifier;
} chosen;

} // namespace

std::string Locale::preferred() {
    std::lock_guard guard(chosen.mutex);
    if (!chosen.identifier) chosen.identifier = currentPreferred();
    return *chosen.identifier;
}

void Locale::setPreferred(const std::string& identifier) {
    std::lock_guard guard(chosen.mutex);
    chosen.identifier = identifier;
    if (const UserDefaults& store = KRSettings::standard().userDefaults) store->set(preferredLocaleKey, identifier);
}

std::string Locale::currentPreferred() {
    return std::string(LocalizationsBundle::shared().localization(preferredLanguages()));
}

} // namespace kestovane
