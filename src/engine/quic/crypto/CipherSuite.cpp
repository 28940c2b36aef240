/*
 * Runs each derivation through one OpenSSL HKDF call, hkdf(), which ends in bug() instead of
 * returning an error. The functions for packet keys choose a label and a length, hkdfExpandLabel
 * packs both into TLS 1.3's info structure, and hkdfExpand adds the hash of the suite. The suites
 * are a constant table that is searched by ID, and callers get pointers or references into it.
 */
#include "engine/quic/crypto/CipherSuite.h"

#include "engine/quic/wire/Varint.h"

#include <fmt/format.h>
#include <memory>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>

namespace engine::quic {

namespace {

// Hashes and ciphers stand here as functions, not as results, because OpenSSL's getters can't run
// at compile time and the table is constexpr.
constexpr std::array suites{
    CipherSuite{0x1301, "TLS_AES_128_GCM_SHA256", EVP_sha256, 32, 16, EVP_aes_128_gcm, EVP_aes_128_ecb, 1ull << 52},
    CipherSuite{0x1302, "TLS_AES_256_GCM_SHA384", EVP_sha384, 48, 32, EVP_aes_256_gcm, EVP_aes_256_ecb, 1ull << 52},
    CipherSuite{0x1303, "TLS_CHACHA20_POLY1305_SHA256", EVP_sha256, 32, 32, EVP_chacha20_poly1305, EVP_chacha20,
                1ull << 36},
};

// The algorithm is fetched once, on the first call, and shared from then on; the context belongs
// to a single call.
SecretBytes hkdf(const char* hash, int mode, std::array<OSSL_PARAM, 2> inputs, std::size_t length) {
    static EVP_KDF* const algorithm = EVP_KDF_fetch(nullptr, "HKDF", nullptr);
    const std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(EVP_KDF_CTX_new(algorithm),
                                                                            EVP_KDF_CTX_free);
    // These parameters hold pointers, not copies, so `mode`, `hash` and the bytes behind `inputs`
    // must stay alive until EVP_KDF_derive returns. The 0 lets OpenSSL measure the name itself.
    const std::array parameters{OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(hash), 0),
                                OSSL_PARAM_construct_int(OSSL_KDF_PARAM_MODE, &mode), inputs[0], inputs[1],
                                OSSL_PARAM_construct_end()};
    SecretBytes output(length);
    if (!context || EVP_KDF_derive(context.get(), output.data(), length, parameters.data()) != 1)
        bug("quic: HKDF invocation failed unexpectedly");
    return output;
}

OSSL_PARAM input(const char* name, ByteView bytes) {
    return OSSL_PARAM_construct_octet_string(name, const_cast<std::uint8_t*>(bytes.data()), bytes.size());
}

// The prefix keeps the keys of the versions apart: "quic key" becomes "quicv2 key" for V2.
std::string label(Version version, std::string_view purpose) {
    return fmt::format("{} {}", version == Version::V2 ? "quicv2" : "quic", purpose);
}

} // namespace

const CipherSuite* findCipherSuite(std::uint16_t id) {
    auto suite = std::find_if(suites.begin(), suites.end(), [&](const CipherSuite& s) { return s.ID == id; });
    return suite == suites.end() ? nullptr : &*suite;
}

const CipherSuite& getCipherSuite(std::uint16_t id) {
    if (const CipherSuite* suite = findCipherSuite(id)) return *suite;
    bug(fmt::format("unknown cypher suite: {}", id));
}

SecretBytes hkdfExtract(ByteView salt, ByteView secret) {
    return hkdf("SHA256", EVP_KDF_HKDF_MODE_EXTRACT_ONLY,
                {input(OSSL_KDF_PARAM_KEY, secret), input(OSSL_KDF_PARAM_SALT, salt)}, 32);
}

SecretBytes hkdfExpand(const CipherSuite& suite, ByteView secret, ByteView info, std::size_t length) {
    return hkdf(EVP_MD_get0_name(suite.Hash()), EVP_KDF_HKDF_MODE_EXPAND_ONLY,
                {input(OSSL_KDF_PARAM_KEY, secret), input(OSSL_KDF_PARAM_INFO, info)}, length);
}

// For a 16-byte key with the label "quic key", the full label "tls13 quic key" has 14 bytes, so
// `info` is 00 10, 0e, those 14 bytes and a closing 00: 18 bytes.
SecretBytes hkdfExpandLabel(const CipherSuite& suite, ByteView secret, std::string_view label, std::size_t length) {
    const std::string fullLabel = "tls13 " + std::string(label);
    Bytes info;
    appendBigEndian(info, length, 2);
    appendBigEndian(info, fullLabel.size(), 1);
    append(info, platform::bytesOf(fullLabel));
    info.push_back(0); // the context's length
    return hkdfExpand(suite, secret, info, length);
}

SecretBytes packetKey(const CipherSuite& suite, ByteView secret, Version version) {
    return hkdfExpandLabel(suite, secret, label(version, "key"), suite.KeyLen);
}
// XorNonceAEAD accepts no other length than these 12 bytes.
SecretBytes packetIV(const CipherSuite& suite, ByteView secret, Version version) {
    return hkdfExpandLabel(suite, secret, label(version, "iv"), 12);
}
SecretBytes headerProtectionKey(const CipherSuite& suite, ByteView secret, Version version) {
    return hkdfExpandLabel(suite, secret, label(version, "hp"), suite.KeyLen);
}
// The result is as long as the hash, 48 bytes for SHA-384, so it can serve as the secret of the
// next derivation.
SecretBytes nextTrafficSecret(const CipherSuite& suite, ByteView secret, Version version) {
    return hkdfExpandLabel(suite, secret, label(version, "ku"), suite.hashLen);
}

} // namespace engine::quic
