/*
 * Encrypts and decrypts packets in place, masks their headers and restores shortened packet
 * numbers. A traffic secret becomes an XorNonceAEAD for the payload and a HeaderProtector for the
 * header, both holding an OpenSSL context that is keyed once and gets only a new nonce or sample
 * per packet. Since those contexts change with each call, an object must not be used by two
 * threads at once. NewInitialAEAD and GetRetryIntegrityTag build on the same parts, with secrets
 * that come from a connection ID and the constants of the version.
 */
#include "engine/quic/crypto/PacketProtection.h"

#include "engine/quic/wire/Varint.h"

#include <openssl/err.h>
#include <openssl/evp.h>

namespace engine::quic {

namespace {

/// The fixed values of a QUIC version.
struct VersionSecrets {
    std::array<std::uint8_t, 20> initialSalt;
    std::array<std::uint8_t, 16> retryKey;
    std::array<std::uint8_t, 12> retryNonce;
};
constexpr VersionSecrets secretsOfV1{
    {0x38, 0x76, 0x2c, 0xf7, 0xf5, 0x59, 0x34, 0xb3, 0x4d, 0x17,
     0x9a, 0xe6, 0xa4, 0xc8, 0x0c, 0xad, 0xcc, 0xbb, 0x7f, 0x0a},
    {0xbe, 0x0c, 0x69, 0x0b, 0x9f, 0x66, 0x57, 0x5a, 0x1d, 0x76, 0x6b, 0x54, 0xe3, 0x68, 0xc8, 0x4e},
    {0x46, 0x15, 0x99, 0xd3, 0x5d, 0x63, 0x2b, 0xf2, 0x23, 0x98, 0x25, 0xbb}};
constexpr VersionSecrets secretsOfV2{
    {0x0d, 0xed, 0xe3, 0xde, 0xf7, 0x00, 0xa6, 0xdb, 0x81, 0x93,
     0x81, 0xbe, 0x6e, 0x26, 0x9d, 0xcb, 0xf9, 0xbd, 0x2e, 0xd9},
    {0x8f, 0xb4, 0xb0, 0x1b, 0x56, 0xac, 0x48, 0xe2, 0x60, 0xfb, 0xcb, 0xce, 0xad, 0x7c, 0xcc, 0x92},
    {0xd8, 0x69, 0x69, 0xbc, 0x2d, 0x7c, 0x6d, 0x99, 0x90, 0xef, 0xb0, 0x4a}};
const VersionSecrets& secretsOf(Version version) { return version == Version::V2 ? secretsOfV2 : secretsOfV1; }

// Expands the key once for the context's lifetime. The direction set here is provisional: Seal and
// Open choose theirs with each nonce.
CipherContext newContext(const EVP_CIPHER* cipher, ByteView key) {
    CipherContext context(EVP_CIPHER_CTX_new());
    if (!context || EVP_CipherInit_ex2(context.get(), cipher, key.data(), nullptr, 1, nullptr) != 1)
        bug("error creating new cipher");
    // The header ciphers work on exactly one 16-byte sample and must not add a padding block.
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    return context;
}

} // namespace

void CipherContextDeleter::operator()(evp_cipher_ctx_st* context) const { EVP_CIPHER_CTX_free(context); }

XorNonceAEAD::XorNonceAEAD(const evp_cipher_st* cipher, ByteView key, ByteView iv) : context_(newContext(cipher, key)) {
    if (iv.size() != nonceMask_.size()) bug("tls: internal error: wrong nonce length");
    std::copy(iv.begin(), iv.end(), nonceMask_.begin());
}
XorNonceAEAD::XorNonceAEAD(const CipherSuite& suite, ByteView trafficSecret, Version version)
    : XorNonceAEAD(suite.AEAD(), packetKey(suite, trafficSecret, version), packetIV(suite, trafficSecret, version)) {}

// XORs the number, big-endian, into the last eight bytes of the IV: for 0x1234, byte 11 changes by
// 0x34 and byte 10 by 0x12, while bytes 0 to 3 stay as they are. A number must not be sealed twice
// under one key, as that would repeat the nonce.
std::array<std::uint8_t, 12> XorNonceAEAD::nonceFor(PacketNumber number) const {
    auto nonce = nonceMask_;
    for (std::size_t i = 0; i < 8; ++i) nonce[11 - i] ^= static_cast<std::uint8_t>(number >> (8 * i));
    return nonce;
}

// `payload` must end with `aeadOverhead` spare bytes, which receive the tag; the message in front
// of them is encrypted where it lies.
void XorNonceAEAD::Seal(MutableBytes payload, PacketNumber number, ByteView associatedData) {
    const MutableBytes message = payload.first(payload.size() - aeadOverhead);
    EVP_CIPHER_CTX* context = context_.get();
    int written = 0;
    // Null for cipher and key keeps those of the context. The associated data goes in with a null
    // output, so it is authenticated but not encrypted, and has to come before the message.
    if (EVP_CipherInit_ex2(context, nullptr, nullptr, nonceFor(number).data(), 1, nullptr) != 1 ||
        EVP_CipherUpdate(context, nullptr, &written, associatedData.data(), int(associatedData.size())) != 1 ||
        EVP_CipherUpdate(context, message.data(), &written, message.data(), int(message.size())) != 1 ||
        EVP_CipherFinal_ex(context, message.data() + message.size(), &written) != 1 ||
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, aeadOverhead, message.data() + message.size()) != 1)
        bug("a packet could not be sealed");
}

