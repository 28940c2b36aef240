#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace engine::log {

/// 16 bytes, random but for the marks of version 4.
struct UUID {
    std::array<std::uint8_t, 16> bytes{};

    static UUID NewUUID();
    /// Lower-case hexadecimal digits in groups of 8, 4, 4, 4 and 12.
    std::string String() const;
};

} // namespace engine::log
