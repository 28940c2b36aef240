/*
 * Takes frames one by one from the front of a packet's payload. Parse has ParseType skip the
 * padding and refuse types that are unknown or out of place, then hands the type to the parser for
 * its kind. These parsers expect the type to be off the payload already, so ParseType has to run
 * first. They share parse, which lets the field code run to its end, looks at the Reader's error
 * once and moves payload on only when there is none. A failure becomes a FRAME_ENCODING_ERROR that
 * names the frame type.
 */
#include "engine/quic/wire/FrameParser.h"

#include "coding/Text.h"
#include "engine/quic/wire/FrameFields.h"

#include <limits>

namespace engine::quic {

namespace {

constexpr const char* unknownFrameType = "unknown frame type";

// Initial and Handshake packets take PING, ACK, CRYPTO and the transport's CONNECTION_CLOSE. The
// application's form, 0x1d, is refused there but passes in 0-RTT and 1-RTT. ParseType asks isKnown
// first, so unknown types do not get this far.
bool isAllowed(std::uint64_t type, EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial:
    case EncryptionLevel::Handshake:
        return type == 0x01 || type == 0x02 || type == 0x03 || type == 0x06 || type == 0x1c;
    case EncryptionLevel::ZeroRTT:
        return type != 0x02 && type != 0x03 && type != 0x06 && type != 0x07 && type != 0x19 && type != 0x1b &&
               type != 0x1c;
    case EncryptionLevel::OneRTT: return true;
    }
    bug("unknown encryption level");
}

Duration microsecondsFrom(std::uint64_t value) {
    // A Duration counts nanoseconds here, so 25 becomes 25000. Beyond this bound the product would
    // overflow 64 bits, and the longest Duration stands in for it.
    constexpr std::uint64_t longest = std::numeric_limits<std::int64_t>::max() / 1000;
    return value > longest ? Duration::max() : Duration(static_cast<std::int64_t>(value) * 1000);
}

// The wire value is in units of 2^exponent microseconds: 10 with exponent 3 means 80. If the shift
// would push bits out at the top, the largest number is passed on instead, which microsecondsFrom
// turns into Duration::max().
Duration ackDelay(std::uint64_t value, std::uint8_t exponent) {
    // Shifting a 64-bit value by 64 or more is undefined, so such an exponent counts as no delay.
    if (exponent >= 64) return {};
    return microsecondsFrom(value > std::numeric_limits<std::uint64_t>::max() >> exponent ? ~0ull : value << exponent);
}

// The reading side of the io that fields expects; names are ignored. Reads do not report failure
// one by one: the error stays in the Reader, and parse drops the half-filled frame.
class FieldReader {
public:
    FieldReader(std::uint64_t frameType, Reader& reader) : type(frameType), reader_(reader) {}

    const std::uint64_t type;

