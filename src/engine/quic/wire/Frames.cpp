/*
 * Turns frame records into their wire form, counts the bytes this takes, cuts frames that are too
 * long and builds their debug lines. Append and Length both end in write, with a buffer or without
 * one, so the code that emits the bytes also counts them. For most frames write and describe run
 * the frame's fields through a visitor, FieldWriter or FieldPrinter; ACK frames are spelled out by
 * hand in both, DATAGRAM frames only in describe. Splitting asks Length whether a cut is needed
 * and MaxDataLen where to make it.
 */
#include "engine/quic/wire/Frames.h"

#include "coding/Text.h"
#include "engine/quic/wire/FrameFields.h"

namespace engine::quic {

namespace {

// With 64 ranges the count on the wire is 63, the largest value that fits a one-byte varint.
// NumEncodableAckRanges relies on this: it adds nothing for a growing count.
constexpr std::size_t maxAckRangesWritten = 64;

/// Writes fields, or only counts their bytes when there is no buffer.
class FieldWriter {
public:
    // The type goes out first, so length() includes it before any field arrives.
    FieldWriter(std::uint64_t frameType, Bytes* buffer) : type(frameType), buffer_(buffer) { integer(type); }

    const std::uint64_t type;
    ByteCount length() const { return length_; }

    // A field that is not present takes no bytes at all, not even a zero.
    void number(const char*, auto value, bool present = true) {
        if (present) integer(static_cast<std::uint64_t>(value));
    }
    void code(const char* name, std::uint64_t value, bool present = true) { number(name, value, present); }
    // Flags and the stream direction add no bytes: in QUIC they are bits of the frame type, which
    // the constructor has written.
    void flag(const char*, bool, int) {}
    void streamType(StreamType) {}
    // The offset matters to the printer only. Without a length the data runs to the end of the
    // packet, so nothing may follow such a frame.
    void data(ByteCount, ByteView bytes, bool hasLength) {
        if (hasLength) integer(bytes.size());
        raw(bytes);
    }
    void token(const char*, ByteView bytes) { data(0, bytes, true); }
    void text(const char*, std::string_view text) { data(0, platform::bytesOf(text), true); }
    // No length goes in front of an array or a reset token, as the reader knows their sizes from
    // the frame type.
    void array(const char*, ByteView bytes) { raw(bytes); }
    void resetToken(const char*, ByteView bytes) { raw(bytes); }
    // The length is a plain byte, not a varint: an ID of 8 bytes takes 9.
    void connectionID(const char*, const ConnectionID& id) {
        raw(std::array{static_cast<std::uint8_t>(id.Len())});
        raw(id.Bytes());
    }
    // Rounded down and unscaled, unlike the delay of an ACK frame.
    void microseconds(const char*, Duration duration) {
        integer(static_cast<std::uint64_t>(std::chrono::floor<std::chrono::microseconds>(duration).count()));
    }
    void check(bool, auto&&) {}

    // The length grows with or without a buffer; that is what lets Length share this path with
    // Append.
    void integer(std::uint64_t value) {
        length_ += quicvarint::Len(value);
        if (buffer_) quicvarint::Append(*buffer_, value);
    }

private:
    void raw(ByteView bytes) {
        length_ += static_cast<ByteCount>(bytes.size());
        if (buffer_) append(*buffer_, bytes);
    }

    Bytes* buffer_;
    ByteCount length_ = 0;
};

/// "Name: value, Name: value".
class FieldPrinter {
public:
    const std::uint64_t type = 0;
    std::string line;

