/*
 * Finds a text by table and key, fills in arguments and remembers what was found for the user's
 * own languages. The short `tr` searches a cache shared by the whole process and turns to `find`
 * on a miss; the long one calls `find` each time, then `formatted` if there are arguments.
 * `reloadLocalizations` only raises a counter, which makes the entries made before it count as
 * misses.
 */
#include "Localizations/L10n.h"

#include "Localizations/LocalizationsBundle.h"
#include "Localizations/Placeholders.h"
#include "Localizations/PreferredLanguages.h"

#include <algorithm>
#include <atomic>
#include <unicode/numberformatter.h>

namespace kestovane::L10n {

namespace {

/// A text that was found for the user's own languages, before the next reload.
struct Entry {
    std::uint64_t reloads;
    std::string table, key, text;
    const Entry* next;
};

/// Entries are only ever added: reading takes no lock, and a reload leaves behind what others may be reading.
struct Cache {
    std::atomic<std::uint64_t> reloads = 0;
    std::atomic<const Entry*> chains[4096] = {}; // by the key's hash
};
Cache& cache() {
    static auto& cache = *new Cache; // never destroyed: texts are wanted until the end
    return cache;
}

/// Whether the key is all lower case and the text has the same letters. Keys are ASCII.
bool isKeyItself(std::string_view text, std::string_view key) {
    // Only the text is lowered: the key "ok" matches "OK", but the key "Ok" matches nothing.
    return std::ranges::equal(text, key, {}, [](char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; });
}

std::string find(std::string_view table, std::string_view key, const std::vector<std::string>& languages) {
    const LocalizationsBundle& bundle = LocalizationsBundle::shared();
    const std::string* found = bundle.text(bundle.localization(languages), table, key);
    std::string text(found ? *found : key);
    // A missing key passes this test too when it is all lower case, since the text is then the
    // key.
    if (isKeyItself(text, key))
        if (const std::string* english = bundle.text("en", table, key)) return *english;
    return text;
}

std::string written(std::string_view text) { return std::string(text); }
std::string written(std::int64_t number) {
    UErrorCode status = U_ZERO_ERROR;
    // Digits and grouping follow ICU's default locale, not the language in which the text was
    // found.
    auto formatted = icu::number::NumberFormatter::withLocale(icu::Locale::getDefault()).formatInt(number, status);
    std::string text;
    return formatted.toString(status).toUTF8String(text);
}

std::string formatted(std::string_view text, std::initializer_list<Argument> arguments) {
    std::string result;
    std::size_t done = 0;
    // With the arguments 5 and "Rome", "%2$@ of %lld" becomes "Rome of 5": the unnumbered
    // placeholder takes the first argument.
    for (const Placeholder& place : placeholders(text)) {
        result += text.substr(done, place.begin - done);
        done = place.end;
        const Argument* argument = place.argument < arguments.size() ? arguments.begin() + place.argument : nullptr;
        // Tested first: a "%%" carries argument 0, and a number there would otherwise be taken to
        // fit.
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
    auto& chain = cache.chains[std::hash<std::string_view>()(key) % std::size(cache.chains)];
    // Read before the search: if a reload comes in between, the new entry carries the old number
    // and later calls pass it over.
    const std::uint64_t reloads = cache.reloads;
    for (const Entry* entry = chain; entry; entry = entry->next)
        if (entry->reloads == reloads && entry->key == key && entry->table == table) return entry->text;

    std::string text = find(table, key, kestovane::preferredLanguages());
    auto* entry = new Entry{reloads, std::string(table), std::string(key), text, chain};
    // A failed exchange puts the chain's present head into `entry->next`, so the loop needs no
    // body. Two threads that miss the same key may both add an entry.
    while (!chain.compare_exchange_weak(entry->next, entry)) {
    }
    return text;
}

std::string tr(std::string_view table, std::string_view key,
               const std::optional<std::vector<std::string>>& preferredLanguages,
               std::initializer_list<Argument> arguments) {
    std::string text = find(table, key, preferredLanguages ? *preferredLanguages : kestovane::preferredLanguages());
    // Without arguments the text isn't scanned, so a "%%" in it stays as two characters.
    return arguments.size() > 0 ? formatted(text, arguments) : text;
}

void reloadLocalizations() { ++cache().reloads; }

} // namespace kestovane::L10n
