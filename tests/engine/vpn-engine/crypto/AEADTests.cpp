/*
 * Holds two ciphers to published results and to their promises on failure and on cleaning up. The
 * Aegis256X2 tests run once for each code path, and the portable path is the measure for the
 * others. Sealing writes the ciphertext with the tag behind it, so buffers are larger than the
 * plaintext by the overhead, and opening works in place.
 */
#include "Hex.h"
#include "engine/vpn-engine/crypto/Aegis256X2.h"
#include "engine/vpn-engine/crypto/ChaCha20Poly1305.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <numeric>

using namespace engine::crypto;
using platform::Bytes;

namespace {

/// first, first + 1, …
Bytes counting(std::uint8_t first, std::size_t count) {
    Bytes result(count);
    // The unsigned byte wraps from 255 to 0, so any count will do.
    std::iota(result.begin(), result.end(), first);
    return result;
}

Bytes repeated(std::string_view text, int times) {
    std::string all;
    for (int i = 0; i < times; ++i) all += text;
    return hex(all);
}

Bytes sealed(const AEAD& aead, const Bytes& nonce, const Bytes& plaintext, const Bytes& additionalData) {
    Bytes result(plaintext.size() + AEAD::overhead);
    EXPECT_TRUE(aead.seal(result.data(), nonce.data(), plaintext, additionalData));
    return result;
}

// Builds the cipher in memory that outlives it, so that the bytes can be searched after the
// destructor has run. The whole key has to be found first, or finding nothing later would prove
// nothing. Afterwards even its first 8 bytes in a row count as left behind; being 8 different
// values, they hardly occur by chance.
template <class Cipher>
bool leavesKeyBehind() {
    const Bytes key = counting(0x61, 32);
    alignas(Cipher) std::uint8_t memory[sizeof(Cipher)];
    auto holds = [&](std::size_t size) {
        return std::search(std::begin(memory), std::end(memory), key.begin(), key.begin() + long(size)) !=
               std::end(memory);
    };
    auto* cipher = new (memory) Cipher(ByteView(key).first<32>());
    EXPECT_TRUE(holds(32));
    cipher->~Cipher();
    return holds(8);
}

class Aegis256X2Test : public testing::TestWithParam<Aegis256X2::Path> {
protected:
    void SetUp() override {
        // A skip in SetUp also keeps the body from running, so a path isn't entered on a processor
        // that can't execute it.
        if (!Aegis256X2::isAvailable(GetParam())) GTEST_SKIP() << "this processor lacks the instructions";
    }
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Paths, Aegis256X2Test,
                         testing::Values(Aegis256X2::Path::vaes, Aegis256X2::Path::aesNi, Aegis256X2::Path::portable),
                         [](const auto& info) -> std::string {
                             if (info.param == Aegis256X2::Path::vaes) return "vaes";
                             return info.param == Aegis256X2::Path::aesNi ? "aesNi" : "portable";
                         });

TEST_P(Aegis256X2Test, GivesThePublishedResults) {
    const Bytes key = counting(0x00, 32), nonce = counting(0x10, 32);
    const Aegis256X2 aegis(ByteView(key).first<32>(), GetParam());
    // With nothing to encrypt the result is the tag alone, 16 bytes.
    EXPECT_EQ(coding::hex(sealed(aegis, nonce, {}, {})), "62cdbab084c83dacdb945bb446f049c8");
    // 30 times 4 bytes make 120, which is three blocks of 32 and a rest of 24, so whole and
    // partial blocks are both covered.
    EXPECT_EQ(
        coding::hex(sealed(aegis, nonce, repeated("04050607", 30), hex("0102030401020304"))),
        "72120c2ea8236180d67859001f4729077b7064c414384fe3a7b52f1571f4f8a7d0f01e18db4f3bc0adb150702e5d147a8d36522132"
        "761b994c1bd395589e2ccf0790dfe2a3d12d61cd666b2859827739db4037dd3124c78424459376f6cac08e1a7223a2a43e398ce638"
        "5cd654a19f481cba3b8f25910b42635d391828520bf1512763f0c8f5cdbd");
}

// The vectors have few lengths: all paths must agree on every remainder, in place too, and with themselves.
TEST_P(Aegis256X2Test, AgreesWithTheOthersOnEveryLength) {
    const Bytes key = counting(7, 32), nonce = counting(99, 32);
    const Aegis256X2 aegis(ByteView(key).first<32>(), GetParam());
    const Aegis256X2 reference(ByteView(key).first<32>(), Aegis256X2::Path::portable);
    for (std::size_t size = 0; size <= 100; ++size) {
        // From 67 on the additional data starts again at length 0, so the two lengths part: 100
        // bytes of plaintext come with 33.
        const Bytes plaintext = counting(3, size), additionalData = counting(5, size % 67);
        Bytes buffer = plaintext;
        buffer.resize(size + AEAD::overhead);
        // Input and output are the same memory here, while the reference below seals from one
        // buffer into another.
        ASSERT_TRUE(aegis.seal(buffer.data(), nonce.data(), std::span(buffer).first(size), additionalData));
        ASSERT_EQ(buffer, sealed(reference, nonce, plaintext, additionalData)) << size;

        Bytes spoiled = buffer;
        // The factor 7 moves the changed bit about: for size 30 it is in byte 26, part of the
        // ciphertext, for size 10 in byte 18, part of the tag.
        spoiled[size * 7 % spoiled.size()] ^= 0x20;
        ASSERT_FALSE(aegis.open(spoiled.data(), nonce.data(), spoiled, additionalData)) << size;
        // `Bytes(size)` is all zeros: a failed open must not leave decrypted text that nobody has
        // authenticated.
        ASSERT_EQ(Bytes(spoiled.begin(), spoiled.begin() + long(size)), Bytes(size)) << "left readable";

        ASSERT_TRUE(aegis.open(buffer.data(), nonce.data(), buffer, additionalData)) << size;
        // Opening leaves the room of the tag at the end, which has to go before the comparison.
        buffer.resize(size);
        ASSERT_EQ(buffer, plaintext);
    }
}

TEST(ChaCha20Poly1305Test, GivesThePublishedResult) {
    const std::string_view text = "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the "
                                  "future, sunscreen would be it.";
    const auto aead = newAEAD(Algorithm::chaCha20Poly1305, counting(0x80, 32)).value();
    const Bytes nonce = hex("070000004041424344454647"), additionalData = hex("50515253c0c1c2c3c4c5c6c7");
    Bytes result = sealed(*aead, nonce, Bytes(text.begin(), text.end()), additionalData);
    // The ends are compared with the published values, the last 16 bytes being the tag. What lies
    // between is checked by opening it again below.
    EXPECT_EQ(coding::hex(std::span(result).first(16)), "d31a8d34648e60db7b86afbc53ef7ec2");
    EXPECT_EQ(coding::hex(std::span(result).last(16)), "1ae10b594f09e26a7e902ecbd0600691");

    // Opening works in place, so the attempt that must fail gets a copy.
    Bytes spoiled = result;
    spoiled.back() ^= 1;
    EXPECT_FALSE(aead->open(spoiled.data(), nonce.data(), spoiled, additionalData));
    ASSERT_TRUE(aead->open(result.data(), nonce.data(), result, additionalData));
    EXPECT_EQ(platform::textOf(std::span(result).first(text.size())), text);
}

TEST(AEADTest, RefusesUnknownAlgorithmsAndKeys) {
    EXPECT_EQ(newAEAD(Algorithm(2), counting(0, 32)).error().text(), "unknown algorithm 2");
    EXPECT_EQ(newAEAD(Algorithm::aegis256X2, counting(0, 31)).error().text(), "invalid key length");
    EXPECT_EQ(newAEAD(Algorithm::chaCha20Poly1305, {}).error().text(), "invalid key length");
}

TEST(AEADTest, LeavesNoKeyBehind) {
    EXPECT_FALSE(leavesKeyBehind<Aegis256X2>());
    EXPECT_FALSE(leavesKeyBehind<ChaCha20Poly1305>());
}
