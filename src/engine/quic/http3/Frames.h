#pragma once
// The HTTP/3 frames that a client handles, and the parser that finds them in a stream's bytes as these arrive.

#include "engine/quic/http3/Errors.h"
#include "engine/quic/wire/Trace.h"
#include "engine/quic/wire/Varint.h"

#include <map>
#include <optional>
#include <variant>

namespace engine::http3 {

using platform::Bytes;
using platform::ByteView;

/// Only the frame's beginning; `Length` bytes of payload follow on the stream.
struct DataFrame {
    std::uint64_t Length = 0;
};
struct HeadersFrame {
    std::uint64_t Length = 0;
    std::size_t headerLen = 0; // of a received one: the bytes before the payload
};

struct SettingsFrame {
    std::int64_t MaxFieldSectionSize = -1; // -1: absent
    bool Datagram = false;
    bool ExtendedConnect = false;
    std::map<std::uint64_t, std::uint64_t> Other; // by identifier
};

struct GoAwayFrame {
    quic::StreamID StreamID = 0;
};

using Frame = std::variant<DataFrame, HeadersFrame, SettingsFrame, GoAwayFrame>;

void Append(Bytes& buffer, const DataFrame&);
void Append(Bytes& buffer, const HeadersFrame&);
void Append(Bytes& buffer, const SettingsFrame&);

/// A frame type that HTTP/2 used and HTTP/3 forbids: the detail of the error that it causes. The connection
/// must be closed with H3_FRAME_UNEXPECTED.
struct ReservedFrameType {
    std::uint64_t Type;
};

class FrameParser {
public:
    /// Tells the recorder, if there is one, of every frame but HEADERS, whose reader knows more.
    explicit FrameParser(quic::StreamID streamID, std::shared_ptr<quic::Recorder> recorder = nullptr)
        : streamID_(streamID), recorder_(std::move(recorder)) {}

    /// Takes bytes from the front of `data` until a frame is complete, or has begun if it is DATA or HEADERS:
    /// their payload is left in `data`, for the caller to take before the next call. Nothing means that all
    /// bytes were used and more are needed. Frames that don't concern a client are skipped.
    Result<std::optional<Frame>> ParseNext(ByteView& data);

    /// How many bytes belong to the current frame for certain, its payload aside if that is left to the caller.
    std::size_t Wanted() const;
    /// False while a frame is incomplete: a stream must not end here.
    bool AtFrameStart() const { return stage_ == Stage::Type && varint_.empty(); }

private:
    enum class Stage { Type, Length, Settings, GoAway, Skip };

    std::optional<std::uint64_t> takeVarint(ByteView& data);
    std::size_t missingOfVarint() const;
    bool takePayload(ByteView& data);
    Result<std::optional<Frame>> beginPayload();

    const quic::StreamID streamID_;
    const std::shared_ptr<quic::Recorder> recorder_;

    Stage stage_ = Stage::Type;
    Bytes varint_; // the bytes of an incomplete integer
    std::uint64_t type_ = 0;
    std::uint64_t length_ = 0;
    std::size_t headerLen_ = 0; // bytes of type and length
    Bytes payload_;
};

} // namespace engine::http3
