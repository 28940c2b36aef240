#pragma once
// Bytes as they stand in a protocol's description: hex("1234 0100"), spaces anywhere.

#include "coding/Text.h"

#include <stdexcept>

inline platform::Bytes hex(std::string text) {
    std::erase(text, ' ');
    auto bytes = coding::fromHex(text);
    if (!bytes) throw std::invalid_argument("not hexadecimal: " + text);
    return *bytes;
}
