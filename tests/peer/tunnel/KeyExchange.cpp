/*
 * Plays the server's part in a hybrid key exchange. It combines an X25519 agreement with an
 * ML-KEM-768 encapsulation, both made against the public keys in the client's offer, and derives
 * one key from the two secrets. Any step that fails gives nothing at all, never half an answer.
 */
#include "peer/tunnel/KeyExchange.h"

#include <openssl/evp.h>

namespace peer {

namespace {

using engine::crypto::Key;
using platform::Bytes;
using platform::SecretBytes;
using Context = std::unique_ptr<EVP_PKEY_CTX, void (*)(EVP_PKEY_CTX*)>;

constexpr char curveName[] = "X25519";

// Null when the bytes don't have the length that the algorithm demands, which answerExchange()
// checks before it goes on.
Key publicKey(const char* name, const Bytes& bytes) {
    return Key(EVP_PKEY_new_raw_public_key_ex(nullptr, name, nullptr, bytes.data(), bytes.size()));
}

Context contextOf(const Key& key) {
    return {EVP_PKEY_CTX_new_from_pkey(nullptr, key.get(), nullptr), EVP_PKEY_CTX_free};
}

} // namespace

std::optional<ExchangeAnswer> answerExchange(const engine::crypto::ExchangeKeys& offer) {
    const Key own(EVP_PKEY_Q_keygen(nullptr, nullptr, curveName));
    const Key curve = publicKey(curveName, offer.curveKey), kem = publicKey("ML-KEM-768", offer.kemKey);
    if (!own || !curve || !kem) return std::nullopt;

    ExchangeAnswer answer{Bytes(32), Bytes(1088), {}};
    SecretBytes curveSecret(32), kemSecret(32);
    // OpenSSL reads these as the room in each buffer and overwrites them with the size used.
    std::size_t keySize = 32, ciphertextSize = 1088, curveSize = 32, kemSize = 32;
    const Context agreement = contextOf(own), encapsulation = contextOf(kem);
    // The order counts: each init has to precede its operation. X25519 needs a key pair of the
    // server's own, while ML-KEM draws a secret and wraps it for the client's key.
    if (EVP_PKEY_get_raw_public_key(own.get(), answer.curveKey.data(), &keySize) != 1 ||
        EVP_PKEY_derive_init(agreement.get()) != 1 || EVP_PKEY_derive_set_peer(agreement.get(), curve.get()) != 1 ||
        EVP_PKEY_derive(agreement.get(), curveSecret.data(), &curveSize) != 1 ||
        EVP_PKEY_encapsulate_init(encapsulation.get(), nullptr) != 1 ||
        EVP_PKEY_encapsulate(encapsulation.get(), answer.ciphertext.data(), &ciphertextSize, kemSecret.data(),
                             &kemSize) != 1)
        return std::nullopt;
    // The X25519 secret goes first, the ML-KEM secret second; the client has to pass them in the
    // same order to get the same key.
    auto key = engine::crypto::calculateSharedSecret(curveSecret, kemSecret);
    if (!key) return std::nullopt;
    answer.key = std::move(*key);
    return answer;
}

} // namespace peer
