#include "engine/log/UUID.h"

#include "platform/Random.h"

namespace engine::log {

UUID UUID::NewUUID() {
    UUID uuid;
    // It only labels log lines: one without random bytes is better than a lost line.
    static_cast<void>(platform::fillRandom(uuid.bytes));
    uuid.bytes[6] = (uuid.bytes[6] & 0x0F) | 0x40;
    uuid.bytes[8] = (uuid.bytes[8] & 0x3F) | 0x80;
    return uuid;
}

std::string UUID::String() const {
    static constexpr char digits[] = "0123456789abcdef";
    std::string text;
    text.reserve(36);
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        text += digits[bytes[i] >> 4];
        text += digits[bytes[i] & 15];
    }
    return text;
}

} // namespace engine::log
