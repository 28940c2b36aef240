#pragma once
// Opens received packets: shows their header, completes their number, decrypts their payload, all in place. Used
// under the connection's lock.

#include "engine/quic/crypto/CryptoSetup.h"
#include "engine/quic/wire/Header.h"

namespace engine::quic {

/// The detail of errors about a header that nobody can read: the packet is dropped.
struct HeaderParseError {};

struct UnpackedPacket {
    quic::EncryptionLevel EncryptionLevel = quic::EncryptionLevel::OneRTT;
    quic::PacketNumber PacketNumber = 0;
    quic::PacketNumberLen PacketNumberLen = 0;
    KeyPhaseBit KeyPhase = KeyPhaseBit::Undefined; // of 1-RTT packets
    std::optional<ExtendedHeader> Header;          // of the others
    ConnectionID DestConnectionID;
    ByteView Payload;                              // lies in the packet
    ByteCount Length = 0;                          // of the whole packet
};

class PacketUnpacker {
public:
    /// `shortHeaderConnIDLen` is the length of our own connection IDs. `cryptoSetup` must outlive this.
    PacketUnpacker(CryptoSetup& cryptoSetup, int shortHeaderConnIDLen)
        : cryptoSetup_(cryptoSetup), shortHeaderConnIDLen_(shortHeaderConnIDLen) {}

    /// `packet` must hold nothing behind this packet.
    Result<UnpackedPacket> UnpackLongHeader(const Header&, MutableBytes packet);
    Result<UnpackedPacket> UnpackShortHeader(Time rcvTime, MutableBytes packet);

private:
    CryptoSetup& cryptoSetup_;
    const int shortHeaderConnIDLen_;
};

} // namespace engine::quic
