/*
 * Makes the cipher for an algorithm number and a raw key, or an error when either doesn't fit.
 */
#include "engine/vpn-engine/crypto/AEAD.h"

#include "engine/vpn-engine/crypto/Aegis256X2.h"
#include "engine/vpn-engine/crypto/ChaCha20Poly1305.h"

namespace engine::crypto {

platform::Result<std::unique_ptr<AEAD>> newAEAD(Algorithm algorithm, ByteView key) {
    if (algorithm != Algorithm::aegis256X2 && algorithm != Algorithm::chaCha20Poly1305)
        return platform::fail("unknown algorithm " + std::to_string(static_cast<int>(algorithm)));
    if (key.size() != 32) return platform::fail("invalid key length");

    // first<32>() requires at least 32 bytes, which the length check above has ensured.
    if (algorithm == Algorithm::aegis256X2) return std::make_unique<Aegis256X2>(key.first<32>());
    return std::make_unique<ChaCha20Poly1305>(key.first<32>());
}

} // namespace engine::crypto
