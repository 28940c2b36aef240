#pragma once
// Bytes as they stand in a protocol's description: hex("1234 0100"), spaces anywhere.

#include "coding/Text.h"
#include "platform/Number.h"

#include <stdexcept>

inline platform::Bytes hex(std::string text) {
    std::erase(text, ' ');
    platform::Bytes bytes;
    for (std::size_t i = 0; i < text.size(); i += 2) {
        const auto byte = platform::numberIn<std::uint8_t>(text.substr(i, 2), 16);
        if (!byte || text.size() % 2) throw std::invalid_argument("not hexadecimal: " + text);
        bytes.push_back(*byte);
    }
    return bytes;
}
