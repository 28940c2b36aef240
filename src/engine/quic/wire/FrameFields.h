/*
 * Ties frames to their type numbers and to the ordered list of their fields. typeOf goes from a
 * frame's values to its type, while fields goes the other way when reading and recovers flags from
 * io.type. The order of the calls in a fields body is the order on the wire, so moving a line
 * changes the format for both directions. Where a field is optional, typeOf and fields must agree
 * on the bit that announces it. FrameRef accepts a frame constant or not, which lets the same body
 * fill a frame or just look at it.
 */
#pragma once
// The fields of every frame, once: `fields(io, frame)` drives reading, writing, counting and the debug line.
// For Frames.cpp and FrameParser.cpp only. ACK frames are different in all of these and stand apart.
//
// An `io` offers, each with the field's name for the debug line ("" keeps it out):
//   type                                the frame's type; its low bits hold some of the fields
//   number, code(name, value, present)  an integer; a code prints in hexadecimal
//   flag(name, value, bit)              a bit of the type
//   streamType(value)                   the lowest bit of the type
//   data(offset, bytes, hasLength)      stream data, to the end of the packet when there is no length
//   token, text, array, resetToken, connectionID, microseconds
//   check(valid, message)               a rule for what is read

#include "engine/quic/wire/Frames.h"

#include <concepts>