    // Presence is ignored here, so a field that the writer leaves out still shows up in the debug
    // line.
    void number(const char* name, auto value, bool = true) { add(name, fmt::format("{}", value)); }
    void code(const char* name, std::uint64_t value, bool = true) { add(name, fmt::format("{:#x}", value)); }
    void flag(const char* name, bool value, int) { add(name, value ? "true" : "false"); }
    void streamType(StreamType value) { add("Type", value == StreamType::Uni ? "uni" : "bidi"); }
    // Prints where the data ends, not where it starts: 20 bytes at offset 100 give "Data length:
    // 20, Offset + Data length: 120".
    void data(ByteCount offset, ByteView bytes, bool) {
        number("Data length", bytes.size());
        number("Offset + Data length", offset + static_cast<ByteCount>(bytes.size()));
    }
    // Who knows a token can use it: no log shows one.
    void token(const char* name, ByteView bytes) { add(name, fmt::format("{} bytes", bytes.size())); }
    void resetToken(const char* name, ByteView bytes) { token(name, bytes); }
    void text(const char* name, const std::string& text) { add(name, text); }
    void array(const char* name, ByteView bytes) { add(name, "0x" + coding::hex(bytes)); }
    void connectionID(const char* name, const ConnectionID& id) { add(name, id.String()); }
    void microseconds(const char* name, Duration duration) { add(name, coding::durationText(duration)); }
    void check(bool, auto&&) {}

private:
    // A field with an empty name stays out of the line.
    void add(std::string_view name, std::string_view value) {
        if (!name.empty()) line += fmt::format("{}{}: {}", line.empty() ? "" : ", ", name, value);
    }
};

// One count above zero is enough for type 0x03; if all three are zero, the frame goes out as 0x02
// without them.
bool hasECNCounts(const AckFrame& frame) { return frame.ECT0 || frame.ECT1 || frame.ECNCE; }

std::uint64_t encodedDelay(const AckFrame& frame) {
    // The shift drops the low bits, so the delay is rounded down twice. It must not be negative,
    // or the cast makes a huge number of it.
    auto microseconds = std::chrono::floor<std::chrono::microseconds>(frame.DelayTime).count();
    return static_cast<std::uint64_t>(microseconds) >> defaultAckDelayExponent;
}

/// The two numbers that place the range after `previous`.
std::pair<std::uint64_t, std::uint64_t> gapAndLength(const AckRange& previous, const AckRange& range) {
    // Ranges 10 to 12 and then 5 to 7 give gap 10 - 7 - 2 = 1, one less than the two missing
    // packets 8 and 9, and length 2. At least one packet must be missing between neighbours,
    // otherwise the gap wraps around to a huge value.
    return {static_cast<std::uint64_t>(previous.Smallest - range.Largest - 2),
            static_cast<std::uint64_t>(range.Largest - range.Smallest)};
}

// Needs at least one range. As they run from the highest down, the cap drops the oldest packets.
// Ranges 10 to 12 and 5 to 7 are written as 12, the delay, 1, 2, 1, 2.
ByteCount write(const AckFrame& frame, Bytes* buffer) {
    FieldWriter writer(hasECNCounts(frame) ? 0x03 : 0x02, buffer);
    std::size_t count = std::min(frame.AckRanges.size(), maxAckRangesWritten);
    writer.integer(static_cast<std::uint64_t>(frame.LargestAcked()));
    writer.integer(encodedDelay(frame));
    // The first range is not counted: the largest number and its length already describe it.
    writer.integer(count - 1);
    writer.integer(static_cast<std::uint64_t>(frame.AckRanges[0].Largest - frame.AckRanges[0].Smallest));
    for (std::size_t i = 1; i < count; ++i) {
        auto [gap, length] = gapAndLength(frame.AckRanges[i - 1], frame.AckRanges[i]);
        writer.integer(gap);
        writer.integer(length);
    }
    if (hasECNCounts(frame))
        for (std::uint64_t marked : {frame.ECT0, frame.ECT1, frame.ECNCE}) writer.integer(marked);
    return writer.length();
}

// AckFrame has its own overload, which wins over this template.
template <class F>
ByteCount write(const F& frame, Bytes* buffer) {
    FieldWriter writer(typeOf(frame), buffer);
    fields(writer, frame);
    return writer.length();
}

/// A field of `size` bytes whose first part, `header`, counts a length field of one byte if it has one.
ByteCount dataLenAfter(ByteCount header, ByteCount size, bool hasLength) {
    // No room for the header and no room for data both come out as 0, which splitOff takes as
    // "nothing fits".
    if (size < header) return 0;
    ByteCount length = size - header;
    // With a header of 5 and a size of 70, 65 bytes are left. A length of that size needs two
    // bytes, so one byte of data gives way and 64 remain.
    return hasLength && quicvarint::Len(static_cast<std::uint64_t>(length)) != 1 ? length - 1 : length;
}

template <class F>
Split<F> splitOff(F& frame, ByteCount size) {
    // Must come first: a frame that fits is left untouched, whatever MaxDataLen would say.
    if (Length(frame) <= size) return {};
    ByteCount length = frame.MaxDataLen(size);
    if (length == 0) return {.needed = true, .first = std::nullopt};
    // The head has to be copied out before the erase, which invalidates `cut`. With 50 bytes at
    // offset 100 and room for 20, `first` gets offset 100 and 20 bytes, and the frame keeps 30
    // bytes at offset 120.
    auto cut = frame.Data.begin() + length;
    F first = frame;
    first.Data.assign(frame.Data.begin(), cut);
    frame.Data.erase(frame.Data.begin(), cut);
    frame.Offset += length;
    return {.needed = true, .first = std::move(first)};
}

// The ranges are listed only if there is more than one; otherwise the largest and lowest number
// say it all.
std::string describe(const AckFrame& frame) {
    std::string text = fmt::format("LargestAcked: {}, LowestAcked: {}, ", frame.LargestAcked(), frame.LowestAcked());
    if (frame.HasMissingRanges()) {
        std::string ranges;
        for (const AckRange& range : frame.AckRanges)
            ranges += fmt::format("{}{{Largest: {}, Smallest: {}}}", ranges.empty() ? "" : ", ", range.Largest,
                                  range.Smallest);
        text += "AckRanges: {" + ranges + "}, ";
    }
    text += "DelayTime: " + coding::durationText(frame.DelayTime);
    if (hasECNCounts(frame)) text += fmt::format(", ECT0: {}, ECT1: {}, CE: {}", frame.ECT0, frame.ECT1, frame.ECNCE);
    return text;
}

template <class F>
std::string describe(const F& frame) {
    FieldPrinter printer;
    fields(printer, frame);
    return printer.line;
}

// Preferred over the template for DATAGRAM frames. It prints the whole payload in hex.
std::string describe(const DatagramFrame& frame) {
    return fmt::format("DataLenPresent: {}, Data: 0x{}", frame.DataLenPresent, coding::hex(frame.Data));
}

const char* nameOf(const Frame& frame) {
    constexpr std::array names{"PingFrame",
                               "AckFrame",
                               "ResetStreamFrame",
                               "StopSendingFrame",
                               "CryptoFrame",
                               "NewTokenFrame",
                               "StreamFrame",
                               "MaxDataFrame",
                               "MaxStreamDataFrame",
                               "MaxStreamsFrame",
                               "DataBlockedFrame",
                               "StreamDataBlockedFrame",
                               "StreamsBlockedFrame",
                               "NewConnectionIDFrame",
                               "RetireConnectionIDFrame",
                               "PathChallengeFrame",
                               "PathResponseFrame",
                               "ConnectionCloseFrame",
                               "HandshakeDoneFrame",
                               "ImmediateAckFrame",
                               "DatagramFrame",
                               "AckFrequencyFrame"};
    // This compares only the number of names. They must also stand in the order of the variant,
    // because index() picks them.
    static_assert(names.size() == std::variant_size_v<Frame>);
    return names[frame.index()];
}

} // namespace

bool AckFrame::AcksPacket(PacketNumber number) const {
    if (number < LowestAcked() || number > LargestAcked()) return false;
    // Finds the first range that starts at or below the number; the check above guarantees that
    // there is one. With ranges 10 to 12 and 5 to 7, number 8 leads to the second, and 8 > 7 means
    // it was not acknowledged.
    auto range = std::partition_point(AckRanges.begin(), AckRanges.end(),
                                      [&](const AckRange& r) { return r.Smallest > number; });
    return number <= range->Largest;
}

std::size_t AckFrame::NumEncodableAckRanges(ByteCount size) const {
    std::size_t count = std::min(AckRanges.size(), maxAckRangesWritten);
    // Measures the frame with its first range only, then adds each further range. The first is
    // never tested against `size`, so the result is 1 even if that doesn't fit.
    AckFrame shortened{{AckRanges.front()}, DelayTime, ECT0, ECT1, ECNCE};
    ByteCount length = Length(shortened);
    for (std::size_t i = 1; i < count; ++i) {
        auto [gap, range] = gapAndLength(AckRanges[i - 1], AckRanges[i]);
        length += quicvarint::Len(gap) + quicvarint::Len(range);
        // Range i is the first that doesn't fit, so i ranges do.
        if (length > size) return i;
    }
    return count;
}

// Type, offset and one byte of length. Offset 0 makes a header of 3; of 100 bytes 96 are left for
// data, as the length then takes two.
ByteCount CryptoFrame::MaxDataLen(ByteCount size) const {
    return dataLenAfter(1 + quicvarint::Len(static_cast<std::uint64_t>(Offset)) + 1, size, true);
}

ByteCount StreamFrame::MaxDataLen(ByteCount size) const {
    ByteCount header = 1 + quicvarint::Len(static_cast<std::uint64_t>(StreamID)) + (DataLenPresent ? 1 : 0);
    // An offset of 0 is not counted, whereas a CRYPTO frame always has the field.
    if (Offset > 0) header += quicvarint::Len(static_cast<std::uint64_t>(Offset));
    return dataLenAfter(header, size, DataLenPresent);
}

ByteCount DatagramFrame::MaxDataLen(ByteCount size) const {
    return dataLenAfter(DataLenPresent ? 2 : 1, size, DataLenPresent);
}

Result<> Append(Bytes& buffer, const AckFrame& frame) {
    write(frame, &buffer);
    return {};
}
Result<> Append(Bytes& buffer, const CryptoFrame& frame) {
    write(frame, &buffer);
    return {};
}
Result<> Append(Bytes& buffer, const StreamFrame& frame) {
    // Tested before anything is written, so the buffer is unchanged on failure. Length makes no
    // such test.
    if (frame.Data.empty() && !frame.Fin) return fail("StreamFrame: attempting to write empty frame without FIN");
    write(frame, &buffer);
    return {};
}
Result<> Append(Bytes& buffer, const Frame& frame) {
    // Goes through the overload above so that the test for empty frames holds here too.
    if (auto* stream = std::get_if<StreamFrame>(&frame)) return Append(buffer, *stream);
    std::visit([&](const auto& f) { write(f, &buffer); }, frame);
    return {};
}

ByteCount Length(const AckFrame& frame) { return write(frame, nullptr); }
ByteCount Length(const CryptoFrame& frame) { return write(frame, nullptr); }
ByteCount Length(const StreamFrame& frame) { return write(frame, nullptr); }
ByteCount Length(const Frame& frame) {
    return std::visit([](const auto& f) { return write(f, nullptr); }, frame);
}

Split<CryptoFrame> MaybeSplitOffFrame(CryptoFrame& frame, ByteCount size) { return splitOff(frame, size); }
Split<StreamFrame> MaybeSplitOffFrame(StreamFrame& frame, ByteCount size) {
    auto split = splitOff(frame, size);
    // The stream ends with the rest, which keeps its Fin; on the first part it would end the
    // stream too early.
    if (split.first) split.first->Fin = false;
    return split;
}

std::string String(const Frame& frame) {
    return fmt::format("&wire.{}{{{}}}", nameOf(frame), std::visit([](const auto& f) { return describe(f); }, frame));
}

void LogFrame(const Logger& logger, const Frame& frame, bool sent) {
    // Asking first avoids building the text, payloads included, when debug output is off.
    if (logger.Debug()) logger.Debugf("\t{} {}", sent ? "->" : "<-", String(frame));
}

} // namespace engine::quic
