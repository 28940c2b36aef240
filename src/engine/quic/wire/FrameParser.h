#pragma once
// Reads the frames of a decrypted packet. One per connection, on its thread.

#include "engine/quic/wire/Frames.h"

namespace engine::quic {

class FrameParser {
public:
    /// Frame types of extensions are unknown unless they are switched on here.
    struct Extensions {
        bool datagrams = false;
        bool resetStreamAt = false;
        bool ackFrequency = false;
    };
    explicit FrameParser(Extensions extensions) : extensions_(extensions) {}
    FrameParser() : FrameParser(Extensions{}) {}

    /// The next frame of `payload`, which moves on past it; nothing when only padding was left. Every failure
    /// is a FRAME_ENCODING_ERROR.
    Result<std::optional<Frame>> Parse(ByteView& payload, EncryptionLevel level) const;

    /// What the peer's transport parameters say; for 1-RTT packets.
    void SetAckDelayExponent(std::uint8_t exponent) { ackDelayExponent_ = exponent; }

private:
    bool isKnown(std::uint64_t type) const;

    Extensions extensions_;
    std::uint8_t ackDelayExponent_ = defaultAckDelayExponent;
};

} // namespace engine::quic
