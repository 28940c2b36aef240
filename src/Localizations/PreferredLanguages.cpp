#include "Localizations/PreferredLanguages.h"

#include "BundleUtils/BundleUtils.h"
#include "platform/store/Preferences.h"

#include <algorithm>
#include <cstdlib>

namespace kestovane {

namespace {

/// Adds the tag of a language that the environment names, unless it is there: "pt_BR.UTF-8" is "pt-BR", and "C" counts
/// as English.
void add(std::vector<std::string>& tags, std::string_view name) {
    std::string tag(name.substr(0, name.find_first_of(".@")));
    std::replace(tag.begin(), tag.end(), '_', '-');
    if (tag == "C" || tag == "POSIX") tag = "en";
    if (!tag.empty() && std::ranges::find(tags, tag) == tags.end()) tags.push_back(std::move(tag));
}

std::string_view environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

} // namespace

std::vector<std::string> preferredLanguages() {
    // Never destroyed: texts are wanted until the end.
    static const auto& preferences = *new std::shared_ptr(
        platform::store::Preferences::suite(BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup()));
    std::vector<std::string> tags;
    if (preferences)
        if (auto chosen = preferences->get(preferredLocaleKey); chosen && chosen->as<std::string>())
            add(tags, *chosen->as<std::string>());

    std::string_view list = environment("LANGUAGE"); // "de_AT:de:fr"
    while (!list.empty()) {
        std::size_t end = std::min(list.find(':'), list.size());
        add(tags, list.substr(0, end));
        list.remove_prefix(std::min(end + 1, list.size()));
    }
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (std::string_view language = environment(name); !language.empty()) {
            add(tags, language);
            break;
        }
    if (tags.empty()) tags.push_back("en");
    return tags;
}

} // namespace kestovane
