#pragma once

#include "engine/vpn-engine/crypto/Encryption.h"

#include <array>
#include <atomic>

namespace engine::crypto {

/// Gives each datagram a nonce of its own: a random prefix, drawn once, and a counter that starts at 1.
class NonceGen {
public:
    /// "create nonce gen: generate nonce prefix: %w"
    static platform::Result<NonceGen> create(std::size_t nonceSize);
    NonceGen(NonceGen&& other) noexcept
        : prefix_(other.prefix_), prefixSize_(other.prefixSize_), counter_(other.counter_.load()) {}

    /// Writes the next nonce; from any thread.
    void next(std::uint8_t* nonce) noexcept;

private:
    NonceGen() = default;
    std::array<std::uint8_t, 24> prefix_{};
    std::size_t prefixSize_ = 0;
    std::atomic<std::uint64_t> counter_ = 0;
};

/// The sealing side. Shared by all threads that send under one key.
class Send {
public:
    /// `isServer` picks the direction. The key is copied.
    static platform::Result<std::shared_ptr<Send>> NewSend(Algorithm, bool isServer, ByteView key);

    /// What a datagram is longer than its packet.
    std::size_t overhead() const { return encryption_.ns + encryption_.ov; }
    /// Where the sealed packet begins in a datagram; a packet that already lies there is sealed in place.
    std::size_t nonceSize() const { return encryption_.ns; }

    /// Makes `plaintext` a datagram at the start of `dst` and returns it. `dst` has room for `overhead()`
    /// bytes more than the packet; the packet lies elsewhere, or in `dst` from `nonceSize()` on. An empty
    /// result means that nothing may be sent.
    std::span<std::uint8_t> Encrypt(std::span<std::uint8_t> dst, ByteView plaintext) noexcept;

private:
    Send(Encryption encryption, NonceGen nonces) : encryption_(std::move(encryption)), nonces_(std::move(nonces)) {}
    Encryption encryption_;
    NonceGen nonces_;
};

} // namespace engine::crypto
