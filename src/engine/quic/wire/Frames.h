#pragma once
// The frames that a packet's payload is made of: one record per frame, its size, its bytes and its debug
// line. FrameParser.h reads them.

#include "engine/quic/wire/Logger.h"
#include "engine/quic/wire/Varint.h"

#include <variant>

namespace engine::quic {

struct PingFrame {};

/// Packet numbers Smallest to Largest, both included.
struct AckRange {
    PacketNumber Smallest = 0;
    PacketNumber Largest = 0;
    friend bool operator==(const AckRange&, const AckRange&) = default;
};

struct AckFrame {
    std::vector<AckRange> AckRanges; // from the highest down; at least one
    Duration DelayTime{};
    std::uint64_t ECT0 = 0, ECT1 = 0, ECNCE = 0;

    PacketNumber LargestAcked() const { return AckRanges.front().Largest; }
    PacketNumber LowestAcked() const { return AckRanges.back().Smallest; }
    bool HasMissingRanges() const { return AckRanges.size() > 1; }
    bool AcksPacket(PacketNumber) const;

    /// How many of the ranges fit into `size` bytes, at least 1. A packer cuts the list to it.
    std::size_t NumEncodableAckRanges(ByteCount size) const;
};

struct ResetStreamFrame {
    quic::StreamID StreamID = 0;
    StreamErrorCode ErrorCode = 0;
    ByteCount FinalSize = 0;
    ByteCount ReliableSize = 0; // above 0: sent as RESET_STREAM_AT
};

struct StopSendingFrame {
    quic::StreamID StreamID = 0;
    StreamErrorCode ErrorCode = 0;
};

struct CryptoFrame {
    ByteCount Offset = 0;
    Bytes Data;

    /// How much data a frame at this offset may carry to fit into `size` bytes.
    ByteCount MaxDataLen(ByteCount size) const;
};

struct NewTokenFrame {
    Bytes Token;
};

struct StreamFrame {
    quic::StreamID StreamID = 0;
    ByteCount Offset = 0;
    Bytes Data;
    bool Fin = false;
    bool DataLenPresent = false; // without it the frame fills the rest of its packet

    ByteCount DataLen() const { return static_cast<ByteCount>(Data.size()); }
    ByteCount MaxDataLen(ByteCount size) const;
};

struct MaxDataFrame {
    ByteCount MaximumData = 0;
};
struct MaxStreamDataFrame {
    quic::StreamID StreamID = 0;
    ByteCount MaximumStreamData = 0;
};
struct MaxStreamsFrame {
    StreamType Type = StreamType::Bidi;
    StreamNum MaxStreamNum = 0;
};
struct DataBlockedFrame {
    ByteCount MaximumData = 0;
};
struct StreamDataBlockedFrame {
    quic::StreamID StreamID = 0;
    ByteCount MaximumStreamData = 0;
};
struct StreamsBlockedFrame {
    StreamType Type = StreamType::Bidi;
    StreamNum StreamLimit = 0;
};

struct NewConnectionIDFrame {
    std::uint64_t SequenceNumber = 0;
    std::uint64_t RetirePriorTo = 0;
    quic::ConnectionID ConnectionID;
    quic::StatelessResetToken StatelessResetToken{};
};
struct RetireConnectionIDFrame {
    std::uint64_t SequenceNumber = 0;
};

struct PathChallengeFrame {
    std::array<std::uint8_t, 8> Data{};
};
struct PathResponseFrame {
    std::array<std::uint8_t, 8> Data{};
};

struct ConnectionCloseFrame {
    bool IsApplicationError = false;
    std::uint64_t ErrorCode = 0;
    std::uint64_t FrameType = 0; // not for application errors
    std::string ReasonPhrase;
};

struct HandshakeDoneFrame {};
struct ImmediateAckFrame {};

struct DatagramFrame {
    bool DataLenPresent = false;
    Bytes Data;

    ByteCount MaxDataLen(ByteCount size) const;
};

struct AckFrequencyFrame {
    std::uint64_t SequenceNumber = 0;
    std::uint64_t AckElicitingThreshold = 0;
    Duration RequestMaxAckDelay{};
    std::uint64_t ReorderingThreshold = 0;
};

using Frame = std::variant<PingFrame, AckFrame, ResetStreamFrame, StopSendingFrame, CryptoFrame, NewTokenFrame,
                           StreamFrame, MaxDataFrame, MaxStreamDataFrame, MaxStreamsFrame, DataBlockedFrame,
                           StreamDataBlockedFrame, StreamsBlockedFrame, NewConnectionIDFrame, RetireConnectionIDFrame,
                           PathChallengeFrame, PathResponseFrame, ConnectionCloseFrame, HandshakeDoneFrame,
                           ImmediateAckFrame, DatagramFrame, AckFrequencyFrame>;

/// Appends the frame, type included. Fails when the record can't be written.
Result<> Append(Bytes& buffer, const Frame&);
Result<> Append(Bytes& buffer, const AckFrame&);
Result<> Append(Bytes& buffer, const CryptoFrame&);
Result<> Append(Bytes& buffer, const StreamFrame&);

/// The bytes that Append will write.
ByteCount Length(const Frame&);
ByteCount Length(const AckFrame&);
ByteCount Length(const CryptoFrame&);
ByteCount Length(const StreamFrame&);

/// Must the receiver acknowledge a packet with this frame?
inline bool isAckEliciting(const Frame& frame) {
    return !std::holds_alternative<AckFrame>(frame) && !std::holds_alternative<ConnectionCloseFrame>(frame);
}

/// What fits of a frame into a packet: `first` is to be sent now, and the frame it was taken from keeps the
/// rest. `needed` is false when the whole frame fits; `first` is missing when not even one byte does.
template <class F>
struct Split {
    bool needed = false;
    std::optional<F> first;
};
Split<CryptoFrame> MaybeSplitOffFrame(CryptoFrame&, ByteCount size);
Split<StreamFrame> MaybeSplitOffFrame(StreamFrame&, ByteCount size);

/// For debug lines; tokens appear as their length.
std::string String(const Frame&);
void LogFrame(const Logger&, const Frame&, bool sent);

/// Put a frame into a packet and hears what became of it. Called on the connection's thread; a handler
/// outlives the connection's recovery state.
class FrameHandler {
public:
    virtual ~FrameHandler() = default;
    virtual void OnAcked(const Frame&) = 0;
    /// The frame has to be sent again, if it still matters.
    virtual void OnLost(Frame&&) = 0;
};

/// A frame of a packet that was sent; `handler` may be null.
struct SentFrame {
    quic::Frame frame;
    FrameHandler* handler = nullptr;
};

} // namespace engine::quic
