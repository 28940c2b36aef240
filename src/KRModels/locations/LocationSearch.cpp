/*
 * Finds clusters by what the user types. On construction, the names, codes and some tag titles of
 * each cluster are collected, normalized and joined into one string of words. A lookup splits and
 * normalizes the typed text in the same way, then keeps the clusters where every typed word begins
 * some word of that string. The searchStrings overloads build on each other, from cluster through
 * location to country, and return sets, which drop duplicates.
 */
#include "KRModels/locations/LocationSearch.h"

#include "KRModels/AppFoundation/Locale.h"
#include "KRModels/AppFoundation/StringHelpers.h"

#include <algorithm>
#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace kestovane {

namespace {

/// What stands between separators, without empty parts.
std::vector<std::string_view> split(std::string_view text, UBool (*isSeparator)(UChar32)) {
    // The parts are views into `text`, so that text must outlive them.
    std::vector<std::string_view> parts;
    std::size_t partBegin = 0;
    auto endPart = [&](std::size_t end) {
        if (end > partBegin) parts.push_back(text.substr(partBegin, end - partBegin));
    };
    for (std::size_t begin = 0, end = 0; end < text.size(); begin = end) {
        UChar32 character;
        // Moves `end` past one whole UTF-8 character while `begin` stays at its start, so a
        // separator of several bytes is cut out whole. In "New York" the space ends a part at 3,
        // and the next begins at 4.
        U8_NEXT_OR_FFFD(text.data(), end, text.size(), character);
        if (!isSeparator(character)) continue;
        endPart(begin);
        partBegin = end;
    }
    // The last part has no separator behind it to end it.
    endPart(text.size());
    return parts;
}

/// As searching compares them.
std::vector<std::string> words(std::string_view text, UBool (*isSeparator)(UChar32) = u_isUWhiteSpace) {
    std::vector<std::string> words;
    for (std::string_view word : split(text, isSeparator))
        words.push_back(normalized(std::string(word), Locale::preferred()));
    return words;
}

/// Nobody types the apostrophe of "Côte d’Ivoire", or the "#" of a server's number.
UBool isBetweenTypedWords(UChar32 character) { return u_isUWhiteSpace(character) || u_ispunct(character); }

/// The country's three-letter code, or the code itself when it is none that is known.
std::string longCode(const std::string& countryCode) {
    // ICU gives "DEU" for "DE", and an empty text for a code that it doesn't know.
    std::string code = icu::Locale("", countryCode.c_str()).getISO3Country();
    return code.empty() ? countryCode : code;
}

// The type of each argument chooses its searchStrings overload, so plain texts and whole countries
// can be mixed.
template <class... Values>
std::set<std::string> united(const Values&... values) {
    std::set<std::string> all;
    (all.merge(searchStrings(values)), ...);
    return all;
}

} // namespace

std::set<std::string> searchStrings(const std::string& text) {
    std::string initials;
    for (std::string_view part : split(text, u_isblank)) initials += components(std::string(part), 1).front();
    // The initials pass the same filter as the text itself. Words of one character are dropped, so
    // the lone initial of a one-word name adds nothing.
    std::set<std::string> strings;
    for (const std::string& source : {text, initials})
        for (std::string& word : words(source))
            if (characterCount(word) > 1) strings.insert(std::move(word));
    return strings;
}

std::set<std::string> searchStrings(const KRCluster& cluster) {
    // Of the tags, only `virtual_` and `p2p` can be searched for, by their localized titles.
    std::set<std::string> strings = searchStrings(cluster.location);
    for (const KRCluster::Tag& tag : cluster.tags)
        if (tag == KRCluster::Tag::virtual_ || tag == KRCluster::Tag::p2p)
            strings.merge(searchStrings(tag.localizedTitle()));
    return strings;
}

std::set<std::string> searchStrings(const KRCluster::Location& location) {
    return united(location.name, location.localizedName, location.country);
}

std::set<std::string> searchStrings(const KRCluster::Location::Country& country) {
    // The code is normalized before it is compared, so "GB" counts too. That country is then found
    // by "gb", "uk" and "gbr".
    std::string other = normalized(country.code) == "gb" ? "uk" : "";
    return united(country.name, country.code, country.localizedName, other, longCode(country.code));
}

std::set<std::string> searchStrings(const KRCluster::Location::Country::Region& region) {
    return united(region.name, region.localizedName, region.code);
}

LocationSearch::LocationSearch(KRClusters clusters) : clusters_(std::move(clusters)) {
    for (const auto& cluster : clusters_) {
        // Each cluster gets its entry at its own index, which matching() relies on. The space put
        // before each word marks where it begins.
        std::string& all = words_.emplace_back();
        for (const std::string& text : searchStrings(*cluster))
            for (std::string_view word : split(text, isBetweenTypedWords)) all.append(" ").append(word);
    }
}

KRClusters LocationSearch::matching(const std::string& searchTerm) const {
    const std::vector<std::string> typed = words(searchTerm, isBetweenTypedWords);
    KRClusters found;
    // The added space lets a typed word match only at the start of a word, in any order: "yo ne"
    // finds "New York", "ork" doesn't. If nothing is typed, all clusters match. Results keep the
    // order of the list.
    for (std::size_t i = 0; i < clusters_.size(); ++i)
        if (std::ranges::all_of(typed,
                                [&](const auto& word) { return words_[i].find(" " + word) != std::string::npos; }))
            found.push_back(clusters_[i]);
    return found;
}

} // namespace kestovane
