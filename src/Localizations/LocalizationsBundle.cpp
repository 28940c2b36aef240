/*
 * Opens the folder of texts, chooses a language in it and looks up single texts. The constructor
 * only lists languages and table files; `text` reads a table when it is first asked for.
 * `localization` gives the tag to pass to `text`. No language or table is added after
 * construction, so both search the maps without a lock.
 */
#include "Localizations/LocalizationsBundle.h"

#include "coding/Json.h"
#include "platform/Bundle.h"

#include <fstream>
#include <iostream>
#include <sstream>
#include <unicode/locid.h>

namespace kestovane {

namespace fs = std::filesystem;

const LocalizationsBundle& LocalizationsBundle::shared() {
    // Never destroyed: texts are wanted until the end.
    static const auto& bundle = *new LocalizationsBundle({
        platform::Bundle::main().resources,
        platform::Bundle::executable().resources,
        platform::Bundle::main().path.parent_path(),
#ifdef TELLUN_BUILT_RESOURCES
        TELLUN_BUILT_RESOURCES,
#endif
    });
    return bundle;
}

LocalizationsBundle::LocalizationsBundle(const std::vector<fs::path>& candidates) {
    std::string places;
    for (const fs::path& candidate : candidates) {
        fs::path folder = candidate / "Localizations_Localizations.bundle";
        std::error_code error;
        // With an error code, a folder that can't be opened is an empty range instead of an
        // exception, and the next candidate gets its turn.
        for (const auto& language : fs::directory_iterator(folder, error)) {
            if (language.path().extension() != ".lproj") continue;
            auto& tables = languages_[language.path().stem()];
            // The table is made inside the map and filled there, because its `once_flag` can be
            // neither copied nor moved.
            for (const auto& table : fs::directory_iterator(language, error))
                tables[table.path().stem()].file = table.path();
        }
        if (!languages_.empty()) return;
        places += "\n  " + folder.string();
    }
    std::cerr << "unable to find bundle named Localizations_Localizations, with the texts of the program, at" << places
              << std::endl;
    std::abort();
}

std::vector<std::string> LocalizationsBundle::localizations() const {
    std::vector<std::string> tags;
    for (const auto& [tag, tables] : languages_) tags.push_back(tag);
    return tags;
}

/// "zh-Hans" for "zh", "zh-CN" and "zh-Hans"; "" for what names no language.
static std::string languageAndScript(const std::string& tag) {
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale locale = icu::Locale::forLanguageTag(tag, status);
    // Taken before the likely subtags are added, since those make English of a tag that names no
    // language.
    const std::string language = locale.getLanguage();
    locale.addLikelySubtags(status);
    return language.empty() || U_FAILURE(status) ? "" : language + "-" + locale.getScript();
}

std::string_view LocalizationsBundle::localization(const std::vector<std::string>& preferredLanguages) const {
    auto named = [&](std::string_view tag) -> std::string_view {
        // Shortens the tag at its last hyphen: "zh-Hans-CN", "zh-Hans", "zh". Then `rfind` gives
        // `npos`, which ends the loop. The result views a key of the map and lives as long as the
        // bundle.
        for (std::size_t length = tag.size(); length != tag.npos; length = tag.substr(0, length).rfind('-'))
            if (auto found = languages_.find(tag.substr(0, length)); found != languages_.end()) return found->first;
        return "";
    };
    // Both tries are made for one language before the next: "zh-TW", then "en", gives "zh-Hant"
    // where that folder exists and "zh" doesn't, even if there is an "en".
    for (const std::string& preferred : preferredLanguages) {
        if (const std::string_view found = named(preferred); !found.empty()) return found;
        if (const std::string_view found = named(languageAndScript(preferred)); !found.empty()) return found;
    }
    // There is none that the user has named, but perhaps one that is close.
    for (const std::string& preferred : preferredLanguages)
        if (const std::string written = languageAndScript(preferred); !written.empty())
            for (const auto& [language, tables] : languages_)
                if (languageAndScript(language) == written) return language;
    // Returned even when there is no such folder; `text` then finds nothing and gives null.
    return "en";
}

const std::string* LocalizationsBundle::text(std::string_view localization, std::string_view table,
                                             std::string_view key) const {
    auto language = languages_.find(localization);
    if (language == languages_.end()) return nullptr;
    auto found = language->second.find(table);
    if (found == language->second.end()) return nullptr;
    Table& content = found->second;
    // Other threads wait here until the table is filled. It doesn't change afterwards, so the
    // search below needs no lock and the returned pointer stays good as long as the bundle. A file
    // that can't be decoded leaves the table empty.
    std::call_once(content.isRead, [&] {
        std::ostringstream json;
        json << std::ifstream(content.file).rdbuf();
        if (auto texts = coding::fromJson<std::map<std::string, std::string>>(json.view()))
            content.texts.insert(texts->begin(), texts->end());
        else
            std::cerr << content.file.string() << ": " << texts.error().text() << std::endl;
    });
    auto text = content.texts.find(key);
    return text == content.texts.end() ? nullptr : &text->second;
}

} // namespace kestovane
