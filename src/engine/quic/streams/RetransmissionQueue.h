#pragma once
// Control and CRYPTO frames of lost packets, by encryption level, until a packet has room for them. Streams keep
// their own. Used under the connection's lock.

#include "engine/quic/wire/Frames.h"

#include <deque>

namespace engine::quic {

class RetransmissionQueue {
public:
    bool HasData(EncryptionLevel level) const;
    /// A frame of at most `maxLen` bytes, CRYPTO frames first; nothing when there is none, or none that fits.
    std::optional<Frame> GetFrame(EncryptionLevel level, ByteCount maxLen);
    /// Puts what is lost at `level` into this queue.
    FrameHandler& AckHandler(EncryptionLevel level) { return at(level); }

private:
    struct FramesToRetransmit final : FrameHandler {
        std::deque<CryptoFrame> crypto;
        std::deque<Frame> other;

        void OnAcked(const Frame&) override {}
        void OnLost(Frame&& frame) override {
            if (auto* data = std::get_if<CryptoFrame>(&frame))
                crypto.push_back(std::move(*data));
            else
                other.push_back(std::move(frame));
        }
    };
    FramesToRetransmit& at(EncryptionLevel level);

    FramesToRetransmit initial_, handshake_, appData_;
};

} // namespace engine::quic