// Gives the message without its tag, or nothing if the payload is too short or was not sealed with
// this key, number and associated data. The plaintext is written before the last call checks the
// tag, so after a failed check the payload no longer holds the ciphertext.
std::optional<MutableBytes> XorNonceAEAD::Open(MutableBytes payload, PacketNumber number, ByteView associatedData) {
    if (payload.size() < aeadOverhead) return std::nullopt;
    const MutableBytes message = payload.first(payload.size() - aeadOverhead);
    EVP_CIPHER_CTX* context = context_.get();
    int written = 0;
    if (EVP_CipherInit_ex2(context, nullptr, nullptr, nonceFor(number).data(), 0, nullptr) == 1 &&
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, aeadOverhead, message.data() + message.size()) == 1 &&
        EVP_CipherUpdate(context, nullptr, &written, associatedData.data(), int(associatedData.size())) == 1 &&
        EVP_CipherUpdate(context, message.data(), &written, message.data(), int(message.size())) == 1 &&
        EVP_CipherFinal_ex(context, message.data() + message.size(), &written) == 1)
        return message;
    ERR_clear_error(); // the next TLS call of this thread would take it for its own
    return std::nullopt;
}

// Of the first byte, a long header hides the lower four bits and a short one the lower five; the
// rest must stay readable, as it shows the header's form.
HeaderProtector::HeaderProtector(const CipherSuite& suite, ByteView trafficSecret, bool isLongHeader, Version version)
    : isChaCha_(suite.ID == 0x1303), firstByteBits_(isLongHeader ? 0x0f : 0x1f),
      context_(newContext(suite.headerCipher(), headerProtectionKey(suite, trafficSecret, version))) {}

// Masking is an XOR, so the same call protects and unprotects, provided that the sample is the
// same ciphertext both times.
void HeaderProtector::Apply(ByteView sample, std::uint8_t& firstByte, MutableBytes packetNumber) {
    if (sample.size() != 16) bug("invalid sample size");
    std::array<std::uint8_t, 16> mask{};
    int written = 0;
    // ChaCha20 takes the sample as block counter and nonce and masks zeros; AES encrypts the sample itself.
    if (EVP_CipherInit_ex2(context_.get(), nullptr, nullptr, isChaCha_ ? sample.data() : nullptr, 1, nullptr) != 1 ||
        EVP_CipherUpdate(context_.get(), mask.data(), &written, isChaCha_ ? mask.data() : sample.data(), 16) != 1)
        bug("no header protection mask");
    firstByte ^= mask[0] & firstByteBits_;
    // `mask[0]` went to the first byte, so the number starts at `mask[1]`.
    for (std::size_t i = 0; i < packetNumber.size(); ++i) packetNumber[i] ^= mask[i + 1];
}

// Picks the number nearest to the expected one that ends in the received bytes. With one byte and
// 1000 as the largest, 1001 is expected: a received 2 first gives 770, which is 128 or more below,
// so the result is 1026. With 1030 as the largest, 0xf0 gives 1264, too far above 1031, and
// becomes 1008. The extra conditions keep the result from passing 2^62 or falling below zero.
PacketNumber decodePacketNumber(PacketNumberLen length, PacketNumber largest, PacketNumber shortened) {
    const PacketNumber window = PacketNumber(1) << (8 * length);
    const PacketNumber expected = largest + 1;
    const PacketNumber candidate = (expected & ~(window - 1)) | shortened;
    if (candidate <= expected - window / 2 && candidate < (PacketNumber(1) << 62) - window) return candidate + window;
    if (candidate > expected + window / 2 && candidate >= window) return candidate - window;
    return candidate;
}

Result<ByteView> LongHeaderOpener::Open(MutableBytes payload, PacketNumber number, ByteView associatedData) {
    auto plaintext = aead_.Open(payload, number, associatedData);
    if (!plaintext) return fail(ErrDecryptionFailed);
    // Raised only after the packet has been authenticated, so a forged number can't move it; an
    // older packet that comes late doesn't lower it.
    highestRcvdPN_ = std::max(highestRcvdPN_, number);
    return *plaintext;
}

// Both ends derive the same two secrets from the connection ID. Each seals with its own and opens
// with the other's, hence the swap by perspective.
LongHeaderKeys NewInitialAEAD(const ConnectionID& connID, Perspective perspective, Version version) {
    const CipherSuite& suite = getCipherSuite(initialSuiteID);
    const SecretBytes initial = hkdfExtract(secretsOf(version).initialSalt, connID.Bytes());
    const SecretBytes client = hkdfExpandLabel(suite, initial, "client in", 32);
    const SecretBytes server = hkdfExpandLabel(suite, initial, "server in", 32);
    const bool isClient = perspective == Perspective::Client;
    return {std::make_unique<LongHeaderSealer>(suite, isClient ? client : server, version),
            std::make_unique<LongHeaderOpener>(suite, isClient ? server : client, version)};
}

std::array<std::uint8_t, 16> GetRetryIntegrityTag(ByteView retry, const ConnectionID& originalDestConnID,
                                                  Version version) {
    Bytes pseudoPacket;
    pseudoPacket.push_back(static_cast<std::uint8_t>(originalDestConnID.Len()));
    append(pseudoPacket, originalDestConnID.Bytes());
    append(pseudoPacket, retry);
    std::array<std::uint8_t, 16> tag; // of an empty payload
    const VersionSecrets& secrets = secretsOf(version);
    // The buffer is just as long as the tag, so the message is empty and the pseudo packet counts
    // only as associated data. Number 0 leaves the nonce unchanged.
    XorNonceAEAD(EVP_aes_128_gcm(), secrets.retryKey, secrets.retryNonce).Seal(tag, 0, pseudoPacket);
    return tag;
}

} // namespace engine::quic
