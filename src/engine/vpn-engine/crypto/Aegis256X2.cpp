/*
 * Chooses one of several implementations of AEGIS-256X2 when a cipher is made and passes each call
 * on to it. The choice is a reference to a constant table of two functions, so sealing and opening
 * need no further look at the processor. After construction nothing changes, which lets threads
 * share one object.
 */
#include "engine/vpn-engine/crypto/Aegis256X2.h"

#include "engine/vpn-engine/crypto/AegisFunctions.h"

#include <algorithm>
#include <string.h>

namespace engine::crypto {

bool Aegis256X2::isAvailable(Path path) noexcept {
    switch (path) {
#ifdef __x86_64__
    case Path::vaes: return __builtin_cpu_supports("avx2") && __builtin_cpu_supports("vaes");
    case Path::aesNi: return __builtin_cpu_supports("aes");
#endif
    case Path::portable: return true;
    default: return false;
    }
}

Aegis256X2::Path Aegis256X2::fastestPath() noexcept {
    // Initialised once, even when several threads come here first; later calls only read it.
    static const Path path = [] {
        for (Path candidate : {Path::vaes, Path::aesNi})
            if (isAvailable(candidate)) return candidate;
        return Path::portable;
    }();
    return path;
}

static const Aegis256X2::Functions& functionsOf(Aegis256X2::Path path) {
    switch (path) {
#ifdef __x86_64__
    case Aegis256X2::Path::vaes: return aegisVaes;
    case Aegis256X2::Path::aesNi: return aegisAesNi;
#endif
    default: return aegisPortable;
    }
}

Aegis256X2::Aegis256X2(std::span<const std::uint8_t, 32> key, Path path) : functions_(functionsOf(path)) {
    std::ranges::copy(key, key_.begin());
}

// A plain memset could be optimised away here, as nothing reads the key afterwards.
Aegis256X2::~Aegis256X2() { ::explicit_bzero(key_.data(), key_.size()); }

bool Aegis256X2::seal(std::uint8_t* sealed, const std::uint8_t* nonce, ByteView plaintext,
                      ByteView additionalData) const noexcept {
    functions_.seal(sealed, key_.data(), nonce, plaintext, additionalData);
    return true;
}

bool Aegis256X2::open(std::uint8_t* plaintext, const std::uint8_t* nonce, ByteView sealed,
                      ByteView additionalData) const noexcept {
    // The length comes first, as the table's open counts on room for a tag: 15 bytes are refused
    // here, 16 are an empty message with its tag.
    return sealed.size() >= overhead && functions_.open(plaintext, key_.data(), nonce, sealed, additionalData);
}

} // namespace engine::crypto
