/*
 * Turns the system's random bytes into numbers below a limit and into connection IDs. A failed
 * fill reaches the caller as an error for IDs, but goes to bug for numbers, whose interface can't
 * report one.
 */
#include "engine/quic/wire/Random.h"

#include "platform/Random.h"

#include <bit>

namespace engine::quic {

using platform::fillRandom;

Rand::Rand(Source source) : source_(std::move(source)) {
    if (source_) return;
    source_ = [] {
        std::array<std::uint8_t, 4> bytes;
        if (auto filled = fillRandom(bytes); !filled) bug(filled.error().text());
        return std::uint32_t(bytes[0]) << 24 | std::uint32_t(bytes[1]) << 16 | std::uint32_t(bytes[2]) << 8 | bytes[3];
    };
}

std::int32_t Rand::Int31n(std::int32_t limit) {
    auto n = static_cast<std::uint32_t>(limit);
    auto draw = [&] { return source_() & 0x7fffffff; };
    // A power of two divides the 2^31 possible draws evenly, so a mask is enough and nothing is
    // redrawn.
    if (std::has_single_bit(n)) return static_cast<std::int32_t>(draw() & (n - 1));
    // The highest draws would favour the lowest results.
    const std::uint32_t highest = 0x7fffffff - (std::uint32_t(1) << 31) % n;
    // With a limit of 3, 2^31 % 3 is 2: the two highest draws are redrawn, and the other
    // 2147483646 split evenly.
    std::uint32_t drawn = draw();
    while (drawn > highest) drawn = draw();
    return static_cast<std::int32_t>(drawn % n);
}

Result<ConnectionID> GenerateConnectionIDForInitial() {
    std::array<std::uint8_t, 1> length;
    if (auto filled = fillRandom(length); !filled) return fail(filled.error());
    // A drawn 25 leaves 12 and gives 20 bytes.
    return DefaultConnectionIDGenerator{8 + length[0] % 13}.GenerateConnectionID();
}

Result<ConnectionID> DefaultConnectionIDGenerator::GenerateConnectionID() const {
    std::array<std::uint8_t, maxConnectionIDLen> bytes;
    auto used = std::span(bytes).first(static_cast<std::size_t>(ConnLen));
    if (auto filled = fillRandom(used); !filled) return fail(filled.error());
    return ConnectionID(used);
}

} // namespace engine::quic
