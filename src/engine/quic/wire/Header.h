#pragma once
// Packet headers: long ones of QUIC versions 1 and 2, short ones, and Version Negotiation packets. No
// cryptography happens here: whoever reads a packet removes the header protection between ParsePacket and
// ParseExtended, and before ParseShortHeader.

#include "engine/quic/wire/Logger.h"
#include "engine/quic/wire/Varint.h"

namespace engine::quic {

inline const platform::Error ErrUnsupportedVersion{"unsupported version"};
inline const platform::Error ErrInvalidReservedBits{"invalid reserved bits"};

constexpr bool isLongHeader(std::uint8_t firstByte) { return firstByte & 0x80; }
bool IsVersionNegotiationPacket(ByteView datagram);

/// What can be read of a long header while it is protected.
struct Header {
    std::uint8_t typeByte = 0;
    PacketType Type = PacketType::Initial;
    quic::Version Version = quic::Version::Negotiation;
    ConnectionID SrcConnectionID;
    ConnectionID DestConnectionID;
    ByteCount Length = 0; // of packet number and payload
    Bytes Token;          // of Initial and Retry packets
    ByteCount parsedLen = 0;
};

struct ExtendedHeader : Header {
    quic::PacketNumberLen PacketNumberLen = 0;
    quic::PacketNumber PacketNumber = 0; // shortened, as long as it was only parsed

    Result<> Append(Bytes& buffer) const;
    /// The bytes that Append will write.
    ByteCount GetLength() const;
    void Log(const Logger&) const;
};

struct ShortHeader {
    ByteCount length = 0; // packet number included
    quic::PacketNumber PacketNumber = 0;
    quic::PacketNumberLen PacketNumberLen = 0;
    KeyPhaseBit KeyPhase = KeyPhaseBit::Undefined;
    bool validReservedBits = true;
};

/// The destination of a datagram's first packet; short headers don't tell how long it is.
Result<ConnectionID> ParseConnectionID(ByteView data, int shortHeaderConnIDLen);

/// Splits the first long-header packet off a datagram. An unsupported version fails with
/// ErrUnsupportedVersion, which carries the Header read so far.
struct ParsedPacket {
    Header header;
    ByteView packet;
    ByteView rest;
};
Result<ParsedPacket> ParsePacket(ByteView data);

/// Completes a long header. Wrong reserved bits end a connection only when the packet also proves authentic,
/// so they are reported beside the header.
struct ParsedExtendedHeader {
    ExtendedHeader header;
    bool validReservedBits = true;
};
Result<ParsedExtendedHeader> ParseExtended(const Header&, ByteView packet);

Result<ShortHeader> ParseShortHeader(ByteView packet, int connIDLen);
void AppendShortHeader(Bytes& buffer, const ConnectionID& destination, PacketNumber, PacketNumberLen, KeyPhaseBit);

/// What the long headers of all versions begin with, those to come included.
struct ArbitraryLenConnectionIDs {
    ArbitraryLenConnectionID DestConnectionID;
    ArbitraryLenConnectionID SrcConnectionID;
    ByteCount parsedLen = 0;
};
Result<ArbitraryLenConnectionIDs> ParseArbitraryLenConnectionIDs(ByteView data);

struct VersionNegotiationPacket {
    ArbitraryLenConnectionID DestConnectionID;
    ArbitraryLenConnectionID SrcConnectionID;
    std::vector<Version> Versions;
};
Result<VersionNegotiationPacket> ParseVersionNegotiationPacket(ByteView data);

} // namespace engine::quic
