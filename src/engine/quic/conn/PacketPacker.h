#pragma once
// Turns what a connection has to send into protected packets: which encryption levels share a datagram, what each
// packet carries, and in what order. Every call gives one datagram at the most. Used under the connection's lock.

#include "engine/quic/conn/ConnIDManager.h"
#include "engine/quic/conn/DatagramQueue.h"
#include "engine/quic/crypto/CryptoSetup.h"
#include "engine/quic/recovery/ReceivedPacketHandler.h"
#include "engine/quic/recovery/SentPacketHandler.h"
#include "engine/quic/streams/CryptoStream.h"
#include "engine/quic/streams/Framer.h"
#include "engine/quic/streams/RetransmissionQueue.h"
#include "engine/quic/wire/Header.h"

namespace engine::quic {

/// What one packet carries.
struct PacketContents {
    std::optional<AckFrame> ack;
    std::vector<SentFrame> frames; // all but STREAM frames
    std::vector<SentFrame> streamFrames;
    ByteCount length = 0;

    bool isEmpty() const { return length == 0; }
    bool isAckEliciting() const;
};

struct PackedPacket {
    quic::EncryptionLevel EncryptionLevel;
    ExtendedHeader Header;         // of a 1-RTT packet, only destination and number
    KeyPhaseBit KeyPhase = KeyPhaseBit::Undefined;
    PacketContents Contents;
    ByteCount Length = 0; // protected, header and tag included
    bool IsPathMTUProbePacket = false;
    bool IsPathProbePacket = false;
};

struct PackedDatagram {
    Bytes Data;
    std::vector<PackedPacket> Packets; // in the order of their levels

    bool IsOnlyShortHeaderPacket() const {
        return Packets.size() == 1 && Packets[0].EncryptionLevel == EncryptionLevel::OneRTT;
    }
};

class PacketPacker {
public:
    /// What the packets are made of; all of it must outlive the packer.
    struct Sources {
        ConnectionID srcConnID;
        ConnIDManager& connIDManager;
        CryptoSetup& cryptoSetup;
        CryptoStreamManager& cryptoStreams;
        SentPacketHandler& sentPacketHandler;
        ReceivedPacketHandler& receivedPacketHandler;
        RetransmissionQueue& retransmissionQueue;
        Framer& framer;
        DatagramQueue& datagramQueue;
    };
    explicit PacketPacker(Sources sources) : sources_(std::move(sources)) {}

    /// Nothing when there is nothing to send; here and below. Errors are faults of ours and end the connection.
    using Packed = Result<std::optional<PackedDatagram>>;

    /// Before the handshake is confirmed: packets of all levels that have something to say.
    Packed PackCoalescedPacket(bool onlyAck, ByteCount maxPacketSize, Time now);
    /// Afterwards: one 1-RTT packet, with all that is due or only with the ACK.
    Packed AppendPacket(ByteCount maxPacketSize, Time now) { return packShortHeader(false, maxPacketSize, now); }
    Packed PackAckOnlyPacket(ByteCount maxPacketSize, Time now) { return packShortHeader(true, maxPacketSize, now); }
    /// What the level has to send, or, with `addPingIfEmpty`, at least a PING.
    Packed PackPTOProbePacket(EncryptionLevel, ByteCount maxPacketSize, bool addPingIfEmpty, Time now);
    /// A datagram of exactly `size` bytes.
    Packed PackMTUProbePacket(SentFrame ping, ByteCount size);
    /// For another path, whose packets have a destination of their own: as large as every path must carry.
    Packed PackPathProbePacket(const ConnectionID& destination, std::vector<SentFrame> frames);
    /// The last word, at every level that has keys, with as much of the reason as fits.
    Packed PackConnectionClose(const TransportError&, ByteCount maxPacketSize);
    Packed PackApplicationClose(const ApplicationError&, ByteCount maxPacketSize);

    /// For all later Initial packets.
    void SetToken(Bytes token) { token_ = std::move(token); }

private:
    /// A packet that is decided on, but not written.
    struct Plan {
        PackedPacket packet;
        Sealer* sealer = nullptr;

        ByteCount headerLength() const;
        /// Of the protected packet, without further padding.
        ByteCount packetLength() const;
        bool isEmpty() const { return packet.Contents.isEmpty(); }
    };

    /// No sealer when the level has no keys now.
    Result<Plan> planFor(EncryptionLevel);
    void fillCryptoPacket(Plan&, ByteCount maxSize, bool addPingIfEmpty, bool onlyAck, Time now);
    void fillAppDataPacket(Plan&, ByteCount maxSize, bool onlyAck, Time now);
    void addDatagram(PacketContents&, ByteCount maxPayload);
    void composeNextPacket(PacketContents&, ByteCount maxPayload, bool onlyAck, bool allowAck, Time now);
    ByteCount addAck(PacketContents&, EncryptionLevel, ByteCount maxPayload, bool onlyIfQueued, Time now);
    Packed packShortHeader(bool onlyAck, ByteCount maxPacketSize, Time now);
    Packed packClose(ConnectionCloseFrame, ByteCount maxPacketSize);
    /// A 1-RTT packet of exactly `size` bytes.
    Packed packOfSize(ByteCount size, std::vector<SentFrame> frames, std::optional<ConnectionID> destination = {});

    Packed write(std::vector<Plan> plans, ByteCount maxPacketSize);
    Result<> append(PackedDatagram&, Plan, ByteCount padding);
    Result<> appendPayload(Bytes&, PacketContents&, ByteCount padding);

    Sources sources_;
    Bytes token_;
    Rand rand_;
    int numNonAckElicitingAcks_ = 0;
};

} // namespace engine::quic
