#ifdef __x86_64__

#include "engine/vpn-engine/crypto/AegisFunctions.h"

#include <cstring>
#include <immintrin.h>

namespace engine::crypto {

// Only these functions use the instructions, and only processors that have them call these functions.
#pragma GCC push_options
#pragma GCC target("avx2,vaes")
namespace {

using Block = __m256i; // ^ and & are the compiler's own on vectors

inline Block load(const std::uint8_t* from) { return _mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)); }
inline Block loadTwice(const std::uint8_t* from) {
    return _mm256_broadcastsi128_si256(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
}
inline void store(std::uint8_t* to, Block block) { _mm256_storeu_si256(reinterpret_cast<__m256i*>(to), block); }
inline Block aesRound(Block block, Block roundKey) { return _mm256_aesenc_epi128(block, roundKey); }

#include "engine/vpn-engine/crypto/AegisKernel.inc"

} // namespace
#pragma GCC pop_options

const Aegis256X2::Functions aegisVaes{seal, open};

} // namespace engine::crypto

#endif