    template <class T>
    void number(const char*, T& value, bool present = true) {
        if (present) value = static_cast<T>(reader_.varint());
    }
    void code(const char* name, std::uint64_t& value, bool present = true) { number(name, value, present); }
    void flag(const char*, bool& value, std::uint64_t bit) { value = type & bit; }
    void streamType(StreamType& value) { value = type & 1 ? StreamType::Uni : StreamType::Bidi; }
    // The bytes are copied, so the frame does not depend on the packet's buffer afterwards.
    void data(ByteCount, Bytes& bytes, bool hasLength) {
        ByteView view = hasLength ? reader_.bytes(reader_.varint()) : reader_.rest();
        bytes.assign(view.begin(), view.end());
    }
    void token(const char*, Bytes& bytes) { data(0, bytes, true); }
    void text(const char*, std::string& text) {
        text = coding::printable(platform::textOf(reader_.bytes(reader_.varint())));
    }
    void resetToken(const char* name, StatelessResetToken& token) { array(name, token); }
    template <std::size_t N>
    void array(const char*, std::array<std::uint8_t, N>& value) {
        ByteView bytes = reader_.bytes(N);
        // Copies what came, not N bytes, so a view cut short by a failed read is not overrun.
        std::copy(bytes.begin(), bytes.end(), value.begin());
    }
    void connectionID(const char*, ConnectionID& id) {
        // This length is a single byte, not a varint. An ID is built only if both rules hold, so
        // ConnectionID does not see a length out of range.
        std::size_t length = reader_.byte();
        check(length != 0, [] { return "invalid zero-length connection ID"; });
        check(length <= maxConnectionIDLen, [] { return "invalid Connection ID length"; });
        if (!reader_.error()) id = ConnectionID(reader_.bytes(length));
    }
    void microseconds(const char*, Duration& duration) { duration = microsecondsFrom(reader_.varint()); }
    // Keeps the first error: in a truncated frame the rules would otherwise fail on values that
    // were never read and hide the real cause. The message is a callable, so its text is made only
    // on failure.
    void check(bool valid, auto&& message) {
        if (!valid && !reader_.error()) reader_.setError(platform::Error(message()));
    }

private:
    Reader& reader_;
};

// Ranges come from the highest down. With largest 100 and length 5 the first is 95 to 100; a gap
// of 3 and length 2 then give 95 - 3 - 2 = 90, so 88 to 90, with 91 to 94 missing.
AckFrame readAck(std::uint64_t type, Reader& reader, std::uint8_t exponent) {
    AckFrame frame;
    auto invalid = [&](const char* text) { reader.setError(platform::Error(text)); };
    auto largest = static_cast<PacketNumber>(reader.varint());
    frame.DelayTime = ackDelay(reader.varint(), exponent);
    std::uint64_t moreRanges = reader.varint();
    auto length = static_cast<PacketNumber>(reader.varint());
    if (length > largest) invalid("invalid first ACK range");
    // Added even when invalid, so that back() in the loop has an element; parse throws the frame
    // away in that case.
    frame.AckRanges.push_back({largest - length, largest});
    // The count comes from the peer and may be huge. Stopping at the first error keeps the loop
    // within what the payload really holds.
    for (; moreRanges > 0 && !reader.error(); --moreRanges) {
        auto gap = static_cast<PacketNumber>(reader.varint());
        largest = frame.AckRanges.back().Smallest - gap - 2;
        length = static_cast<PacketNumber>(reader.varint());
        // A gap can reach below packet 0: after a range that starts at 1, a gap of 0 gives -1.
        if (largest < 0 || length > largest) invalid("AckFrame: ACK frame contains invalid ACK ranges");
        frame.AckRanges.push_back({largest - length, largest});
    }
    // Only type 0x03 ends with the three ECN counters, in this order.
    if (type == 0x03)
        for (std::uint64_t* count : {&frame.ECT0, &frame.ECT1, &frame.ECNCE}) *count = reader.varint();
    return frame;
}

template <class F>
F read(std::uint64_t type, Reader& reader) {
    F frame;
    FieldReader io(type, reader);
    fields(io, frame);
    return frame;
}

Frame readLessCommonFrame(std::uint64_t type, Reader& reader) {
    switch (type) {
    case 0x01: return PingFrame{};
    case 0x04:
    case 0x24: return read<ResetStreamFrame>(type, reader);
    case 0x05: return read<StopSendingFrame>(type, reader);
    case 0x06: return read<CryptoFrame>(type, reader);
    case 0x07: return read<NewTokenFrame>(type, reader);
    case 0x10: return read<MaxDataFrame>(type, reader);
    case 0x11: return read<MaxStreamDataFrame>(type, reader);
    case 0x12:
    case 0x13: return read<MaxStreamsFrame>(type, reader);
    case 0x14: return read<DataBlockedFrame>(type, reader);
    case 0x15: return read<StreamDataBlockedFrame>(type, reader);
    case 0x16:
    case 0x17: return read<StreamsBlockedFrame>(type, reader);
    case 0x18: return read<NewConnectionIDFrame>(type, reader);
    case 0x19: return read<RetireConnectionIDFrame>(type, reader);
    case 0x1a: return read<PathChallengeFrame>(type, reader);
    case 0x1b: return read<PathResponseFrame>(type, reader);
    case 0x1c:
    case 0x1d: return read<ConnectionCloseFrame>(type, reader);
    case 0x1e: return HandshakeDoneFrame{};
    case 0x1f: return ImmediateAckFrame{};
    case 0xaf: return read<AckFrequencyFrame>(type, reader);
    // The PingFrame merely fills the return value; the error set before it makes parse discard it.
    default: reader.setError(platform::Error(unknownFrameType)); return PingFrame{};
    }
}

// Type 0 stands for no frame, as when the type itself could not be read.
std::unexpected<platform::Error> malformed(std::string message, std::uint64_t type = 0) {
    return fail(transportError(TransportErrorCode::FRAME_ENCODING_ERROR, std::move(message), type));
}

/// Moves `payload` on past the fields that `readFields` takes.
template <class ReadFields>
Result<std::invoke_result_t<ReadFields, std::uint64_t, Reader&>> parse(std::uint64_t type, ByteView& payload,
                                                                       ReadFields readFields) {
    // Works on a Reader of its own, so payload stays where it was if the frame is malformed.
    Reader reader(payload);
    auto frame = readFields(type, reader);
    if (auto& error = reader.error()) {
        // Where inside a field the data ended makes no difference here.
        return malformed(error->is(ErrUnexpectedEOF) ? ErrEOF.text() : error->text(), type);
    }
    payload = payload.subspan(reader.consumed());
    return frame;
}

} // namespace

