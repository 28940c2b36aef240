#pragma once
// What an HTTP/3 connection can tell a recorder; see engine/quic/wire/Trace.h.

#include "engine/quic/wire/Trace.h"
#include "platform/http/Headers.h"

#include <map>
#include <span>

namespace engine::http3 {

using Field = platform::http::Headers::Field;

namespace trace {

using quic::trace::RawInfo;

struct DataFrame {};
struct HeadersFrame {
    std::vector<Field> HeaderFields;
};
struct SettingsFrame {
    std::int64_t MaxFieldSectionSize = -1; // -1: absent
    std::optional<bool> Datagram;
    std::optional<bool> ExtendedConnect;
    std::map<std::uint64_t, std::uint64_t> Other; // by identifier
};
struct GoAwayFrame {
    quic::StreamID StreamID;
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

inline RawInfo rawInfo(std::uint64_t length, std::uint64_t payloadLength = 0) {
    return {static_cast<quic::ByteCount>(length), static_cast<quic::ByteCount>(payloadLength)};
}

} // namespace trace

/// The HTTP/3 recorder of a connection's trace, for all who work on the connection, from any thread. It is closed when
/// the last of them has let go. Null when nobody listens.
std::shared_ptr<quic::Recorder> newRecorder(quic::Trace* trace);

/// Records an event; without a recorder it isn't even built.
template <class Build>
void recordEvent(const std::shared_ptr<quic::Recorder>& recorder, Build&& build) {
    if (recorder) recorder->RecordEvent(build());
}

/// A HEADERS frame that was understood, or made.
void qlogParsedHeadersFrame(const std::shared_ptr<quic::Recorder>& recorder, quic::StreamID streamID,
                            trace::RawInfo raw, std::span<const Field> fields);
void qlogCreatedHeadersFrame(const std::shared_ptr<quic::Recorder>& recorder, quic::StreamID streamID,
                             trace::RawInfo raw, std::span<const Field> fields);

} // namespace engine::http3
