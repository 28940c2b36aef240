/*
 * Holds lost frames by encryption level and gives them back in the order in which they were lost.
 * CRYPTO frames may be cut to fit a packet, the others go whole.
 */
#include "engine/quic/streams/RetransmissionQueue.h"

namespace engine::quic {

RetransmissionQueue::FramesToRetransmit& RetransmissionQueue::at(EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial: return initial_;
    case EncryptionLevel::Handshake: return handshake_;
    default: return appData_;
    }
}

bool RetransmissionQueue::HasData(EncryptionLevel level) const {
    const FramesToRetransmit& lost = const_cast<RetransmissionQueue*>(this)->at(level);
    // 0-RTT shares appData_ with 1-RTT, so its losses are reported for 1-RTT only.
    return level != EncryptionLevel::ZeroRTT && (!lost.crypto.empty() || !lost.other.empty());
}

std::optional<Frame> RetransmissionQueue::GetFrame(EncryptionLevel level, ByteCount maxLen) {
    FramesToRetransmit& lost = at(level);
    if (!lost.crypto.empty()) {
        auto split = MaybeSplitOffFrame(lost.crypto.front(), maxLen);
        // The rest stays at the front for the next packet.
        if (split.first) return std::move(*split.first);
        if (!split.needed) {
            Frame whole = std::move(lost.crypto.front());
            lost.crypto.pop_front();
            return whole;
        }
    }
    // Only the front is tried: a frame that is too long holds up those behind it.
    if (lost.other.empty() || Length(lost.other.front()) > maxLen) return std::nullopt;
    Frame frame = std::move(lost.other.front());
    lost.other.pop_front();
    return frame;
}

} // namespace engine::quic
