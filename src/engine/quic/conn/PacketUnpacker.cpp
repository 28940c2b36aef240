/*
 * Opens received packets in place. For both header forms the path is the same: get the opener for
 * the level, lift header protection to learn the number's length, expand the truncated number,
 * open the payload with the header as associated data, and only then judge the reserved bits and
 * an empty payload. Each step needs the result of the one before, and the first failure ends it.
 * The packet's bytes are changed along the way, even when a later step fails.
 */
#include "engine/quic/conn/PacketUnpacker.h"

namespace engine::quic {

namespace {

platform::Error headerParseError(const platform::Error& cause) {
    return platform::Error::with(HeaderParseError{}, cause.text(), {cause});
}

/// Shows the header, whose packet number begins at `numberStart`, and calls `parse` to read it; returns what that
/// does. The number's length shows only then, so that up to three bytes of the payload have to be hidden again.
template <class Opener, class Parse>
auto removeHeaderProtection(Opener& opener, MutableBytes packet, std::size_t numberStart, Parse parse)
    -> decltype(parse()) {
    constexpr std::size_t longestNumber = 4, sampleLength = 16;
    // The sample is found as if the number had its longest form, since the real length is still
    // hidden. Hence 4 + 16 = 20 bytes are needed from numberStart on.
    if (packet.size() < numberStart + longestNumber + sampleLength)
        return fail(headerParseError(platform::Error(fmt::format(
            "packet too small, expected at least 20 bytes after the header, got {}", packet.size() - numberStart))));
    const MutableBytes number = packet.subspan(numberStart, longestNumber);
    std::array<std::uint8_t, longestNumber> hidden;
    // Saved before DecryptHeader, which unmasks all four bytes, whether they belong to the number
    // or not.
    std::copy(number.begin(), number.end(), hidden.begin());
    opener.DecryptHeader(packet.subspan(numberStart + longestNumber, sampleLength), packet[0], number);
    auto header = parse();
    if (!header) return fail(headerParseError(header.error()));
    // The two lowest bits of the first byte hold the length less one, and can be read only after
    // unmasking. For 01 the number has 2 bytes, and the third and fourth go back to their received
    // form. Otherwise the payload would begin with altered ciphertext and fail to open.
    const std::size_t length = (packet[0] & 3) + 1u;
    std::copy(hidden.begin() + length, hidden.end(), number.begin() + static_cast<std::ptrdiff_t>(length));
    return header;
}

/// What a packet may be refused for once it has proved authentic.
Result<> checkOpened(ByteView payload, bool validReservedBits) {
    // Waits until the payload has been opened, because before that the bits could come from anyone
    // or be damaged. The reserved bits take precedence over an empty payload.
    if (!validReservedBits) return fail(ErrInvalidReservedBits);
    if (payload.empty()) return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION, "empty packet"));
    return {};
}

} // namespace

Result<UnpackedPacket> PacketUnpacker::UnpackLongHeader(const Header& header, MutableBytes packet) {
    EncryptionLevel level;
    Result<LongHeaderOpener*> found;
    switch (header.Type) {
    case PacketType::Initial:
        level = EncryptionLevel::Initial;
        found = cryptoSetup_.GetInitialOpener();
        break;
    case PacketType::Handshake:
        level = EncryptionLevel::Handshake;
        found = cryptoSetup_.GetHandshakeOpener();
        break;
    case PacketType::ZeroRTT:
        level = EncryptionLevel::ZeroRTT;
        found = cryptoSetup_.Get0RTTOpener();
        break;
    default: return fail("unknown packet type: " + String(header.Type));
    }
    if (!found) return fail(found.error());
    LongHeaderOpener& opener = **found;

    // parsedLen ends where the packet number begins. The header is parsed again after unmasking,
    // now with the number.
    auto parsed = removeHeaderProtection(opener, packet, static_cast<std::size_t>(header.parsedLen),
                                         [&] { return ParseExtended(header, packet); });
    if (!parsed) return fail(parsed.error());
    ExtendedHeader& full = parsed->header;
    // The wire carries only the low bytes of the number. Opening needs the full one, which the
    // opener works out.
    full.PacketNumber = opener.DecodePacketNumber(full.PacketNumber, full.PacketNumberLen);
    const auto headerLength = static_cast<std::size_t>(full.parsedLen);
    // The split lies behind the number at its real length; everything before it is authenticated
    // along with the payload.
    auto payload = opener.Open(packet.subspan(headerLength), full.PacketNumber, packet.first(headerLength));
    if (!payload) return fail(payload.error());
    if (auto valid = checkOpened(*payload, parsed->validReservedBits); !valid) return fail(valid.error());
    return UnpackedPacket{.EncryptionLevel = level,
                          .PacketNumber = full.PacketNumber,
                          .PacketNumberLen = full.PacketNumberLen,
                          .Header = full,
                          .DestConnectionID = full.DestConnectionID,
                          .Payload = *payload,
                          .Length = static_cast<ByteCount>(packet.size())};
}

Result<UnpackedPacket> PacketUnpacker::UnpackShortHeader(Time rcvTime, MutableBytes packet) {
    auto found = cryptoSetup_.Get1RTTOpener(rcvTime);
    if (!found) return fail(found.error());
    ShortHeaderOpener& opener = **found;

    // A short header doesn't tell the length of its connection ID, so the agreed one locates the
    // number: at offset 9 for an ID of 8 bytes.
    auto header = removeHeaderProtection(opener, packet, 1 + static_cast<std::size_t>(shortHeaderConnIDLen_),
                                         [&] { return ParseShortHeader(packet, shortHeaderConnIDLen_); });
    if (!header) return fail(header.error());
    const PacketNumber number = opener.DecodePacketNumber(header->PacketNumber, header->PacketNumberLen);
    const auto headerLength = static_cast<std::size_t>(header->length);
    // The key phase is under header protection, too, so it is known only now. It goes to the
    // opener together with the time, as the keys may change during the connection.
    auto payload =
        opener.Open(packet.subspan(headerLength), rcvTime, number, header->KeyPhase, packet.first(headerLength));
    if (!payload) return fail(payload.error());
    if (auto valid = checkOpened(*payload, header->validReservedBits); !valid) return fail(valid.error());
    return UnpackedPacket{.PacketNumber = number,
                          .PacketNumberLen = header->PacketNumberLen,
                          .KeyPhase = header->KeyPhase,
                          .DestConnectionID =
                              ConnectionID(packet.subspan(1, static_cast<std::size_t>(shortHeaderConnIDLen_))),
                          .Payload = *payload,
                          .Length = static_cast<ByteCount>(packet.size())};
}

} // namespace engine::quic
