#pragma once
// Authenticated encryption of what is kept in files: AES-256-GCM under one key.

#include "platform/Bytes.h"

#include <memory>

using EVP_CIPHER_CTX = struct evp_cipher_ctx_st;

namespace platform::store {

/// For one thread at a time. A key is good for 2^32 sealings.
class Sealer {
public:
    static constexpr std::size_t keySize = 32;
    /// How much longer the sealed form is: a random nonce before the content, a tag after it.
    static constexpr std::size_t overhead = 12 + 16;

    explicit Sealer(ByteView key);

    /// Only who names the same label can open it. False when the system has no randomness.
    bool seal(ByteView content, ByteView label, std::uint8_t* sealed);
    /// False when it was sealed under another key or label, or was changed; `content` is then undefined.
    bool open(ByteView sealed, ByteView label, std::uint8_t* content);

private:
    struct Free {
        void operator()(EVP_CIPHER_CTX*) const;
    };
    std::unique_ptr<EVP_CIPHER_CTX, Free> cipher_;
};

} // namespace platform::store
