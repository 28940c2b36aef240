#include "engine/vpn-engine/crypto/AegisFunctions.h"

#include <cstring>

namespace engine::crypto {
namespace {

/// The 32 bytes as eight planes: bit j of plane p is bit p of byte j. All bytes then go through the S-box at
/// once, as a circuit of logical operations, without a table whose cache lines would tell what was looked up.
struct Block {
    std::uint32_t planes[8];

    friend Block operator^(const Block& x, const Block& y) {
        Block z;
        for (int p = 0; p < 8; ++p) z.planes[p] = x.planes[p] ^ y.planes[p];
        return z;
    }
    friend Block operator&(const Block& x, const Block& y) {
        Block z;
        for (int p = 0; p < 8; ++p) z.planes[p] = x.planes[p] & y.planes[p];
        return z;
    }
};

/// Transposes 8 by 8 bits: bit i of byte j changes places with bit j of byte i.
inline std::uint64_t transpose(std::uint64_t x) {
    auto swap = [&x](int distance, std::uint64_t mask) {
        std::uint64_t t = (x ^ (x >> distance)) & mask;
        x ^= t ^ (t << distance);
    };
    swap(7, 0x00AA00AA00AA00AA);
    swap(14, 0x0000CCCC0000CCCC);
    swap(28, 0x00000000F0F0F0F0);
    return x;
}

inline Block load(const std::uint8_t* from) {
    Block block{};
    for (int group = 0; group < 4; ++group) {
        std::uint64_t bytes = 0;
        for (int i = 0; i < 8; ++i) bytes |= std::uint64_t{from[group * 8 + i]} << (8 * i);
        bytes = transpose(bytes);
        for (int p = 0; p < 8; ++p) block.planes[p] |= std::uint32_t(bytes >> (8 * p) & 0xFF) << (8 * group);
    }
    return block;
}
inline Block loadTwice(const std::uint8_t* from) {
    std::uint8_t lanes[32];
    std::memcpy(lanes, from, 16);
    std::memcpy(lanes + 16, from, 16);
    return load(lanes);
}
inline void store(std::uint8_t* to, const Block& block) {
    for (int group = 0; group < 4; ++group) {
        std::uint64_t bits = 0;
        for (int p = 0; p < 8; ++p) bits |= std::uint64_t{block.planes[p] >> (8 * group) & 0xFF} << (8 * p);
        bits = transpose(bits);
        for (int i = 0; i < 8; ++i) to[group * 8 + i] = static_cast<std::uint8_t>(bits >> (8 * i));
    }
}

/// The S-box as the circuit of Boyar and Peralta: "A depth-16 circuit for the AES S-box" (2011).
inline void subBytes(std::uint32_t (&q)[8]) {
    // clang-format off
    const std::uint32_t x0 = q[7], x1 = q[6], x2 = q[5], x3 = q[4], x4 = q[3], x5 = q[2], x6 = q[1], x7 = q[0];

    const auto y14 = x3 ^ x5, y13 = x0 ^ x6, y9 = x0 ^ x3, y8 = x0 ^ x5, t0 = x1 ^ x2, y1 = t0 ^ x7, y4 = y1 ^ x3,
        y12 = y13 ^ y14, y2 = y1 ^ x0, y5 = y1 ^ x6, y3 = y5 ^ y8, t1 = x4 ^ y12, y15 = t1 ^ x5, y20 = t1 ^ x1,
        y6 = y15 ^ x7, y10 = y15 ^ t0, y11 = y20 ^ y9, y7 = x7 ^ y11, y17 = y10 ^ y11, y19 = y10 ^ y8,
        y16 = t0 ^ y11, y21 = y13 ^ y16, y18 = x0 ^ y16;

    const auto t2 = y12 & y15, t3 = y3 & y6, t4 = t3 ^ t2, t5 = y4 & x7, t6 = t5 ^ t2, t7 = y13 & y16, t8 = y5 & y1,
        t9 = t8 ^ t7, t10 = y2 & y7, t11 = t10 ^ t7, t12 = y9 & y11, t13 = y14 & y17, t14 = t13 ^ t12, t15 = y8 & y10,
        t16 = t15 ^ t12, t17 = t4 ^ t14, t18 = t6 ^ t16, t19 = t9 ^ t14, t20 = t11 ^ t16, t21 = t17 ^ y20,
        t22 = t18 ^ y19, t23 = t19 ^ y21, t24 = t20 ^ y18, t25 = t21 ^ t22, t26 = t21 & t23, t27 = t24 ^ t26,
        t28 = t25 & t27, t29 = t28 ^ t22, t30 = t23 ^ t24, t31 = t22 ^ t26, t32 = t31 & t30, t33 = t32 ^ t24,
        t34 = t23 ^ t33, t35 = t27 ^ t33, t36 = t24 & t35, t37 = t36 ^ t34, t38 = t27 ^ t36, t39 = t29 & t38,
        t40 = t25 ^ t39, t41 = t40 ^ t37, t42 = t29 ^ t33, t43 = t29 ^ t40, t44 = t33 ^ t37, t45 = t42 ^ t41;

    const auto z0 = t44 & y15, z1 = t37 & y6, z2 = t33 & x7, z3 = t43 & y16, z4 = t40 & y1, z5 = t29 & y7,
        z6 = t42 & y11, z7 = t45 & y17, z8 = t41 & y10, z9 = t44 & y12, z10 = t37 & y3, z11 = t33 & y4,
        z12 = t43 & y13, z13 = t40 & y5, z14 = t29 & y2, z15 = t42 & y9, z16 = t45 & y14, z17 = t41 & y8;

    const auto t46 = z15 ^ z16, t47 = z10 ^ z11, t48 = z5 ^ z13, t49 = z9 ^ z10, t50 = z2 ^ z12, t51 = z2 ^ z5,
        t52 = z7 ^ z8, t53 = z0 ^ z3, t54 = z6 ^ z7, t55 = z16 ^ z17, t56 = z12 ^ t48, t57 = t50 ^ t53,
        t58 = z4 ^ t46, t59 = z3 ^ t54, t60 = t46 ^ t57, t61 = z14 ^ t57, t62 = t52 ^ t58, t63 = t49 ^ t58,
        t64 = z4 ^ t59, t65 = t61 ^ t62, t66 = z1 ^ t63, t67 = t64 ^ t65;

    q[7] = t59 ^ t63;
    q[4] = t53 ^ t66;
    q[6] = t64 ^ ~q[4];
    q[5] = t55 ^ ~t67;
    q[3] = t51 ^ t66;
    q[2] = t47 ^ t65;
    q[1] = t56 ^ ~t62;
    q[0] = t48 ^ ~t60;
    // clang-format on
}

/// Byte 4c + r of a lane is row r of column c: row r moves r columns to the left.
inline std::uint32_t shiftRows(std::uint32_t plane) {
    auto row = [plane](int r, std::uint32_t staying, std::uint32_t wrapping) {
        return ((plane >> (4 * r)) & staying) | ((plane << (16 - 4 * r)) & wrapping);
    };
    return (plane & 0x11111111) | row(1, 0x02220222, 0x20002000) | row(2, 0x00440044, 0x44004400) |
           row(3, 0x00080008, 0x88808880);
}

inline std::uint32_t nextRow(std::uint32_t plane) { return (plane >> 1 & 0x77777777) | (plane << 3 & 0x88888888); }

Block aesRound(Block block, const Block& roundKey) {
    subBytes(block.planes);
    std::uint32_t next[8], sum[8]; // the row below, and its sum with the row itself
    for (int p = 0; p < 8; ++p) {
        const std::uint32_t shifted = shiftRows(block.planes[p]);
        next[p] = nextRow(shifted);
        sum[p] = shifted ^ next[p];
    }
    // Each row becomes 2 * (itself + next) + next + (next but one + the one after).
    Block mixed;
    for (int p = 0; p < 8; ++p) {
        std::uint32_t doubled = p > 0 ? sum[p - 1] : sum[7];
        if (p == 1 || p == 3 || p == 4) doubled ^= sum[7];
        mixed.planes[p] = doubled ^ next[p] ^ nextRow(nextRow(sum[p]));
    }
    return mixed ^ roundKey;
}

#include "engine/vpn-engine/crypto/AegisKernel.inc"

} // namespace

const Aegis256X2::Functions aegisPortable{seal, open};

} // namespace engine::crypto
