#pragma once
// Bytes written as hexadecimal text, blanks allowed, for tables of packets and frames.

#include "coding/Text.h"

#include <stdexcept>

namespace engine::quic {

inline platform::Bytes unhex(std::string text) {
    std::erase(text, ' ');
    auto bytes = coding::fromHex(text);
    if (!bytes) throw std::invalid_argument(text);
    return *bytes;
}

} // namespace engine::quic
