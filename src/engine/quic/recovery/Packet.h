#pragma once
// What loss recovery remembers of a sent packet.

#include "engine/quic/wire/Frames.h"

#include <vector>

namespace engine::quic {

struct Packet {
    Time SendTime = noTime;
    std::vector<SentFrame> Frames;              // all but ACK and CONNECTION_CLOSE, which nobody acknowledges
    PacketNumber LargestAcked = noPacketNumber; // of the ACK frame inside, if there is one
    ByteCount Length = 0;
    quic::EncryptionLevel EncryptionLevel = quic::EncryptionLevel::Initial;
    bool IsPathMTUProbePacket = false;
    bool IsPathProbePacket = false;
    bool includedInBytesInFlight = false; // set by the sent-packet handler

    bool IsAckEliciting() const { return !Frames.empty(); }
    /// Outstanding packets keep the probe timer running. Probes of the path don't: they may well be lost.
    bool Outstanding() const { return IsAckEliciting() && !IsPathMTUProbePacket && !IsPathProbePacket; }
};

struct NumberedPacket {
    PacketNumber Number;
    quic::Packet Packet;
};

} // namespace engine::quic
