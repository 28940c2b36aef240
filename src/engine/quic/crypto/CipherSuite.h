#pragma once
// The three cipher suites of TLS 1.3 that QUIC packets may be protected with, and the way from a secret to its
// keys.

#include "engine/quic/wire/Errors.h"
#include "platform/SecretBytes.h"

struct evp_cipher_st;
struct evp_md_st;

namespace engine::quic {

using platform::SecretBytes;

struct CipherSuite {
    std::uint16_t ID;
    const char* name;
    const evp_md_st* (*Hash)();
    std::size_t hashLen;
    std::size_t KeyLen;
    const evp_cipher_st* (*AEAD)();
    const evp_cipher_st* (*headerCipher)();
    std::uint64_t invalidPacketLimit; // forgeries to bear before the keys count as broken
};

inline constexpr std::uint16_t initialSuiteID = 0x1301;
/// Null for other suites.
const CipherSuite* findCipherSuite(std::uint16_t id);
/// For suites that were found before; "unknown cypher suite" otherwise.
const CipherSuite& getCipherSuite(std::uint16_t id);

/// HKDF with SHA-256.
SecretBytes hkdfExtract(ByteView salt, ByteView secret);
SecretBytes hkdfExpand(const CipherSuite&, ByteView secret, ByteView info, std::size_t length);
/// TLS 1.3's HKDF-Expand-Label with an empty context.
SecretBytes hkdfExpandLabel(const CipherSuite&, ByteView secret, std::string_view label, std::size_t length);

/// What a traffic secret gives, by the labels of the QUIC version.
SecretBytes packetKey(const CipherSuite&, ByteView secret, Version);
SecretBytes packetIV(const CipherSuite&, ByteView secret, Version);
SecretBytes headerProtectionKey(const CipherSuite&, ByteView secret, Version);
SecretBytes nextTrafficSecret(const CipherSuite&, ByteView secret, Version);

} // namespace engine::quic
