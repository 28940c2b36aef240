/*
 * Turns a datagram, a nonce followed by the sealed packet, back into the packet within the same
 * buffer. Decrypt asks the filter last, because the counter can be believed only once the datagram
 * has proved authentic.
 */
#include "engine/vpn-engine/crypto/Receive.h"

namespace engine::crypto {

std::string Refusal::text() const {
    switch (reason) {
    case Reason::tooShort: return "packet too short: " + std::to_string(size);
    case Reason::notAuthentic: return "open: message authentication failed";
    case Reason::replay: return "replay detected";
    }
    return {};
}

platform::Result<std::shared_ptr<Receive>> Receive::NewReceive(Algorithm algorithm, bool isServer, ByteView key) {
    // Negated here but not in Send::NewSend, so that each end opens with the label under which the
    // other one seals.
    auto encryption = newEncryption(algorithm, key, directionLabel(!isServer));
    if (!encryption) return platform::fail(encryption.error());
    return std::shared_ptr<Receive>(new Receive(std::move(*encryption)));
}

std::expected<std::span<std::uint8_t>, Refusal> Receive::Decrypt(std::span<std::uint8_t> datagram) noexcept {
    auto refuse = [&](Refusal::Reason reason) { return std::unexpected(Refusal{reason, datagram.size()}); };
    const std::size_t nonceSize = encryption_.ns;
    if (datagram.size() < nonceSize) return refuse(Refusal::Reason::tooShort);

    const std::span<std::uint8_t> sealed = datagram.subspan(nonceSize);
    if (!encryption_.aead->open(sealed.data(), datagram.data(), sealed, platform::bytesOf(encryption_.aad)))
        return refuse(Refusal::Reason::notAuthentic);

    std::uint64_t counter = 0;
    // Reads the last eight nonce bytes backwards, as NonceGen::next writes the lowest byte first:
    // 2C 01 and six zeros give 300.
    for (std::size_t i = 1; i <= sizeof counter; ++i) counter = counter << 8 | datagram[nonceSize - i];
    const std::span<std::uint8_t> packet = sealed.first(sealed.size() - encryption_.ov);
    if (!filter_.IsCounterValid(counter)) {
        // The packet was opened in place, so a replayed one already lies readable in the caller's
        // buffer.
        std::ranges::fill(packet, std::uint8_t{0});
        return refuse(Refusal::Reason::replay);
    }
    return packet;
}

} // namespace engine::crypto
