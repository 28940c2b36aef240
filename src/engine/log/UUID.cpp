/*
 * Wraps the platform's random UUIDs and gives their text in lower case.
 */
#include "engine/log/UUID.h"

#include "platform/Uuid.h"

#include <algorithm>
#include <cctype>

namespace engine::log {

UUID UUID::NewUUID() { return {platform::Uuid::random().bytes}; }

std::string UUID::String() const {
    std::string text = platform::Uuid{bytes}.text();
    // Takes `unsigned char` because std::tolower is undefined for most negative values.
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
    return text;
}

} // namespace engine::log
