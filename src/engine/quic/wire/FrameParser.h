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

    // The steps of Parse, for who wants to know what comes next. `payload` moves on past what was read.

    /// The type of the next frame, which may stand at this level; ErrEOF when only padding was left.
    Result<std::uint64_t> ParseType(ByteView& payload, EncryptionLevel level) const;
    // What follows the type: 0x08 to 0x0f, 0x02 and 0x03, 0x30 and 0x31, and all others.
    Result<StreamFrame> ParseStreamFrame(std::uint64_t type, ByteView& payload) const;
    Result<AckFrame> ParseAckFrame(std::uint64_t type, ByteView& payload, EncryptionLevel level) const;
    Result<DatagramFrame> ParseDatagramFrame(std::uint64_t type, ByteView& payload) const;
    Result<Frame> ParseLessCommonFrame(std::uint64_t type, ByteView& payload) const;

    /// What the peer's transport parameters say; for 1-RTT packets.
    void SetAckDelayExponent(std::uint8_t exponent) { ackDelayExponent_ = exponent; }

private:
    bool isKnown(std::uint64_t type) const;

    Extensions extensions_;
    std::uint8_t ackDelayExponent_ = defaultAckDelayExponent;
};

} // namespace engine::quic
