#pragma once
// One direction's cipher state: what sealing and opening have in common.

#include "engine/vpn-engine/crypto/AEAD.h"

#include <string_view>

namespace engine::crypto {

/// A datagram is the nonce, the sealed packet and the tag. The nonce ends with the packet's counter, 8 bytes
/// in little-endian order; the rest is the sender's random prefix.
struct Encryption {
    std::unique_ptr<AEAD> aead;
    std::string_view aad; // the direction's label: authenticated, not sent
    std::size_t ns = 0;   // size of the nonce
    std::size_t ov = 0;   // size of the tag
};
platform::Result<Encryption> newEncryption(Algorithm, ByteView key, std::string_view label);

/// What a datagram is longer than its packet: 48 bytes for AEGIS-256X2, 28 for ChaCha20-Poly1305.
std::size_t datagramOverhead(Algorithm);

/// The installation's label for what a client sends, or for what a server sends. They differ, so that nobody's own
/// datagrams can be sent back to him.
std::string_view directionLabel(bool fromServer);

} // namespace engine::crypto
