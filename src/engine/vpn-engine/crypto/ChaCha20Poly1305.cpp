/*
 * Seals and opens with ChaCha20-Poly1305 through OpenSSL. Each call leases a context that already
 * holds the key, sets only nonce and direction, and passes in the additional data before the
 * message. When the call ends the context goes back to a small lock-free pool, so that repeated
 * calls needn't allocate or set the key again.
 */
#include "engine/vpn-engine/crypto/ChaCha20Poly1305.h"

#include <algorithm>
#include <openssl/evp.h>
#include <string.h>

namespace engine::crypto {

/// A keyed context for the length of one call; null when none can be had.
class ChaCha20Poly1305::Lease {
public:
    explicit Lease(const ChaCha20Poly1305& owner) : owner_(owner) {
        // Taking a context leaves null in its slot, so no two calls can hold the same one. Acquire
        // pairs with the release on its return, making the last user's writes visible.
        for (auto& slot : owner.idle_)
            if ((context_ = slot.exchange(nullptr, std::memory_order_acquire))) return;
        context_ = EVP_CIPHER_CTX_new();
        // Sets cipher and key without a nonce. The direction given here is provisional, as seal
        // and open each set their own.
        if (context_ &&
            EVP_CipherInit_ex(context_, EVP_chacha20_poly1305(), nullptr, owner.key_.data(), nullptr, 1) != 1)
            EVP_CIPHER_CTX_free(std::exchange(context_, nullptr));
    }
    ~Lease() {
        if (!context_) return;
        for (auto& slot : owner_.idle_) {
            // Set anew for each slot, since a failed exchange overwrites it with the context found
            // there.
            Context* empty = nullptr;
            if (slot.compare_exchange_strong(empty, context_, std::memory_order_release)) return;
        }
        // All 16 slots are full, as when more than 16 calls overlapped; this context is surplus.
        EVP_CIPHER_CTX_free(context_);
    }
    Lease(const Lease&) = delete;
    Lease& operator=(const Lease&) = delete;

    Context* get() const { return context_; }

private:
    const ChaCha20Poly1305& owner_;
    Context* context_ = nullptr;
};

ChaCha20Poly1305::ChaCha20Poly1305(std::span<const std::uint8_t, 32> key) { std::ranges::copy(key, key_.begin()); }

ChaCha20Poly1305::~ChaCha20Poly1305() {
    // Slots may be null, which the library's free function accepts. No call may still be running,
    // as its lease would return to a dead object.
    for (auto& slot : idle_) EVP_CIPHER_CTX_free(slot.load());
    ::explicit_bzero(key_.data(), key_.size());
}

bool ChaCha20Poly1305::seal(std::uint8_t* sealed, const std::uint8_t* nonce, ByteView plaintext,
                            ByteView additionalData) const noexcept {
    Lease lease(*this);
    int written = 0;
    // A null output marks the input as additional data: authenticated, but not encrypted.
    return lease.get() && EVP_CipherInit_ex(lease.get(), nullptr, nullptr, nullptr, nonce, 1) == 1 &&
           EVP_CipherUpdate(lease.get(), nullptr, &written, additionalData.data(), int(additionalData.size())) == 1 &&
           EVP_CipherUpdate(lease.get(), sealed, &written, plaintext.data(), int(plaintext.size())) == 1 &&
           EVP_CipherFinal_ex(lease.get(), sealed + written, &written) == 1 &&
           EVP_CIPHER_CTX_ctrl(lease.get(), EVP_CTRL_AEAD_GET_TAG, overhead, sealed + plaintext.size()) == 1;
}

bool ChaCha20Poly1305::open(std::uint8_t* plaintext, const std::uint8_t* nonce, ByteView sealed,
                            ByteView additionalData) const noexcept {
    if (sealed.size() < overhead) return false;
    // Of 100 sealed bytes, the first 84 are the message and the last 16 the tag.
    const ByteView message = sealed.first(sealed.size() - overhead);
    std::uint8_t tag[overhead]; // the call takes it as writable
    std::copy(message.end(), sealed.end(), tag);

    Lease lease(*this);
    int written = 0;
    const bool authentic =
        lease.get() && EVP_CipherInit_ex(lease.get(), nullptr, nullptr, nullptr, nonce, 0) == 1 &&
        EVP_CipherUpdate(lease.get(), nullptr, &written, additionalData.data(), int(additionalData.size())) == 1 &&
        EVP_CipherUpdate(lease.get(), plaintext, &written, message.data(), int(message.size())) == 1 &&
        EVP_CIPHER_CTX_ctrl(lease.get(), EVP_CTRL_AEAD_SET_TAG, overhead, tag) == 1 &&
        EVP_CipherFinal_ex(lease.get(), plaintext + written, &written) == 1;
    // Decryption writes its output before the tag is checked, so a forged message must be wiped
    // again.
    if (!authentic) std::fill_n(plaintext, message.size(), std::uint8_t{0});
    return authentic;
}

} // namespace engine::crypto
