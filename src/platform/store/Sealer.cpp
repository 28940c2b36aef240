/*
 * Seals and opens byte strings with OpenSSL's AES-256-GCM. The constructor sets the key in one
 * cipher context, which `seal` and `open` then reuse, each giving it a nonce and a direction
 * through `crypt`.
 */
#include "platform/store/Sealer.h"

#include "platform/Random.h"

#include <openssl/evp.h>

namespace platform::store {

namespace {

constexpr std::size_t nonceSize = 12, tagSize = 16;

/// Everything but the tag.
bool crypt(EVP_CIPHER_CTX* cipher, bool sealing, const std::uint8_t* nonce, ByteView label, ByteView in,
           std::uint8_t* out) {
    int length = 0;
    // The null arguments keep the cipher and key already set. The update without an output buffer
    // authenticates the label without storing it. The final step is left to the callers: sealing
    // reads the tag after it, opening must set the tag before it.
    return EVP_CipherInit_ex(cipher, nullptr, nullptr, nullptr, nonce, sealing) == 1 &&
           EVP_CipherUpdate(cipher, nullptr, &length, label.data(), static_cast<int>(label.size())) == 1 &&
           EVP_CipherUpdate(cipher, out, &length, in.data(), static_cast<int>(in.size())) == 1;
}

} // namespace

void Sealer::Free::operator()(EVP_CIPHER_CTX* cipher) const { EVP_CIPHER_CTX_free(cipher); }

Sealer::Sealer(ByteView key) : cipher_(EVP_CIPHER_CTX_new()) {
    // Without a key, for want of memory, every use fails.
    if (key.size() == keySize)
        EVP_CipherInit_ex(cipher_.get(), EVP_aes_256_gcm(), nullptr, key.data(), nullptr, /*encrypt=*/1);
}

bool Sealer::seal(ByteView content, ByteView label, std::uint8_t* sealed) {
    // With 4096 bytes of content, the tag starts at 4108 and ends the 4124 bytes that `sealed`
    // must have room for.
    std::uint8_t* end = sealed + nonceSize + content.size();
    int length = 0;
    return fillRandom({sealed, nonceSize}) && crypt(cipher_.get(), true, sealed, label, content, sealed + nonceSize) &&
           EVP_CipherFinal_ex(cipher_.get(), end, &length) == 1 &&
           EVP_CIPHER_CTX_ctrl(cipher_.get(), EVP_CTRL_AEAD_GET_TAG, tagSize, end) == 1;
}

bool Sealer::open(ByteView sealed, ByteView label, std::uint8_t* content) {
    // Keeps the subtractions below from wrapping.
    if (sealed.size() < overhead) return false;
    std::uint8_t tag[tagSize];
    std::copy(sealed.end() - tagSize, sealed.end(), tag);
    int length = 0;
    // `content` is written before the final step compares the tag, so it counts only when that
    // succeeds.
    return crypt(cipher_.get(), false, sealed.data(), label, sealed.subspan(nonceSize, sealed.size() - overhead),
                 content) &&
           EVP_CIPHER_CTX_ctrl(cipher_.get(), EVP_CTRL_AEAD_SET_TAG, tagSize, tag) == 1 &&
           EVP_CipherFinal_ex(cipher_.get(), content + sealed.size() - overhead, &length) == 1;
}

} // namespace platform::store
