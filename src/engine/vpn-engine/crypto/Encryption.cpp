/*
 * Puts together what one direction of traffic needs: the cipher, its label and the sizes around a
 * packet.
 */
#include "engine/vpn-engine/crypto/Encryption.h"

#include "platform/Deployment.h"

namespace engine::crypto {

platform::Result<Encryption> newEncryption(Algorithm algorithm, ByteView key, std::string_view label) {
    auto aead = newAEAD(algorithm, key);
    if (!aead) return platform::fail(aead.error());
    // Read before the cipher is moved out below, which leaves the pointer null.
    const std::size_t nonceSize = (*aead)->nonceSize();
    return Encryption{std::move(*aead), label, nonceSize, AEAD::overhead};
}

// Nonce plus tag: 12 + 16 = 28, or 32 + 16 = 48.
std::size_t datagramOverhead(Algorithm algorithm) { return algorithm == Algorithm::chaCha20Poly1305 ? 28 : 48; }

std::string_view directionLabel(bool fromServer) {
    const platform::Deployment& deployment = platform::Deployment::current();
    return fromServer ? deployment.serverToClientLabel : deployment.clientToServerLabel;
}

} // namespace engine::crypto
