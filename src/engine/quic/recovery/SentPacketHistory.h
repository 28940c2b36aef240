#pragma once
// The packets of one packet-number space that are neither acknowledged nor lost, by number. Belongs to the
// sent-packet handler.

#include "engine/quic/recovery/Packet.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <optional>

namespace engine::quic {

class SentPacketHistory {
public:
    // Numbers must come without a gap; a skipped one is reported too.
    void SentPacket(PacketNumber number, Packet packet);
    void SentPathProbePacket(PacketNumber number, Packet packet);
    void SkippedPacket(PacketNumber number);

    /// Null when the packet was removed, skipped or is a path probe.
    Packet* Find(PacketNumber number);
    /// Takes the packet out; nothing where `Find` gives null.
    std::optional<Packet> Remove(PacketNumber number);

    /// The lowest number that may still be found, and the highest sent; -1 when there is none.
    PacketNumber FirstPacketNumber() const { return firstPacketNumber_; }
    PacketNumber HighestPacketNumber() const { return highestPacketNumber_; }
    /// The oldest outstanding packet, -1 without one.
    PacketNumber FirstOutstanding() const;
    bool HasOutstandingPackets() const { return numOutstanding_ > 0; }
    /// Removed packets count too until all before them are gone.
    std::size_t NumTracked() const { return packets_.size(); }

    /// Takes all packets out, the oldest first. Path probes stay.
    template <class F>
    void Drain(F&& handle) {
        while (auto packet = Remove(firstPacketNumber_)) handle(*packet);
    }

    /// Path probes are kept apart, the oldest first: they are lost by their own timeout alone.
    const std::vector<NumberedPacket>& PathProbes() const { return pathProbePackets_; }
    template <class Predicate>
    std::vector<NumberedPacket> TakePathProbes(Predicate&& matches) {
        auto taken = std::stable_partition(pathProbePackets_.begin(), pathProbePackets_.end(),
                                           [&](const NumberedPacket& probe) { return !matches(probe); });
        std::vector<NumberedPacket> probes(std::make_move_iterator(taken),
                                           std::make_move_iterator(pathProbePackets_.end()));
        pathProbePackets_.erase(taken, pathProbePackets_.end());
        return probes;
    }

    /// The last few numbers that were skipped, in ascending order.
    const std::deque<PacketNumber>& SkippedPackets() const { return skippedPackets_; }
    /// How many packets really lie between two numbers, the second one included.
    PacketNumber Difference(PacketNumber from, PacketNumber to) const;

private:
    void useNumber(PacketNumber number);

    std::deque<std::optional<Packet>> packets_; // from firstPacketNumber_ on; the first slot is never empty
    std::vector<NumberedPacket> pathProbePackets_;
    std::deque<PacketNumber> skippedPackets_;
    int numOutstanding_ = 0;
    PacketNumber firstPacketNumber_ = noPacketNumber;
    PacketNumber highestPacketNumber_ = noPacketNumber;
};

} // namespace engine::quic
