#pragma once

#include "engine/vpn-engine/crypto/AEAD.h"

#include <array>
#include <atomic>

struct evp_cipher_ctx_st;

namespace engine::crypto {

class ChaCha20Poly1305 final : public AEAD {
public:
    explicit ChaCha20Poly1305(std::span<const std::uint8_t, 32> key);
    ~ChaCha20Poly1305() override;
    ChaCha20Poly1305(const ChaCha20Poly1305&) = delete;
    ChaCha20Poly1305& operator=(const ChaCha20Poly1305&) = delete;

    std::size_t nonceSize() const noexcept override { return 12; }
    bool seal(std::uint8_t*, const std::uint8_t*, ByteView, ByteView) const noexcept override;
    bool open(std::uint8_t*, const std::uint8_t*, ByteView, ByteView) const noexcept override;

private:
    using Context = evp_cipher_ctx_st;
    class Lease;

    std::array<std::uint8_t, 32> key_;
    /// The library's contexts hold state during a call, so each call borrows one; they are made as needed.
    mutable std::array<std::atomic<Context*>, 16> idle_{};
};

} // namespace engine::crypto
