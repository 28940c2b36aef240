#pragma once
// Tests and transformations of UTF-8 text. A character is what a reader takes for one. None of them fails: bytes that
// are no UTF-8 count as U+FFFD.

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kestovane {

/// Whether the whole text is an address, without blanks, port or zone.
bool isIPv4(const std::string&);
bool isIPv6(const std::string&);
bool isIpAddress(const std::string&);

/// Control characters and all kinds of line ends.
bool containsControlCharacters(std::string_view);
/// Nothing but spaces and tabs; a line end is no blank.
bool isBlank(std::string_view);
inline bool isNotBlank(std::string_view text) { return !isBlank(text); }
/// The words with one space between them.
std::string condensingWhitespaces(std::string_view);
/// For searching: without regard to case, accents and character width. A Turkish locale has its own dotless i.
std::string normalized(const std::string&, const std::optional<std::string>& locale = {});

/// Whether both read the same: "é" may be one character or "e" with an accent. Letter case counts.
bool isCanonicallyEqual(const std::string&, const std::string&);

std::size_t characterCount(const std::string&);
/// Every word with a capital letter in front.
std::string capitalized(const std::string&);

/// Pieces of `withMaxLength` characters; the last one may be shorter.
std::vector<std::string> components(const std::string&, std::int64_t withMaxLength);
/// `withPad` in front until the text has `toLength` characters.
std::string leftPadding(const std::string&, std::int64_t toLength, const std::string& withPad);

/// A part of a text in UTF-16 units, as regular expressions give it.
struct TextRange {
    std::int64_t location = 0;
    std::int64_t length = 0;
    friend bool operator==(const TextRange&, const TextRange&) = default;
};
TextRange fullNSRange(const std::string&);
inline std::string_view fullRange(std::string_view text) { return text; }
/// Nothing when the range does not fit.
std::optional<std::string> substring(const std::string&, TextRange);

/// Text from a field of fixed size, as system structures have them; zero bytes within `length` stay.
std::string stringFrom(std::string_view tupleOfCChars, std::size_t length);

/// Whole milliseconds, truncated; nothing when they do not fit.
std::optional<std::int64_t> toMilliseconds(double seconds);

} // namespace kestovane
