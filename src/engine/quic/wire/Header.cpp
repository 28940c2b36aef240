/*
 * Reads and writes QUIC packet headers. For long headers ParsePacket reads the part that is not
 * protected and cuts the packet off its datagram; once header protection is removed, ParseExtended
 * takes that header and adds the packet number. Short headers are read in one go by
 * ParseShortHeader, also after protection is removed. The parsers do several reads in a row and
 * then ask the Reader for its error, so values read before that check don't count yet.
 * ExtendedHeader::Append and AppendShortHeader are the writing side.
 */
#include "engine/quic/wire/Header.h"

namespace engine::quic {

namespace {

// Set in each long and short header except in Version Negotiation packets, where it may have any
// value.
constexpr std::uint8_t fixedBit = 0x40;
constexpr std::size_t retryTagLen = 16;

/// The packet types in the order of their two type bits.
constexpr std::array typesOfV1{PacketType::Initial, PacketType::ZeroRTT, PacketType::Handshake, PacketType::Retry};
// Reading indexes these tables with the type bits, writing searches them for the type. Bits 01
// mean ZeroRTT in version 1 but Initial in version 2.
constexpr std::array typesOfV2{PacketType::Retry, PacketType::Initial, PacketType::ZeroRTT, PacketType::Handshake};
const auto& typesOf(Version version) { return version == Version::V2 ? typesOfV2 : typesOfV1; }

ConnectionID readConnectionID(Reader& reader) {
    std::size_t length = reader.byte();
    // This limit holds for the versions handled here. ParseArbitraryLenConnectionIDs takes IDs of
    // up to 255 bytes.
    if (length > maxConnectionIDLen) reader.setError(platform::Error("invalid Connection ID length"));
    return ConnectionID(reader.bytes(length));
}

/// The part of a long header that is not protected. The first failure is the reader's error.
Header readLongHeader(Reader& reader) {
    Header header;
    header.typeByte = reader.byte();
    if (reader.remaining() < 5) reader.setError(ErrEOF); // version and the first length
    header.Version = Version(reader.integer(4));
    // The version has to be read first, because Version Negotiation is exempt from the fixed bit.
    if (header.Version != Version::Negotiation && !(header.typeByte & fixedBit))
        reader.setError(platform::Error("not a QUIC packet"));
    header.DestConnectionID = readConnectionID(reader);
    header.SrcConnectionID = readConnectionID(reader);
    // A Version Negotiation packet has no type, token or length; its version list stays unread and
    // is left to ParseVersionNegotiationPacket.
    if (reader.error() || header.Version == Version::Negotiation) return header;
    if (!isSupported(header.Version)) {
        // Set before the header goes into the error, so that whoever handles the unsupported
        // version also gets the IDs and the length read so far.
        header.parsedLen = static_cast<ByteCount>(reader.consumed());
        reader.setError(platform::Error::with(header, ErrUnsupportedVersion.text(), {ErrUnsupportedVersion}));
        return header;
    }

    // The shift binds tighter than the mask. 0xd3 gives 0xd & 3 = 1: ZeroRTT in version 1, Initial
    // in version 2.
    header.Type = typesOf(header.Version)[header.typeByte >> 4 & 3];
    if (header.Type == PacketType::Retry) {
        // A Retry has neither a length nor a packet number: all up to the 16 bytes of the tag is
        // token. At least one byte of token is required.
        ByteView token = reader.rest();
        if (token.size() <= retryTagLen)
            reader.setError(ErrEOF);
        else
            header.Token.assign(token.begin(), token.end() - retryTagLen);
        return header;
    }
    if (header.Type == PacketType::Initial) {
        ByteView token = reader.bytes(reader.varint());
        header.Token.assign(token.begin(), token.end());
    }
    // Counts the packet number and the protected payload, not the header before them.
    header.Length = static_cast<ByteCount>(reader.varint());
    return header;
}

} // namespace

bool IsVersionNegotiationPacket(ByteView datagram) {
    // The size is tested first, as the other two conditions read five bytes.
    return datagram.size() >= 5 && isLongHeader(datagram[0]) && Reader(datagram.subspan(1)).integer(4) == 0;
}

// Gives the destination ID. A short header doesn't say how long its ID is, so the caller must know
// the length it gave out; it must not be negative.
Result<ConnectionID> ParseConnectionID(ByteView data, int shortHeaderConnIDLen) {
    Reader reader(data);
    ConnectionID id;
    if (isLongHeader(reader.byte())) {
        // Only skips the version: the ID stands at the same place in all of them.
        reader.integer(4);
        id = readConnectionID(reader);
    } else {
        id = ConnectionID(reader.bytes(static_cast<std::size_t>(shortHeaderConnIDLen)));
    }
    if (reader.error()) return fail(*reader.error());
    return id;
}

Result<ParsedPacket> ParsePacket(ByteView data) {
    if (data.empty() || !isLongHeader(data[0])) return fail("not a long header packet");
    Reader reader(data);
    Header header = readLongHeader(reader);
    if (reader.error()) return fail(*reader.error());
    header.parsedLen = static_cast<ByteCount>(reader.consumed());
    // Without this check the two cuts below could reach past the datagram.
    if (static_cast<std::uint64_t>(header.Length) > reader.remaining())
        return fail(fmt::format("packet length ({} bytes) is smaller than the expected length ({} bytes)",
                                reader.remaining(), header.Length));
    // A header of 30 bytes with Length 100 in a datagram of 150 makes a packet of 130 bytes; the
    // other 20 are returned as the rest, which may hold another packet.
    std::size_t size = reader.consumed() + static_cast<std::size_t>(header.Length);
    return ParsedPacket{std::move(header), data.first(size), data.subspan(size)};
}

// `header` must come from ParsePacket for this same packet, since its parsedLen says where the
// packet number starts.
Result<ParsedExtendedHeader> ParseExtended(const Header& header, ByteView packet) {
    ParsedExtendedHeader parsed;
    static_cast<Header&>(parsed.header) = header;
    Reader reader(packet);
    reader.bytes(static_cast<std::size_t>(header.parsedLen));
    if (reader.error()) return fail(*reader.error());
    // The low bits of the first byte were protected when ParsePacket read it, so it is taken
    // again.
    parsed.header.typeByte = packet[0];
    // The two bits hold the length minus one: 0xc3 means 4 bytes. The number read is the shortened
    // one from the wire.
    parsed.header.PacketNumberLen = (packet[0] & 0x03) + 1;
    parsed.header.PacketNumber = static_cast<PacketNumber>(reader.integer(parsed.header.PacketNumberLen));
    if (reader.error()) return fail(*reader.error());
    parsed.header.parsedLen = static_cast<ByteCount>(reader.consumed());
    // Bad reserved bits are reported, not treated as a failure, so the caller decides when to act
    // on them.
    parsed.validReservedBits = !(packet[0] & 0x0c);
    return parsed;
}

Result<> ExtendedHeader::Append(Bytes& buffer) const {
    // Comes before any write, so a failure leaves the buffer as it was. It applies to a Retry too,
    // although that has no packet number.
    if (PacketNumberLen < 1 || PacketNumberLen > 4)
        return fail(fmt::format("invalid packet number length: {}", PacketNumberLen));
    const auto& types = typesOf(Version);
    auto typeBits = std::find(types.begin(), types.end(), Type) - types.begin();
    bool retry = Type == PacketType::Retry;
    // A version 1 Handshake with a two-byte number starts with 0xc0 | 2 << 4 | 1 = 0xe1. The
    // reserved bits stay 0.
    buffer.push_back(static_cast<std::uint8_t>(0xc0 | typeBits << 4 | (retry ? 0 : PacketNumberLen - 1)));
    appendBigEndian(buffer, static_cast<std::uint32_t>(Version), 4);
    for (const ConnectionID* id : {&DestConnectionID, &SrcConnectionID}) {
        buffer.push_back(static_cast<std::uint8_t>(id->Len()));
        append(buffer, id->Bytes());
    }
    if (Type == PacketType::Initial) quicvarint::Append(buffer, Token.size());
    if (Type == PacketType::Initial || retry) append(buffer, Token);
    // A Retry ends with its token; the tag is not added here.
    if (retry) return {};
    // Always two bytes wide, whatever the value, because GetLength counts on that. This limits
    // Length to 16383.
    quicvarint::AppendWithLen(buffer, static_cast<std::uint64_t>(Length), 2);
    appendBigEndian(buffer, static_cast<std::uint64_t>(PacketNumber), PacketNumberLen);
    return {};
}

// What Append writes for packets with a packet number, so not for a Retry. A Handshake with two
// IDs of 8 bytes and a two-byte number has 27 bytes; an Initial with an empty token has one more.
ByteCount ExtendedHeader::GetLength() const {
    ByteCount length = 1 + 4 + 1 + DestConnectionID.Len() + 1 + SrcConnectionID.Len() + 2 + PacketNumberLen;
    if (Type == PacketType::Initial) length += quicvarint::Len(Token.size()) + static_cast<ByteCount>(Token.size());
    return length;
}

void ExtendedHeader::Log(const Logger& logger) const {
    if (!logger.Debug()) return;
    std::string token;
    // Only the size of a token is logged, never its bytes.
    if (Type == PacketType::Initial || Type == PacketType::Retry)
        token = Token.empty() ? "Token: (empty), " : fmt::format("Token: {} bytes, ", Token.size());
    std::string ids = fmt::format("Type: {}, DestConnectionID: {}, SrcConnectionID: {}, {}", String(Type),
                                  DestConnectionID.String(), SrcConnectionID.String(), token);
    if (Type == PacketType::Retry)
        logger.Debugf("\tLong Header{{{}Version: {}}}", ids, String(Version));
    else
        logger.Debugf("\tLong Header{{{}PacketNumber: {}, PacketNumberLen: {}, Length: {}, Version: {}}}", ids,
                      PacketNumber, PacketNumberLen, Length, String(Version));
}

Result<ShortHeader> ParseShortHeader(ByteView packet, int connIDLen) {
    Reader reader(packet);
    std::uint8_t first = reader.byte();
    // Has to come before the tests of the first byte, which means nothing if the packet was empty.
    if (reader.error()) return fail(*reader.error());
    if (isLongHeader(first)) return fail("not a short header packet");
    if (!(first & fixedBit)) return fail("not a QUIC packet");
    reader.bytes(static_cast<std::size_t>(connIDLen));
    ShortHeader header;
    header.PacketNumberLen = (first & 0x03) + 1;
    header.PacketNumber = static_cast<PacketNumber>(reader.integer(header.PacketNumberLen));
    if (reader.error()) return fail(*reader.error());
    header.length = static_cast<ByteCount>(reader.consumed());
    // For 0x45 the number has 2 bytes, the key phase is One and the reserved bits are fine. They
    // are 0x18 here, not 0x0c as in long headers.
    header.KeyPhase = first & 0x04 ? KeyPhaseBit::One : KeyPhaseBit::Zero;
    header.validReservedBits = !(first & 0x18);
    return header;
}

void AppendShortHeader(Bytes& buffer, const ConnectionID& destination, PacketNumber number, PacketNumberLen length,
                       KeyPhaseBit phase) {
    // `length` must be 1 to 4 and is not checked: 5 would set the key phase bit. Two bytes in
    // phase One give 0x45.
    buffer.push_back(static_cast<std::uint8_t>(0x40 | (length - 1) | (phase == KeyPhaseBit::One ? 0x04 : 0)));
    append(buffer, destination.Bytes());
    appendBigEndian(buffer, static_cast<std::uint64_t>(number), length);
}

Result<ArbitraryLenConnectionIDs> ParseArbitraryLenConnectionIDs(ByteView data) {
    Reader reader(data);
    // Only moves past these five bytes. Neither the header form nor the version is tested, so this
    // works for versions that are not supported.
    reader.integer(5); // first byte and version
    ArbitraryLenConnectionIDs ids;
    for (ArbitraryLenConnectionID* id : {&ids.DestConnectionID, &ids.SrcConnectionID}) {
        ByteView bytes = reader.bytes(reader.byte());
        id->bytes.assign(bytes.begin(), bytes.end());
    }
    if (reader.error()) return fail(*reader.error());
    ids.parsedLen = static_cast<ByteCount>(reader.consumed());
    return ids;
}

// Doesn't check that the version is 0; IsVersionNegotiationPacket tells that beforehand.
Result<VersionNegotiationPacket> ParseVersionNegotiationPacket(ByteView data) {
    auto ids = ParseArbitraryLenConnectionIDs(data);
    if (!ids) return fail(ids.error());
    Reader reader(data.subspan(static_cast<std::size_t>(ids->parsedLen)));
    if (reader.remaining() == 0) return fail("Version Negotiation packet has empty version list");
    // Makes sure that the loop below reads whole versions and ends exactly at the last byte: 12
    // bytes are three versions.
    if (reader.remaining() % 4) return fail("Version Negotiation packet has a version list with an invalid length");
    VersionNegotiationPacket packet{std::move(ids->DestConnectionID), std::move(ids->SrcConnectionID), {}};
    while (reader.remaining() > 0) packet.Versions.push_back(Version(reader.integer(4)));
    return packet;
}

} // namespace engine::quic