namespace engine::quic {

/// A reference to F, constant or not.
template <class T, class F>
concept FrameRef = std::same_as<std::remove_const_t<T>, F>;

inline std::uint64_t typeOf(const PingFrame&) { return 0x01; }
// A reliable size of 0 is not sent at all: the frame then takes the plain form 0x04.
inline std::uint64_t typeOf(const ResetStreamFrame& f) { return f.ReliableSize > 0 ? 0x24 : 0x04; }
inline std::uint64_t typeOf(const StopSendingFrame&) { return 0x05; }
inline std::uint64_t typeOf(const CryptoFrame&) { return 0x06; }
inline std::uint64_t typeOf(const NewTokenFrame&) { return 0x07; }
// Data at offset 1000 with a length and no Fin gives 0x08 + 0x04 + 0x02 = 0x0e. At offset 0 the
// bit 0x04 stays clear and the offset is left off the wire.
inline std::uint64_t typeOf(const StreamFrame& f) {
    return 0x08u | (f.Offset > 0 ? 0x04u : 0u) | (f.DataLenPresent ? 0x02u : 0u) | (f.Fin ? 0x01u : 0u);
}
inline std::uint64_t typeOf(const MaxDataFrame&) { return 0x10; }
inline std::uint64_t typeOf(const MaxStreamDataFrame&) { return 0x11; }
// The low bit carries the stream type, which streamCount takes back through io.streamType; the
// same holds for 0x16 and 0x17 below.
inline std::uint64_t typeOf(const MaxStreamsFrame& f) { return f.Type == StreamType::Bidi ? 0x12 : 0x13; }
inline std::uint64_t typeOf(const DataBlockedFrame&) { return 0x14; }
inline std::uint64_t typeOf(const StreamDataBlockedFrame&) { return 0x15; }
inline std::uint64_t typeOf(const StreamsBlockedFrame& f) { return f.Type == StreamType::Bidi ? 0x16 : 0x17; }
inline std::uint64_t typeOf(const NewConnectionIDFrame&) { return 0x18; }
inline std::uint64_t typeOf(const RetireConnectionIDFrame&) { return 0x19; }
inline std::uint64_t typeOf(const PathChallengeFrame&) { return 0x1a; }
inline std::uint64_t typeOf(const PathResponseFrame&) { return 0x1b; }
// 0x1d is the application's close and has no frame type field; 0x1c is the transport's and has
// one.
inline std::uint64_t typeOf(const ConnectionCloseFrame& f) { return f.IsApplicationError ? 0x1d : 0x1c; }
inline std::uint64_t typeOf(const HandshakeDoneFrame&) { return 0x1e; }
inline std::uint64_t typeOf(const ImmediateAckFrame&) { return 0x1f; }
inline std::uint64_t typeOf(const DatagramFrame& f) { return f.DataLenPresent ? 0x31 : 0x30; }
inline std::uint64_t typeOf(const AckFrequencyFrame&) { return 0xaf; }

template <class IO>
void fields(IO&, FrameRef<PingFrame> auto&) {}

template <class IO>
void fields(IO& io, FrameRef<ResetStreamFrame> auto& f) {
    io.number("StreamID", f.StreamID);
    io.code("ErrorCode", f.ErrorCode);
    io.number("FinalSize", f.FinalSize);
    // Only 0x24 has this field; for 0x04 a reader leaves the value as it was.
    io.number("", f.ReliableSize, io.type == 0x24);
    // Compares two fields, so it has to come after both: a final size of 5 with a reliable size of
    // 10 is refused.
    io.check(f.ReliableSize <= f.FinalSize, [&] {
        return fmt::format("RESET_STREAM_AT: reliable size can't be larger than final size ({} vs {})", f.ReliableSize,
                           f.FinalSize);
    });
}

template <class IO>
void fields(IO& io, FrameRef<StopSendingFrame> auto& f) {
    io.number("StreamID", f.StreamID);
    io.code("ErrorCode", f.ErrorCode);
}

template <class IO>
void fields(IO& io, FrameRef<CryptoFrame> auto& f) {
    io.number("Offset", f.Offset);
    // The length is always there, so other frames can follow in the packet.
    io.data(f.Offset, f.Data, true);
}

template <class IO>
void fields(IO& io, FrameRef<NewTokenFrame> auto& f) {
    io.token("Token", f.Token);
    io.check(!f.Token.empty(), [] { return "token must not be empty"; });
}

template <class IO>
void fields(IO& io, FrameRef<StreamFrame> auto& f) {
    io.number("StreamID", f.StreamID);
    // The flags live in the type and take no bytes of their own, so they can stand between two
    // numbers. DataLenPresent must be set before io.data asks for it.
    io.flag("Fin", f.Fin, 0x01);
    io.flag("", f.DataLenPresent, 0x02);
    // Without the bit 0x04 nothing is read and the offset keeps its initial value.
    io.number("Offset", f.Offset, io.type & 0x04);
    io.data(f.Offset, f.Data, f.DataLenPresent);
    io.check(f.DataLen() <= maxPacketBufferSize, [] { return ErrEOF.text(); }); // no packet holds more
    // The limit holds for the end of the data, not just for its start: an offset within the range
    // can still fail through the bytes that follow it.
    io.check(f.Offset + f.DataLen() <= maxByteCount, [] { return "stream data overflows maximum offset"; });
}

template <class IO>
void fields(IO& io, FrameRef<MaxDataFrame> auto& f) {
    io.number("MaximumData", f.MaximumData);
}

template <class IO>
void fields(IO& io, FrameRef<MaxStreamDataFrame> auto& f) {
    io.number("StreamID", f.StreamID);
    io.number("MaximumStreamData", f.MaximumStreamData);
}

// Shared by the two frames that carry a number of streams. Stream IDs grow by four from one stream
// of a kind to the next, so too large a count would stand for IDs that no varint can hold.
template <class IO>
void streamCount(IO& io, const char* name, auto& type, auto& count) {
    io.streamType(type);
    io.number(name, count);
    io.check(count <= maxStreamCount, [&] { return fmt::format("{} exceeds the maximum stream count", count); });
}
template <class IO>
void fields(IO& io, FrameRef<MaxStreamsFrame> auto& f) {
    streamCount(io, "MaxStreamNum", f.Type, f.MaxStreamNum);
}
template <class IO>
void fields(IO& io, FrameRef<StreamsBlockedFrame> auto& f) {
    streamCount(io, "MaxStreams", f.Type, f.StreamLimit);
}

template <class IO>
void fields(IO& io, FrameRef<DataBlockedFrame> auto& f) {
    io.number("MaximumData", f.MaximumData);
}

template <class IO>
void fields(IO& io, FrameRef<StreamDataBlockedFrame> auto& f) {
    io.number("StreamID", f.StreamID);
    io.number("MaximumStreamData", f.MaximumStreamData);
}

template <class IO>
void fields(IO& io, FrameRef<NewConnectionIDFrame> auto& f) {
    io.number("SequenceNumber", f.SequenceNumber);
    io.number("RetirePriorTo", f.RetirePriorTo);
    // The frame may retire the IDs before its own, but not the one it brings: sequence number 3
    // allows a value up to 3, and 4 is refused. Standing here, the rule is reported ahead of a bad
    // connection ID.
    io.check(f.RetirePriorTo <= f.SequenceNumber, [&] {
        return fmt::format("Retire Prior To value ({}) larger than Sequence Number ({})", f.RetirePriorTo,
                           f.SequenceNumber);
    });
    io.connectionID("ConnectionID", f.ConnectionID);
    io.resetToken("StatelessResetToken", f.StatelessResetToken);
}

template <class IO>
void fields(IO& io, FrameRef<RetireConnectionIDFrame> auto& f) {
    io.number("SequenceNumber", f.SequenceNumber);
}

// The array has a fixed size, so no length precedes it; the response has the same layout.
template <class IO>
void fields(IO& io, FrameRef<PathChallengeFrame> auto& f) {
    io.array("Data", f.Data);
}
template <class IO>
void fields(IO& io, FrameRef<PathResponseFrame> auto& f) {
    io.array("Data", f.Data);
}

template <class IO>
void fields(IO& io, FrameRef<ConnectionCloseFrame> auto& f) {
    // Has to be first: whether FrameType follows the error code depends on this flag.
    io.flag("IsApplicationError", f.IsApplicationError, 0x01);
    io.code("ErrorCode", f.ErrorCode);
    io.code("FrameType", f.FrameType, !f.IsApplicationError);
    io.text("ReasonPhrase", f.ReasonPhrase);
}

template <class IO>
void fields(IO&, FrameRef<HandshakeDoneFrame> auto&) {}
template <class IO>
void fields(IO&, FrameRef<ImmediateAckFrame> auto&) {}

template <class IO>
void fields(IO& io, FrameRef<DatagramFrame> auto& f) {
    // Decides how the data ends. A 0x30 frame has no length and takes the rest of the packet, so
    // nothing can follow it; 0x31 can be followed by more frames.
    io.flag("", f.DataLenPresent, 0x01);
    // A datagram has no position in a stream, hence the offset 0.
    io.data(0, f.Data, f.DataLenPresent);
}

template <class IO>
void fields(IO& io, FrameRef<AckFrequencyFrame> auto& f) {
    io.number("SequenceNumber", f.SequenceNumber);
    io.number("AckElicitingThreshold", f.AckElicitingThreshold);
    io.microseconds("RequestMaxAckDelay", f.RequestMaxAckDelay);
    io.number("ReorderingThreshold", f.ReorderingThreshold);
}

} // namespace engine::quic
