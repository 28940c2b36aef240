/*
 * Checks and transforms UTF-8 text, mostly with ICU. Tests by code point go through `eachScalar`,
 * counting and splitting go through `characterEnds`, and ranges are measured in UTF-16 units after
 * conversion to `UnicodeString`. These measures differ for the same text, so a number from one
 * must not be used with another: a flag emoji is one character, two code points, four UTF-16 units
 * and eight bytes.
 */
#include "KRModels/AppFoundation/StringHelpers.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cmath>
#include <memory>
#include <unicode/brkiter.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace kestovane {

using icu::UnicodeString;

namespace {

bool parses(int family, const std::string& text) {
    std::array<std::uint8_t, 16> address;
    return text.find('\0') == text.npos && ::inet_pton(family, text.c_str(), address.data()) == 1;
}

/// Calls `use(character, where it begins, where it ends)` until that returns false.
template <class Use>
void eachScalar(std::string_view text, const Use& use) {
    for (std::size_t begin = 0, end = 0; end < text.size(); begin = end) {
        UChar32 character;
        // Moves `end` past one code point, or past ill-formed bytes, which give U+FFFD; it moves
        // by at least one byte, so the loop ends.
        U8_NEXT_OR_FFFD(text.data(), end, text.size(), character);
        if (!use(character, begin, end)) return;
    }
}

std::string utf8(const UnicodeString& text) {
    std::string result;
    return text.toUTF8String(result);
}

bool isAscii(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

/// Where each character ends.
std::vector<std::size_t> characterEnds(const std::string& text) {
    std::vector<std::size_t> ends;
    if (isAscii(text) && !text.contains('\r')) { // a line end of two bytes is one character
        for (std::size_t end = 1; end <= text.size(); ++end) ends.push_back(end);
        return ends;
    }
    UErrorCode status = U_ZERO_ERROR;
    std::unique_ptr<icu::BreakIterator> characters(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), status));
    UText bytes = UTEXT_INITIALIZER;
    // ICU reads the UTF-8 in place, so the ends it reports are byte offsets that `substr` can use;
    // a converted text would give UTF-16 offsets.
    utext_openUTF8(&bytes, text.data(), static_cast<std::int64_t>(text.size()), &status);
    if (characters) characters->setText(&bytes, status);
    // Also covers an iterator that could not be made, since that leaves a failure in `status`.
    if (U_SUCCESS(status))
        for (std::int32_t end; (end = characters->next()) != icu::BreakIterator::DONE;) ends.push_back(end);
    utext_close(&bytes);
    return ends;
}

} // namespace

bool isIPv4(const std::string& text) { return parses(AF_INET, text); }
bool isIPv6(const std::string& text) { return parses(AF_INET6, text); }
bool isIpAddress(const std::string& text) { return isIPv6(text) || isIPv4(text); }

bool containsControlCharacters(std::string_view text) {
    bool found = false;
    eachScalar(text, [&](UChar32 c, std::size_t, std::size_t) {
        // The line and paragraph separators have categories of their own, outside the control
        // characters, and so are named here.
        found = u_charType(c) == U_CONTROL_CHAR || c == 0x2028 || c == 0x2029;
        return !found;
    });
    return found;
}

bool isBlank(std::string_view text) {
    bool blank = true;
    // The assigned value also tells the walk whether to go on, so it stops at the first other
    // character. An empty text is blank.
    eachScalar(text, [&](UChar32 c, std::size_t, std::size_t) { return blank = u_isblank(c); });
    return blank;
}

std::string condensingWhitespaces(std::string_view text) {
    std::string result;
    bool isBetweenWords = false;
    eachScalar(text, [&](UChar32 c, std::size_t begin, std::size_t end) {
        if (!u_isblank(c)) {
            // The space is written only once another word follows, so blanks at both ends vanish:
            // "  a   b " becomes "a b".
            if (isBetweenWords && !result.empty()) result += ' ';
            result += text.substr(begin, end - begin);
        }
        isBetweenWords = u_isblank(c);
        return true;
    });
    return result;
}

