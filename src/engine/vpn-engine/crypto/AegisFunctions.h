#pragma once
// What a code path of AEGIS-256X2 provides.

#include "engine/vpn-engine/crypto/Aegis256X2.h"

namespace engine::crypto {

struct Aegis256X2::Functions {
    void (*seal)(std::uint8_t* sealed, const std::uint8_t* key, const std::uint8_t* nonce, ByteView plaintext,
                 ByteView additionalData) noexcept;
    /// `sealed` has room for a tag.
    bool (*open)(std::uint8_t* plaintext, const std::uint8_t* key, const std::uint8_t* nonce, ByteView sealed,
                 ByteView additionalData) noexcept;
};

extern const Aegis256X2::Functions aegisPortable;
#ifdef __x86_64__
extern const Aegis256X2::Functions aegisVaes;
extern const Aegis256X2::Functions aegisAesNi;
#endif

} // namespace engine::crypto