// Extension types count as known only while their extension is on; otherwise they fail like 0x21,
// which nobody defines here.
bool FrameParser::isKnown(std::uint64_t type) const {
    if (type == 0x30 || type == 0x31) return extensions_.datagrams;
    if (type == 0x24) return extensions_.resetStreamAt;
    if (type == 0x1f || type == 0xaf) return extensions_.ackFrequency;
    return type <= 0x1e;
}

Result<std::optional<Frame>> FrameParser::Parse(ByteView& payload, EncryptionLevel level) const {
    auto type = ParseType(payload, level);
    if (!type) {
        // The plain ErrEOF means that nothing but padding was left, the normal end of a packet. A
        // type cut off in the middle arrives as FRAME_ENCODING_ERROR and does fail.
        if (type.error().is(ErrEOF)) return std::nullopt;
        return fail(type.error());
    }
    // Brings the different result types of the parsers to the one that Parse returns.
    auto any = [](auto frame) -> Result<std::optional<Frame>> {
        if (!frame) return fail(frame.error());
        return std::optional<Frame>(std::move(*frame));
    };
    if (*type >= 0x08 && *type <= 0x0f) return any(ParseStreamFrame(*type, payload));
    if (*type == 0x02 || *type == 0x03) return any(ParseAckFrame(*type, payload, level));
    if (*type == 0x30 || *type == 0x31) return any(ParseDatagramFrame(*type, payload));
    return any(ParseLessCommonFrame(*type, payload));
}

Result<std::uint64_t> FrameParser::ParseType(ByteView& payload, EncryptionLevel level) const {
    std::uint64_t type = 0; // padding
    // Each padding frame is just its type 0, so the loop drops them until another type or the end
    // comes. The bytes of the type found are gone from payload even if it is refused below.
    while (type == 0) {
        if (payload.empty()) return fail(ErrEOF);
        auto parsed = quicvarint::Parse(payload);
        if (!parsed) return malformed(parsed.error().text());
        type = parsed->value;
        payload = payload.subspan(parsed->length);
    }
    if (!isKnown(type)) return malformed(unknownFrameType, type);
    if (!isAllowed(type, level))
        return malformed(fmt::format("{} not allowed at encryption level {}", type, String(level)), type);
    return type;
}

Result<StreamFrame> FrameParser::ParseStreamFrame(std::uint64_t type, ByteView& payload) const {
    return parse(type, payload, read<StreamFrame>);
}

Result<AckFrame> FrameParser::ParseAckFrame(std::uint64_t type, ByteView& payload, EncryptionLevel level) const {
    // The exponent held here applies to 1-RTT alone; during the handshake the peer's parameters
    // are not settled yet, so the default counts.
    const std::uint8_t exponent = level == EncryptionLevel::OneRTT ? ackDelayExponent_ : defaultAckDelayExponent;
    return parse(type, payload, [&](std::uint64_t t, Reader& reader) { return readAck(t, reader, exponent); });
}

Result<DatagramFrame> FrameParser::ParseDatagramFrame(std::uint64_t type, ByteView& payload) const {
    return parse(type, payload, read<DatagramFrame>);
}

// STREAM, ACK and DATAGRAM types have no case in the switch and would fail here as unknown, so
// Parse sorts them out beforehand.
Result<Frame> FrameParser::ParseLessCommonFrame(std::uint64_t type, ByteView& payload) const {
    return parse(type, payload, readLessCommonFrame);
}

} // namespace engine::quic
