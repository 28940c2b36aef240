#include "platform/Uuid.h"

#include "platform/Random.h"

namespace platform {

namespace {

constexpr std::string_view digits = "0123456789ABCDEF";

/// Whether a "-" stands before the byte.
constexpr bool beginsGroup(std::size_t byte) { return byte == 4 || byte == 6 || byte == 8 || byte == 10; }

int valueOf(char digit) {
    if (digit >= 'a' && digit <= 'f') digit += 'A' - 'a';
    std::size_t value = digits.find(digit);
    return value == digits.npos ? -1 : static_cast<int>(value);
}

} // namespace

Uuid Uuid::random() {
    Uuid uuid;
    // It names things; it guards nothing. One without random bytes is better than none.
    static_cast<void>(fillRandom(uuid.bytes));
    uuid.bytes[6] = (uuid.bytes[6] & 0x0F) | 0x40;
    uuid.bytes[8] = (uuid.bytes[8] & 0x3F) | 0x80;
    return uuid;
}

std::optional<Uuid> Uuid::parse(std::string_view text) {
    if (text.size() != 36) return std::nullopt;
    Uuid uuid;
    const char* next = text.data();
    for (std::size_t i = 0; i < uuid.bytes.size(); ++i) {
        if (beginsGroup(i) && *next++ != '-') return std::nullopt;
        int high = valueOf(*next++), low = valueOf(*next++);
        if (high < 0 || low < 0) return std::nullopt;
        uuid.bytes[i] = static_cast<std::uint8_t>(high << 4 | low);
    }
    return uuid;
}

std::string Uuid::text() const {
    std::string text;
    text.reserve(36);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (beginsGroup(i)) text += '-';
        text += digits[bytes[i] >> 4];
        text += digits[bytes[i] & 15];
    }
    return text;
}

} // namespace platform
