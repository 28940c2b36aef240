#pragma once
// Where a text takes values: "%@" a text, "%lld" a whole number, "%2$@" the second value, "%%" a percent sign.

#include <string_view>
#include <vector>

namespace kestovane::L10n {

struct Placeholder {
    std::size_t begin, end; // in the text; a name in braces behind it, "%@{city}", helps translators and belongs to it
    char kind; // '@', 'd' or '%'
    std::size_t argument{}; // from 0
};

/// In the order of the text. A percent sign that begins no placeholder is an ordinary character.
std::vector<Placeholder> placeholders(std::string_view text);

} // namespace kestovane::L10n