std::string normalized(const std::string& text, const std::optional<std::string>& locale) {
    std::string language = locale ? locale->substr(0, locale->find_first_of("-_")) : "";
    bool isTurkic = language == "tr" || language == "az";
    // The short way would turn a Turkic "I" into "i" instead of "ı", so such a text takes the long
    // one.
    if (isAscii(text) && !(isTurkic && text.contains('I'))) { // as most texts are
        std::string small = text;
        for (char& c : small)
            if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
        return small;
    }

    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* compatible = icu::Normalizer2::getNFKDInstance(status);
    const icu::Normalizer2* decomposed = icu::Normalizer2::getNFDInstance(status);
    const icu::Normalizer2* composed = icu::Normalizer2::getNFCInstance(status);
    if (U_FAILURE(status)) return text;

    UnicodeString usual; // full-width and half-width forms replaced
    eachScalar(text, [&](UChar32 c, std::size_t, std::size_t) {
        auto kind = u_getIntPropertyValue(c, UCHAR_DECOMPOSITION_TYPE);
        UnicodeString other;
        // Only width variants are replaced: "Ａ" becomes "A", while other compatibility characters
        // such as "²" stay.
        if ((kind == U_DT_WIDE || kind == U_DT_NARROW) && compatible->getDecomposition(c, other))
            usual += other;
        else
            usual += c;
        return true;
    });

    // Before the marks go: without its dot, a capital "İ" is the other letter.
    if (isTurkic) usual = composed->normalize(usual, status).foldCase(U_FOLD_CASE_EXCLUDE_SPECIAL_I);
    // Taken apart, "é" is "e" and a mark, and the loop drops the mark. It steps by code point, so
    // surrogate pairs stay whole.
    UnicodeString parts = decomposed->normalize(usual, status), bare;
    for (std::int32_t i = 0; i < parts.length(); i = parts.moveIndex32(i, 1))
        if (UChar32 c = parts.char32At(i); u_charType(c) != U_NON_SPACING_MARK) bare += c;

    // Default folding leaves the "ı" of the Turkic step alone: "ISI" ends as "ısı" under `tr`, but
    // as "isi" without a locale.
    return utf8(composed->normalize(bare.foldCase(), status));
}

bool isCanonicallyEqual(const std::string& a, const std::string& b) {
    if (a == b) return true;
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* decomposed = icu::Normalizer2::getNFDInstance(status);
    if (U_FAILURE(status)) return false;
    // Full decomposition gives both spellings of "é" the same sequence, which a plain comparison
    // can then match.
    const UnicodeString left = decomposed->normalize(UnicodeString::fromUTF8(a), status);
    const UnicodeString right = decomposed->normalize(UnicodeString::fromUTF8(b), status);
    return U_SUCCESS(status) && left == right;
}

std::size_t characterCount(const std::string& text) { return characterEnds(text).size(); }

std::string capitalized(const std::string& text) {
    // The root locale keeps the result independent of the user's language. Letters after the first
    // become small: "hELLO world" gives "Hello World".
    return utf8(UnicodeString::fromUTF8(text).toTitle(nullptr, icu::Locale::getRoot()));
}

std::vector<std::string> components(const std::string& text, std::int64_t withMaxLength) {
    std::vector<std::string> pieces;
    if (withMaxLength <= 0) return pieces;
    std::size_t begin = 0;
    std::int64_t length = 0;
    for (std::size_t end : characterEnds(text)) {
        // The second condition lets the last piece out although it is short: "abcde" by 2 gives
        // "ab", "cd" and "e".
        if (++length < withMaxLength && end < text.size()) continue;
        pieces.push_back(text.substr(begin, end - begin));
        begin = end;
        length = 0;
    }
    return pieces;
}

std::string leftPadding(const std::string& text, std::int64_t toLength, const std::string& withPad) {
    std::string padded;
    auto length = static_cast<std::int64_t>(characterCount(text));
    // A text that is long enough already gets no padding and is never cut; "7" to length 3 with
    // "0" gives "007".
    for (; length < toLength; ++length) padded += withPad;
    return padded + text;
}

TextRange fullNSRange(const std::string& text) { return {0, UnicodeString::fromUTF8(text).length()}; }

std::optional<std::string> substring(const std::string& text, TextRange range) {
    UnicodeString units = UnicodeString::fromUTF8(text);
    // The location is checked first and the length against what remains, since adding the two
    // could overflow. In a text of 5 units, {3, 2} fits and {3, 3} does not; {5, 0} gives an empty
    // text.
    if (range.location < 0 || range.length < 0 || range.location > units.length() ||
        range.length > units.length() - range.location)
        return std::nullopt;
    return utf8(
        units.tempSubString(static_cast<std::int32_t>(range.location), static_cast<std::int32_t>(range.length)));
}

std::string stringFrom(std::string_view tupleOfCChars, std::size_t length) {
    // `substr` limits `length` to the bytes there are, and the round trip through UTF-16 replaces
    // ill-formed bytes with U+FFFD.
    std::string_view bytes = tupleOfCChars.substr(0, length);
    return utf8(UnicodeString::fromUTF8({bytes.data(), static_cast<std::int32_t>(bytes.size())}));
}

std::optional<std::int64_t> toMilliseconds(double seconds) {
    double count = std::trunc(seconds * 1000);
    // Written as a negation so that NaN, which fails both comparisons, is refused too. The upper
    // bound is exclusive because 2^63 itself does not fit, while -2^63 does.
    if (!(count >= -0x1p63 && count < 0x1p63)) return std::nullopt;
    return static_cast<std::int64_t>(count);
}

} // namespace kestovane
