#include "Localizations/L10n.h"

#include "Localizations/LocalizationsBundle.h"
#include "Localizations/Placeholders.h"
#include "Localizations/PreferredLanguages.h"

#include <algorithm>
#include <shared_mutex>
#include <unicode/numberformatter.h>

namespace kestovane::L10n {

namespace {

/// Where a text stands; the cache keeps names of its own, and is asked with views.
struct Name {
    std::string_view table, key;
};
struct OwnName {
    std::string table, key;
    operator Name() const { return {table, key}; }
};
struct Hash {
    using is_transparent = void;
    std::size_t operator()(Name name) const {
        std::hash<std::string_view> hash;
        return hash(name.table) * 31 + hash(name.key);
    }
};
struct Equal {
    using is_transparent = void;
    bool operator()(Name a, Name b) const { return a.key == b.key && a.table == b.table; }
};

/// The texts found so far for the user's own languages.
struct Cache {
    std::shared_mutex mutex;
    std::unordered_map<OwnName, std::string, Hash, Equal> texts;
    std::uint64_t reloads = 0;
};
Cache& cache() {
    static auto& cache = *new Cache; // never destroyed: texts are wanted until the end
    return cache;
}

/// Whether the key is all lower case and the text has the same letters. Keys are ASCII.
bool isKeyItself(std::string_view text, std::string_view key) {
    return std::ranges::equal(text, key, {}, [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
}

std::string find(std::string_view table, std::string_view key, const std::vector<std::string>& languages) {
    const LocalizationsBundle& bundle = LocalizationsBundle::shared();
    const std::string* found = bundle.text(bundle.localization(languages), table, key);
    std::string text(found ? *found : key);
    if (isKeyItself(text, key))
        if (const std::string* english = bundle.text("en", table, key)) return *english;
    return text;
}

std::string written(std::string_view text) { return std::string(text); }
std::string written(std::int64_t number) {
    UErrorCode status = U_ZERO_ERROR;
    auto formatted = icu::number::NumberFormatter::withLocale(icu::Locale::getDefault()).formatInt(number, status);
    std::string text;
    return formatted.toString(status).toUTF8String(text);
}

std::string formatted(std::string_view text, std::initializer_list<Argument> arguments) {
    std::string result;
    std::size_t done = 0;
    for (const Placeholder& place : placeholders(text)) {
        result += text.substr(done, place.begin - done);
        done = place.end;
        const Argument* argument = place.argument < arguments.size() ? arguments.begin() + place.argument : nullptr;
        if (place.kind == '%')
            result += '%';
        else if (argument && std::holds_alternative<std::string_view>(*argument) == (place.kind == '@'))
            result += std::visit([](auto value) { return written(value); }, *argument);
        else
            result += text.substr(place.begin, place.end - place.begin);
    }
    return result += text.substr(done);
}

} // namespace

std::string tr(std::string_view table, std::string_view key) {
    Cache& cache = L10n::cache();
    std::uint64_t reloads;
    {
        std::shared_lock lock(cache.mutex);
        if (auto found = cache.texts.find(Name{table, key}); found != cache.texts.end()) return found->second;
        reloads = cache.reloads;
    }
    std::string text = find(table, key, kestovane::preferredLanguages());
    std::unique_lock lock(cache.mutex);
    // A reload in the meantime wants the text to be looked up again.
    if (cache.reloads == reloads) cache.texts.emplace(OwnName{std::string(table), std::string(key)}, text);
    return text;
}

std::string tr(std::string_view table, std::string_view key,
               const std::optional<std::vector<std::string>>& preferredLanguages,
               std::initializer_list<Argument> arguments) {
    std::string text = find(table, key, preferredLanguages ? *preferredLanguages : kestovane::preferredLanguages());
    return arguments.size() > 0 ? formatted(text, arguments) : text;
}

void reloadLocalizations() {
    std::unique_lock lock(cache().mutex);
    cache().texts.clear();
    ++cache().reloads;
}

} // namespace kestovane::L10n
