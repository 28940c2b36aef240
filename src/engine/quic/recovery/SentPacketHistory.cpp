/*
 * Keeps one space's sent packets in a deque where a packet's index is its number minus the first
 * number tracked, so finding one takes no search. Numbers without an ordinary packet still get an
 * empty slot once the deque has begun, which keeps that arithmetic true. Removal empties a slot
 * and then trims the front, so the deque starts with a real packet and ends at the highest number
 * used.
 */
#include "engine/quic/recovery/SentPacketHistory.h"

#include <algorithm>

namespace engine::quic {

namespace {
constexpr std::size_t maxSkippedPackets = 4;
}

void SentPacketHistory::useNumber(PacketNumber number) {
    if (highestPacketNumber_ != noPacketNumber && number != highestPacketNumber_ + 1) {
        bug("non-sequential packet number use");
    }
    highestPacketNumber_ = number;
}

void SentPacketHistory::SentPacket(PacketNumber number, Packet packet) {
    useNumber(number);
    if (packets_.empty()) firstPacketNumber_ = number;
    if (packet.Outstanding()) ++numOutstanding_;
    packets_.emplace_back(std::move(packet));
}

void SentPacketHistory::SentPathProbePacket(PacketNumber number, Packet packet) {
    useNumber(number);
    if (!packets_.empty()) packets_.emplace_back();
    pathProbePackets_.push_back({number, std::move(packet)});
}

void SentPacketHistory::SkippedPacket(PacketNumber number) {
    useNumber(number);
    if (!packets_.empty()) packets_.emplace_back();
    // Only the newest four skipped numbers are kept, so Difference corrects for those alone.
    if (skippedPackets_.size() == maxSkippedPackets) skippedPackets_.pop_front();
    skippedPackets_.push_back(number);
}

Packet* SentPacketHistory::Find(PacketNumber number) {
    if (packets_.empty() || number < firstPacketNumber_ || number > highestPacketNumber_) return nullptr;
    auto& slot = packets_[static_cast<std::size_t>(number - firstPacketNumber_)];
    return slot ? &*slot : nullptr;
}

std::optional<Packet> SentPacketHistory::Remove(PacketNumber number) {
    Packet* found = Find(number);
    if (!found) return std::nullopt;
    std::optional<Packet> packet(std::move(*found));
    if (packet->Outstanding() && --numOutstanding_ < 0) bug("negative number of outstanding packets");

    packets_[static_cast<std::size_t>(number - firstPacketNumber_)].reset();
    // With 5, 6 and 7 tracked, removing 6 only empties its slot; removing 5 afterwards pops both
    // and makes 7 the first.
    while (!packets_.empty() && !packets_.front()) {
        packets_.pop_front();
        ++firstPacketNumber_;
    }
    if (packets_.empty()) firstPacketNumber_ = noPacketNumber;
    return packet;
}

PacketNumber SentPacketHistory::FirstOutstanding() const {
    if (!HasOutstandingPackets()) return noPacketNumber;
    auto found = std::find_if(packets_.begin(), packets_.end(), [](auto& slot) { return slot && slot->Outstanding(); });
    return firstPacketNumber_ + (found - packets_.begin());
}

PacketNumber SentPacketHistory::Difference(PacketNumber from, PacketNumber to) const {
    // From 3 to 9 with 5 skipped this gives 9 - 3 - 1 = 5. Skipped numbers equal to either end are
    // not taken off.
    return to - from - std::count_if(skippedPackets_.begin(), skippedPackets_.end(), [&](PacketNumber skipped) {
               return from < skipped && skipped < to;
           });
}

} // namespace engine::quic
