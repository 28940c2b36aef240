#pragma once

#include "engine/vpn-engine/crypto/AEAD.h"

#include <array>

namespace engine::crypto {

/// AEGIS-256X2 with a 16-byte tag. A code path is picked by what the processor offers.
class Aegis256X2 final : public AEAD {
public:
    enum class Path {
        vaes,     // both lanes in one AVX register
        aesNi,    // one SSE register for each lane
        portable, // plain C++, without look-ups that would give the key away by their timing
    };
    static bool isAvailable(Path) noexcept;
    static Path fastestPath() noexcept;

    explicit Aegis256X2(std::span<const std::uint8_t, 32> key, Path = fastestPath());
    ~Aegis256X2() override;
    Aegis256X2(const Aegis256X2&) = delete;
    Aegis256X2& operator=(const Aegis256X2&) = delete;

    std::size_t nonceSize() const noexcept override { return 32; }
    bool seal(std::uint8_t*, const std::uint8_t*, ByteView, ByteView) const noexcept override;
    bool open(std::uint8_t*, const std::uint8_t*, ByteView, ByteView) const noexcept override;

    struct Functions;

private:
    const Functions& functions_;
    std::array<std::uint8_t, 32> key_;
};

} // namespace engine::crypto
