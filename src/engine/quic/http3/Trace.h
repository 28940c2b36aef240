#pragma once
// What an HTTP/3 connection can tell a recorder; see engine/quic/wire/Trace.h.

#include "engine/quic/http3/Frames.h"
#include "engine/quic/http3/Qpack.h"
#include "engine/quic/wire/Trace.h"

namespace engine::http3 {

namespace trace {

using quic::trace::RawInfo;

struct HeadersFrame {
    std::vector<Field> HeaderFields;
};
struct CancelPushFrame {};
struct PushPromiseFrame {};
struct MaxPushIDFrame {};
struct ReservedFrame {
    std::uint64_t Type;
};
struct UnknownFrame {
    std::uint64_t Type;
};
using Frame = std::variant<DataFrame, HeadersFrame, SettingsFrame, GoAwayFrame, CancelPushFrame, PushPromiseFrame,
                           MaxPushIDFrame, ReservedFrame, UnknownFrame>;

struct FrameParsed {
    quic::StreamID StreamID;
    RawInfo Raw;
    trace::Frame Frame;
    std::string_view Name() const { return "http3:frame_parsed"; }
};
struct FrameCreated {
    quic::StreamID StreamID;
    RawInfo Raw;
    trace::Frame Frame;
    std::string_view Name() const { return "http3:frame_created"; }
};
struct DatagramCreated {
    std::uint64_t QuarterStreamID;
    RawInfo Raw;
    std::string_view Name() const { return "http3:datagram_created"; }
};
struct DatagramParsed {
    std::uint64_t QuarterStreamID;
    RawInfo Raw;
    std::string_view Name() const { return "http3:datagram_parsed"; }
};

} // namespace trace

/// Tells a recorder about the frames of one stream and direction. It reads along, so that the client's own parsing has
/// nothing to do with it.
class FrameObserver {
public:
    enum class Direction { Received, Sent };

    /// Does nothing without a recorder, which must outlive it.
    FrameObserver(quic::Recorder* recorder, quic::StreamID streamID, Direction direction)
        : recorder_(recorder), streamID_(streamID), direction_(direction) {}

    void observe(ByteView bytes);

private:
    std::size_t takeFrame(ByteView data);
    void record(std::size_t headerLength, std::uint64_t length, trace::Frame frame);

    quic::Recorder* recorder_;
    quic::StreamID streamID_;
    Direction direction_;
    Bytes pending_;          // the beginning of a frame
    std::uint64_t skip_ = 0; // what is left of one whose content isn't recorded
};

/// The recorder's schema; a trace that doesn't support it gets no events.
inline constexpr std::string_view traceSchema = "urn:ietf:params:qlog:events:http3-12";

} // namespace engine::http3
