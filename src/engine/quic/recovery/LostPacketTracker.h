#pragma once
// Remembers the packets that were declared lost most recently: an ACK that still names one of them shows that
// the network had only reordered it. Belongs to the sent-packet handler.

#include "engine/quic/wire/Types.h"

#include <deque>

namespace engine::quic {

class LostPacketTracker {
public:
    struct LostPacket {
        PacketNumber Number;
        Time SendTime;
    };

    /// The oldest one makes room when there are too many.
    void Add(PacketNumber number, Time sendTime) {
        if (lost_.size() == maxLength) lost_.pop_front();
        lost_.push_back({number, sendTime});
    }

    template <class Predicate>
    void DeleteIf(Predicate&& matches) {
        std::erase_if(lost_, [&](const LostPacket& packet) { return matches(packet); });
    }

    const std::deque<LostPacket>& Packets() const { return lost_; }

private:
    static constexpr std::size_t maxLength = 64;
    std::deque<LostPacket> lost_; // the oldest first
};

} // namespace engine::quic
