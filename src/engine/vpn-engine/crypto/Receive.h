#pragma once

#include "engine/vpn-engine/crypto/Encryption.h"
#include "engine/vpn-engine/crypto/Filter.h"

namespace engine::crypto {

/// Why a datagram was refused. Cheap, since anybody can send such datagrams; the text is made when asked for.
struct Refusal {
    enum class Reason { tooShort, notAuthentic, replay };
    Reason reason;
    std::size_t size; // of the datagram

    std::string text() const;
};

/// The opening side. Shared by all threads that receive under one key.
class Receive {
public:
    /// `isServer` picks the direction. The key is copied.
    static platform::Result<std::shared_ptr<Receive>> NewReceive(Algorithm, bool isServer, ByteView key);

    /// What a datagram is longer than its packet.
    std::size_t overhead() const { return encryption_.ns + encryption_.ov; }

    /// Opens the datagram in place and returns the packet in it. A refused datagram leaves nothing readable
    /// behind, and moves the replay window only when it was authentic.
    std::expected<std::span<std::uint8_t>, Refusal> Decrypt(std::span<std::uint8_t> datagram) noexcept;

private:
    explicit Receive(Encryption encryption) : encryption_(std::move(encryption)) {}
    Encryption encryption_;
    Filter filter_;
};

} // namespace engine::crypto
