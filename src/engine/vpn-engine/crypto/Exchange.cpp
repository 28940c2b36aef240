/*
 * Agrees on a 32-byte key with the server by two independent methods and hashes their results into
 * one. The client makes both key pairs, sends the public halves and keeps the private ones until
 * the answer arrives. From the answer, the server's curve key gives one secret and the ciphertext
 * the other. Any failing step ends the exchange with an error that names it, followed by the
 * library's reason.
 */
#include "engine/vpn-engine/crypto/Exchange.h"

#include "platform/Deployment.h"

#include <openssl/err.h>
#include <openssl/evp.h>

namespace engine::crypto {

using platform::fail;
using platform::Result;

namespace {

constexpr char curveName[] = "X25519";

// Takes the newest entry of the thread's error queue, then empties the queue so that a later
// failure can't report this one. With an empty queue the text stays "unknown reason".
platform::Error libraryError() {
    char text[256] = "unknown reason";
    if (unsigned long code = ERR_peek_last_error()) ERR_error_string_n(code, text, sizeof text);
    ERR_clear_error();
    return platform::Error(text);
}

struct ContextDeleter {
    void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
    void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
};
using Context = std::unique_ptr<EVP_PKEY_CTX, ContextDeleter>;

Context contextOf(const Key& key) { return Context(EVP_PKEY_CTX_new_from_pkey(nullptr, key.get(), nullptr)); }

Result<Key> generate(const char* name) {
    Key key(EVP_PKEY_Q_keygen(nullptr, nullptr, name));
    if (!key) return fail(libraryError());
    return key;
}

// A key of the wrong length is refused here, before any secret is computed.
Result<Key> publicCurveKey(ByteView encoded) {
    Key key(EVP_PKEY_new_raw_public_key_ex(nullptr, curveName, nullptr, encoded.data(), encoded.size()));
    if (!key) return fail(libraryError());
    return key;
}

// Asks twice: the first call, without a buffer, only tells the size.
platform::Bytes encoded(const Key& key) {
    std::size_t size = 0;
    EVP_PKEY_get_raw_public_key(key.get(), nullptr, &size);
    platform::Bytes bytes(size);
    EVP_PKEY_get_raw_public_key(key.get(), bytes.data(), &size);
    return bytes;
}

/// Fails when the result is all zero, as some public keys would have it.
Result<SecretBytes> agree(const Key& own, const Key& peer) {
    SecretBytes secret(32);
    // Goes in as the room available and comes back as the length written, which must still be 32.
    std::size_t size = secret.size();
    Context context = contextOf(own);
    if (!context || EVP_PKEY_derive_init(context.get()) != 1 ||
        EVP_PKEY_derive_set_peer(context.get(), peer.get()) != 1 ||
        EVP_PKEY_derive(context.get(), secret.data(), &size) != 1 || size != secret.size())
        return fail(libraryError());
    return secret;
}

// ML-KEM doesn't report a tampered ciphertext of the right length: it yields a different secret,
// so the two sides end up with different keys.
Result<SecretBytes> decapsulate(const Key& own, ByteView ciphertext) {
    SecretBytes secret(32);
    std::size_t size = secret.size();
    Context context = contextOf(own);
    if (!context || EVP_PKEY_decapsulate_init(context.get(), nullptr) != 1 ||
        EVP_PKEY_decapsulate(context.get(), secret.data(), &size, ciphertext.data(), ciphertext.size()) != 1 ||
        size != secret.size())
        return fail(libraryError());
    return secret;
}

} // namespace

void KeyDeleter::operator()(evp_pkey_st* key) const { EVP_PKEY_free(key); }

Result<exchangeData> newExchangeData() {
    auto kem = generate("ML-KEM-768");
    if (!kem) return fail("generate kem", kem.error());
    auto curve = generate(curveName);
    if (!curve) return fail("generate curve", curve.error());
    return exchangeData{std::move(*kem), std::move(*curve)};
}

ExchangeKeys ExchangeSender::StartExchange() const { return {encoded(data_.curve), encoded(data_.kem)}; }

// Changes nothing in the object, so the same key pairs would serve a second call.
Result<SecretBytes> ExchangeSender::FinishExchange(ByteView serverCurveKey, ByteView ciphertext) const {
    auto peer = publicCurveKey(serverCurveKey);
    if (!peer) return fail("get curve", peer.error());
    auto kemSecret = decapsulate(data_.kem, ciphertext);
    if (!kemSecret) return fail("get kem", kemSecret.error());
    auto curveSecret = agree(data_.curve, *peer);
    if (!curveSecret) return fail("ecdh", curveSecret.error());
    return calculateSharedSecret(*curveSecret, *kemSecret);
}

// Hashes label, curve secret and KEM secret, in this order. The server must use the same order and
// the same label to arrive at the same key.
Result<SecretBytes> calculateSharedSecret(ByteView curveSecret, ByteView kemSecret) {
    SecretBytes key(32);
    const std::string& label = platform::Deployment::current().keyDerivationLabel;
    std::unique_ptr<EVP_MD_CTX, ContextDeleter> hash(EVP_MD_CTX_new());
    if (!hash || EVP_DigestInit_ex(hash.get(), EVP_shake256(), nullptr) != 1 ||
        EVP_DigestUpdate(hash.get(), label.data(), label.size()) != 1 ||
        EVP_DigestUpdate(hash.get(), curveSecret.data(), curveSecret.size()) != 1 ||
        EVP_DigestUpdate(hash.get(), kemSecret.data(), kemSecret.size()) != 1 ||
        EVP_DigestFinalXOF(hash.get(), key.data(), key.size()) != 1)
        return fail("derive key", libraryError());
    return key;
}

} // namespace engine::crypto
