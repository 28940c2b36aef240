/*
 * Makes address tokens: 32 random bytes in the clear, then an encrypted DER record with the peer's
 * address, the time and the round-trip time, then the tag. Both forms of NewToken put a byte
 * before the address, 0 for an IP address and 1 for a string, so the two kinds cannot be confused.
 * Each token gets its own key, derived from its random bytes and key_.
 */
#include "engine/quic/crypto/TokenGenerator.h"

#include "engine/quic/crypto/PacketProtection.h"
#include "engine/quic/wire/Varint.h"
#include "platform/Random.h"

#include <openssl/asn1.h>
#include <openssl/evp.h>

namespace engine::quic {

namespace {

constexpr std::size_t nonceSize = 32, keySize = 32, ivSize = 12;
constexpr std::string_view keyLabel = "vexnora address token";

void appendDER(Bytes& der, int type, ByteView content) {
    const auto size = static_cast<int>(content.size());
    // Enough for one tag byte and at most five length bytes.
    std::array<std::uint8_t, 8> header;
    std::uint8_t* end = header.data();
    ASN1_put_object(&end, type == V_ASN1_SEQUENCE, size, type, V_ASN1_UNIVERSAL);
    der.insert(der.end(), header.data(), end);
    append(der, content);
}

// For example, 300 becomes 01 2C, but 128 stays 00 80, since 80 alone would read as negative.
void appendDER(Bytes& der, std::int64_t number) {
    Bytes bytes;
    appendBigEndian(bytes, static_cast<std::uint64_t>(number), 8);
    // As short as it can be with its sign.
    while (bytes.size() > 1 && bytes[0] == 0 && bytes[1] < 0x80) bytes.erase(bytes.begin());
    appendDER(der, V_ASN1_INTEGER, bytes);
}

} // namespace

Result<Bytes> TokenGenerator::NewToken(const platform::SocketAddress& remote, Duration rtt) const {
    Bytes address{0};
    append(address, remote.ip());
    return newToken(address, rtt);
}

Result<Bytes> TokenGenerator::NewToken(const std::string& remote, Duration rtt) const {
    Bytes address{1};
    append(address, platform::bytesOf(remote));
    return newToken(address, rtt);
}

Result<Bytes> TokenGenerator::newToken(ByteView remote, Duration rtt) const {
    Bytes fields;
    appendDER(fields, V_ASN1_BOOLEAN, Bytes{0}); // not from a Retry
    appendDER(fields, V_ASN1_OCTET_STRING, remote);
    appendDER(fields, static_cast<std::int64_t>(clock_.date().secondsSince1970 * 1e9));
    appendDER(fields, rtt / std::chrono::microseconds(1));
    appendDER(fields, V_ASN1_OCTET_STRING, {}); // the connection IDs that a Retry's token holds
    appendDER(fields, V_ASN1_OCTET_STRING, {});
    Bytes record;
    appendDER(record, V_ASN1_SEQUENCE, fields);

    Bytes token(nonceSize);
    if (auto filled = platform::fillRandom(token); !filled) return fail(filled.error());
    // `token` must still hold only the random bytes here. Of the 44 bytes derived, the first 32
    // are the key and the last 12 the initialisation vector.
    const SecretBytes keys = hkdfExpand(getCipherSuite(initialSuiteID), hkdfExtract(token, key_),
                                        platform::bytesOf(keyLabel), keySize + ivSize);
    append(token, record);
    token.resize(token.size() + aeadOverhead);
    // The constant packet number 0 is fine because a key seals just one token. A record of 60
    // bytes gives a token of 32 + 60 + 16 = 108.
    XorNonceAEAD(EVP_aes_256_gcm(), ByteView(keys).first(keySize), ByteView(keys).last(ivSize))
        .Seal(MutableBytes(token).subspan(nonceSize), 0, {});
    return token;
}

} // namespace engine::quic
