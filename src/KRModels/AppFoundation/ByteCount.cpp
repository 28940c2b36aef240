/*
 * Formats a byte count by dividing by 1,024 until the figure, as rounded for display, fits its
 * unit.
 */
#include "KRModels/AppFoundation/ByteCount.h"

#include <cmath>
#include <fmt/format.h>

namespace kestovane {

std::string transferredDataText(std::int64_t bytes) {
    if (bytes == 0) return "Zero KB";
    // Converted before abs, since the smallest 64-bit integer has no positive counterpart.
    if (std::abs(static_cast<double>(bytes)) < 1024) return fmt::format("{} {}", bytes, bytes == 1 ? "byte" : "bytes");

    // The larger the unit, the more digits.
    struct Unit {
        const char* name;
        int digits;
    };
    constexpr Unit units[] = {{"KB", 0}, {"MB", 1}, {"GB", 2}, {"TB", 2}, {"PB", 2}, {"EB", 2}};
    double count = static_cast<double>(bytes) / 1024;
    const Unit* unit = units;
    auto rounded = [&] {
        return std::round(std::abs(count) * std::pow(10, unit->digits)) / std::pow(10, unit->digits);
    };
    // Testing the rounded figure avoids "1024 KB": 1,048,575 bytes are 1023.999 KB, which rounds
    // to 1024 and so becomes "1.0 MB". EB is the last unit, whatever the size.
    for (; rounded() >= 1024 && unit + 1 != std::end(units); ++unit) count /= 1024;
    return fmt::format("{:.{}f} {}", count, unit->digits, unit->name);
}

} // namespace kestovane
