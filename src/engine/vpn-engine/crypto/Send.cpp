/*
 * Seals packets into datagrams that begin with their nonce. The threads that share a Send meet
 * only in an atomic counter, so each call gets its own nonce without a lock.
 */
#include "engine/vpn-engine/crypto/Send.h"

#include "platform/Random.h"

#include <cstring>

namespace engine::crypto {

platform::Result<NonceGen> NonceGen::create(std::size_t nonceSize) {
    NonceGen generator;
    // The counter takes the last 8 bytes and the prefix the rest, 16 of a 24-byte nonce. A size
    // below 8 would wrap around.
    generator.prefixSize_ = nonceSize - sizeof(std::uint64_t);
    if (auto filled = platform::fillRandom(std::span(generator.prefix_).first(generator.prefixSize_)); !filled)
        return platform::fail("create nonce gen: generate nonce prefix", filled.error());
    return generator;
}

void NonceGen::next(std::uint8_t* nonce) noexcept {
    // The old value comes back, hence the 1 added. Relaxed order is enough: the values must
    // differ, but they order no other data.
    const std::uint64_t counter = counter_.fetch_add(1, std::memory_order_relaxed) + 1;
    std::memcpy(nonce, prefix_.data(), prefixSize_);
    for (std::size_t i = 0; i < sizeof counter; ++i)
        nonce[prefixSize_ + i] = static_cast<std::uint8_t>(counter >> (8 * i));
}

platform::Result<std::shared_ptr<Send>> Send::NewSend(Algorithm algorithm, bool isServer, ByteView key) {
    auto encryption = newEncryption(algorithm, key, directionLabel(isServer));
    if (!encryption) return platform::fail(encryption.error());
    auto nonces = NonceGen::create(encryption->ns);
    if (!nonces) return platform::fail(nonces.error());
    return std::shared_ptr<Send>(new Send(std::move(*encryption), std::move(*nonces)));
}

std::span<std::uint8_t> Send::Encrypt(std::span<std::uint8_t> dst, ByteView plaintext) noexcept {
    const std::size_t size = plaintext.size() + overhead();
    if (dst.size() < size) return {};
    nonces_.next(dst.data());
    // The nonce must already be in `dst`, since it is read from there. A failed seal has used up
    // its counter, which leaves a gap and not a repeat.
    if (!encryption_.aead->seal(dst.data() + encryption_.ns, dst.data(), plaintext, platform::bytesOf(encryption_.aad)))
        return {};
    return dst.first(size);
}

} // namespace engine::crypto
