/*
 * Scans a text from one percent sign to the next, reading an optional position, a conversion and
 * an optional name in braces. The search goes on behind each placeholder, so "%%d" is a percent
 * sign and a letter.
 */
#include "Localizations/Placeholders.h"

#include <charconv>

namespace kestovane::L10n {

std::vector<Placeholder> placeholders(std::string_view text) {
    std::vector<Placeholder> found;
    std::size_t following = 0;
    for (std::size_t begin = 0; (begin = text.find('%', begin)) != text.npos;) {
        std::string_view rest = text.substr(begin + 1);
        unsigned position = 0;
        if (auto [end, error] = std::from_chars(rest.begin(), rest.end(), position);
            error == std::errc() && position > 0 && end != rest.end() && *end == '$')
            rest.remove_prefix(end + 1 - rest.begin());
        else
            position = 0;

        char kind = 0;
        for (std::string_view conversion : {"@", "d", "ld", "lld", "%"})
            if (rest.starts_with(conversion)) {
                // The last character stands for the whole: "d", "ld" and "lld" all become 'd'.
                kind = conversion.back();
                rest.remove_prefix(conversion.size());
                break;
            }
        if (!kind) {
            ++begin;
            continue;
        }
        if (kind == '@' && rest.starts_with('{'))
            if (std::size_t close = rest.find('}', 2); close != rest.npos) rest.remove_prefix(close + 1);

        // `rest` is a tail of the text, so its length gives the end: 7 - 1 = 6 in "a %2$@!".
        Placeholder placeholder{begin, text.size() - rest.size(), kind};
        // Numbered placeholders don't advance the count: "%2$@ %@" takes arguments 1 and 0.
        if (kind != '%') placeholder.argument = position ? position - 1 : following++;
        found.push_back(placeholder);
        begin = placeholder.end;
    }
    return found;
}

} // namespace kestovane::L10n
