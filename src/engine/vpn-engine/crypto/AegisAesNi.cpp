/*
 * Runs AEGIS-256X2 on the processor's AES instructions, one 128-bit register for each lane. The
 * block type and its few operations come first, because the kernel text included after them is
 * written in their terms. Being included inside the unnamed namespace, it gives this code path its
 * own seal and open, and only the table at the end makes them reachable.
 */
#ifdef __x86_64__

#include "engine/vpn-engine/crypto/AegisFunctions.h"

#include <cstring>
#include <immintrin.h>

namespace engine::crypto {

// Only these functions use the instructions, and only processors that have them call these functions.
#pragma GCC push_options
#pragma GCC target("aes")
namespace {

struct Block {
    __m128i a, b;
    friend Block operator^(Block x, Block y) { return {x.a ^ y.a, x.b ^ y.b}; }
    friend Block operator&(Block x, Block y) { return {x.a & y.a, x.b & y.b}; }
};

inline __m128i loadLane(const std::uint8_t* from) { return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from)); }
inline Block load(const std::uint8_t* from) { return {loadLane(from), loadLane(from + 16)}; }
inline Block loadTwice(const std::uint8_t* from) { return {loadLane(from), loadLane(from)}; }
inline void store(std::uint8_t* to, Block block) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), block.a);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to + 16), block.b);
}
// One instruction does a whole AES round, with the round key XORed in last; the lanes don't mix
// here.
inline Block aesRound(Block block, Block roundKey) {
    return {_mm_aesenc_si128(block.a, roundKey.a), _mm_aesenc_si128(block.b, roundKey.b)};
}

#include "engine/vpn-engine/crypto/AegisKernel.inc"

} // namespace
#pragma GCC pop_options

const Aegis256X2::Functions aegisAesNi{seal, open};

} // namespace engine::crypto

#endif
