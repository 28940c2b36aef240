/*
 * Routes each call to the tracker of the packet-number space that the encryption level belongs to.
 * Initial and Handshake have a tracker each, which DropPackets destroys; 0-RTT and 1-RTT share one
 * that stays. The lowest 1-RTT number seen is kept here, because the shared tracker isn't told the
 * level.
 */
#include "engine/quic/recovery/ReceivedPacketHandler.h"

namespace engine::quic {

Result<> ReceivedPacketHandler::ReceivedPacket(PacketNumber number, ECN ecn, EncryptionLevel level, Time rcvTime,
                                               bool ackEliciting) {
    switch (level) {
    case EncryptionLevel::Initial:
        // A packet for a space that was already dropped is ignored and counts as success, unlike
        // in IsPotentiallyDuplicate, which ends in bug() for it.
        if (!initialPackets_) return {};
        return initialPackets_->ReceivedPacket(number, ecn, ackEliciting);
    case EncryptionLevel::Handshake:
        if (!handshakePackets_) return {};
        return handshakePackets_->ReceivedPacket(number, ecn, ackEliciting);
    case EncryptionLevel::ZeroRTT:
        // Only numbers above the lowest 1-RTT packet are refused. If 1-RTT packet 20 came first, a
        // late 0-RTT packet 15 is still accepted, since the network may have reordered them.
        if (lowest1RTTPacket_ != noPacketNumber && number > lowest1RTTPacket_) {
            return fail(fmt::format("received packet number {} on a 0-RTT packet after receiving {} on a 1-RTT packet",
                                    number, lowest1RTTPacket_));
        }
        return appDataPackets_.ReceivedPacket(number, ecn, rcvTime, ackEliciting);
    case EncryptionLevel::OneRTT:
        if (lowest1RTTPacket_ == noPacketNumber || number < lowest1RTTPacket_) lowest1RTTPacket_ = number;
        return appDataPackets_.ReceivedPacket(number, ecn, rcvTime, ackEliciting);
    }
    bug("received packet with unknown encryption level: " + String(level));
}

bool ReceivedPacketHandler::IsPotentiallyDuplicate(PacketNumber number, EncryptionLevel level) const {
    switch (level) {
    case EncryptionLevel::Initial:
        if (initialPackets_) return initialPackets_->IsPotentiallyDuplicate(number);
        break;
    case EncryptionLevel::Handshake:
        if (handshakePackets_) return handshakePackets_->IsPotentiallyDuplicate(number);
        break;
    case EncryptionLevel::ZeroRTT:
    case EncryptionLevel::OneRTT: return appDataPackets_.IsPotentiallyDuplicate(number);
    }
    bug("unexpected encryption level");
}

const AckFrame* ReceivedPacketHandler::GetAckFrame(EncryptionLevel level, Time now, bool onlyIfQueued) {
    switch (level) {
    // `now` and `onlyIfQueued` matter for 1-RTT alone; the handshake spaces have no such choice.
    case EncryptionLevel::Initial: return initialPackets_ ? initialPackets_->GetAckFrame() : nullptr;
    case EncryptionLevel::Handshake: return handshakePackets_ ? handshakePackets_->GetAckFrame() : nullptr;
    case EncryptionLevel::OneRTT: return appDataPackets_.GetAckFrame(now, onlyIfQueued);
    case EncryptionLevel::ZeroRTT: break; // can't carry one
    }
    return nullptr;
}

void ReceivedPacketHandler::DropPackets(EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial: initialPackets_.reset(); return;
    case EncryptionLevel::Handshake: handshakePackets_.reset(); return;
    // Nothing to forget: 0-RTT packets are recorded in the 1-RTT space, which is still needed.
    case EncryptionLevel::ZeroRTT: return;
    case EncryptionLevel::OneRTT: break;
    }
    bug("Cannot drop keys for encryption level " + String(level));
}

} // namespace engine::quic
