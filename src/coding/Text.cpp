/*
 * Turns bytes and numbers into text, and checks such text or reads it back. Both Base64 variants
 * share one encoder and one decoder that take the alphabet as an argument, so grouping and padding
 * are the same for both. The other functions work alone, except that printable writes its escapes
 * with hex and durationText its numbers with decimal. Nothing is kept between calls.
 */
#include "coding/Text.h"

#include <array>
#include <charconv>

namespace coding {

namespace {

constexpr std::string_view standardAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view urlAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
constexpr std::string_view hexDigits = "0123456789abcdef";

std::string encode(platform::ByteView bytes, std::string_view alphabet) {
    std::string text;
    // Each started group of three bytes gives four characters: 4 bytes need (4 + 2) / 3 * 4 = 8.
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        std::size_t count = std::min<std::size_t>(3, bytes.size() - i);
        std::uint32_t group = 0;
        for (std::size_t j = 0; j < 3; ++j) group = group << 8 | (j < count ? bytes[i + j] : 0);
        // A group of count bytes fills count + 1 digits, and '=' takes the rest: the single byte
        // 0x4D makes the group 0x4D0000, the digits 19 and 16, and so "TQ==".
        for (std::size_t j = 0; j < 4; ++j) text += j <= count ? alphabet[group >> (18 - 6 * j) & 63] : '=';
    }
    return text;
}

std::optional<platform::Bytes> decode(std::string_view text, std::string_view alphabet) {
    if (text.size() % 4) return std::nullopt;
    std::size_t padding = text.ends_with("==") ? 2 : text.ends_with('=') ? 1 : 0;
    platform::Bytes bytes;
    bytes.reserve(text.size() / 4 * 3);
    for (std::size_t i = 0; i < text.size(); i += 4) {
        // Only the last group may be padded. An '=' anywhere else is looked up like a digit, isn't
        // in the alphabet and makes the whole text invalid.
        std::size_t digits = i + 4 == text.size() ? 4 - padding : 4;
        std::uint32_t group = 0;
        for (std::size_t j = 0; j < 4; ++j) {
            std::size_t value = j < digits ? alphabet.find(text[i + j]) : 0;
            if (value == alphabet.npos) return std::nullopt;
            group = group << 6 | static_cast<std::uint32_t>(value);
        }
        // One byte fewer than digits: "TQ==" has two digits, so only 0x4D is written.
        for (std::size_t j = 0; j + 1 < digits; ++j) bytes.push_back(static_cast<std::uint8_t>(group >> (16 - 8 * j)));
    }
    return bytes;
}

/// `value` / 10^decimals, without trailing zeros.
std::string decimal(std::uint64_t value, int decimals) {
    std::string fraction;
    // Digits come off the right end, and zeros are skipped until another digit was seen: 1050 with
    // 3 decimals gives "1.05", 2000 gives "2".
    for (; decimals > 0; --decimals, value /= 10)
        if (value % 10 || !fraction.empty()) fraction.insert(fraction.begin(), static_cast<char>('0' + value % 10));
    return std::to_string(value) + (fraction.empty() ? "" : "." + fraction);
}

} // namespace

std::string base64(platform::ByteView bytes) { return encode(bytes, standardAlphabet); }
std::string base64Url(platform::ByteView bytes) { return encode(bytes, urlAlphabet); }
std::optional<platform::Bytes> fromBase64(std::string_view text) { return decode(text, standardAlphabet); }
std::optional<platform::Bytes> fromBase64Url(std::string_view text) { return decode(text, urlAlphabet); }

std::string hex(platform::ByteView bytes) {
    std::string text;
    for (std::uint8_t byte : bytes) {
        text += hexDigits[byte >> 4];
        text += hexDigits[byte & 15];
    }
    return text;
}

bool isUtf8(platform::ByteView bytes) {
    while (!bytes.empty()) {
        const std::uint8_t first = bytes[0];
        const std::size_t length = first < 0x80 ? 1 : first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
        // 0x80 to 0xBF can only continue a character, and 0xC0 and 0xC1 could only start overlong
        // forms. The size check keeps the reads below inside the bytes when the last character is
        // cut off.
        if ((first >= 0x80 && first < 0xC2) || first > 0xF4 || bytes.size() < length) return false;
        for (std::size_t i = 1; i < length; ++i)
            if ((bytes[i] & 0xC0) != 0x80) return false;
        // These leading bytes allow only part of the range for the second.
        if ((first == 0xE0 && bytes[1] < 0xA0) || (first == 0xED && bytes[1] > 0x9F) ||
            (first == 0xF0 && bytes[1] < 0x90) || (first == 0xF4 && bytes[1] > 0x8F))
            return false;
        bytes = bytes.subspan(length);
    }
    return true;
}

std::string printable(std::string_view text) {
    std::string shown;
    for (const char c : text) {
        // Unsigned, because a plain char may be negative: the bytes of UTF-8 letters would then
        // compare below the space and be escaped.
        const auto byte = static_cast<std::uint8_t>(c);
        if (byte < ' ' || byte == 0x7f)
            shown += "\\x" + hex({&byte, 1});
        else
            shown += c;
    }
    return shown;
}

std::string shortest(double value) {
    std::array<char, 32> buffer;
    auto [end, error] = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value);
    std::string text(buffer.data(), end);
    // A whole number comes without a point, so "2" becomes "2.0". Exponents, "inf" and "nan"
    // contain letters and stay as they are.
    if (text.find_first_not_of("-0123456789") == text.npos) text += ".0";
    return text;
}

std::string durationText(platform::Duration duration) {
    // The negation wraps for the smallest duration, whose magnitude is then still right.
    std::uint64_t left = static_cast<std::uint64_t>(duration.count());
    std::string text = duration.count() < 0 ? "-" : "";
    if (duration.count() < 0) left = -left;
    // Has to come before the next branch, which would make it "0ns".
    if (left == 0) return "0s";
    if (left < 1'000) return text + decimal(left, 0) + "ns";
    if (left < 1'000'000) return text + decimal(left, 3) + "µs";
    if (left < 1'000'000'000) return text + decimal(left, 6) + "ms";
    constexpr std::uint64_t minute = 60'000'000'000, hour = 60 * minute;
    if (left >= hour) text += std::to_string(left / hour) + "h";
    // The test is on the whole duration, so minutes follow hours even when they are 0:
    // 3'600'500'000'000 gives "1h", "0m" and "0.5s".
    if (left >= minute) text += std::to_string(left % hour / minute) + "m";
    return text + decimal(left % minute, 9) + "s";
}

} // namespace coding
