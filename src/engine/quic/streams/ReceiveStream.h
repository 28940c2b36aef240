#pragma once
// The receiving half of a stream. Nothing here waits; used under the connection's lock.

#include "engine/quic/recovery/FlowController.h"
#include "engine/quic/streams/FrameSorter.h"
#include "engine/quic/streams/StreamSender.h"

namespace engine::quic {

class ReceiveStream {
public:
    ReceiveStream(quic::StreamID id, StreamSender& sender, StreamFlowController& flowController)
        : streamID_(id), sender_(sender), flowController_(flowController) {}

    // MARK: for the application

    /// How many bytes were copied, and the end that came behind them: ErrEOF for the end of the stream, a
    /// StreamError after a cancellation, or what ended the connection. Neither of them: wait for more.
    struct ReadResult {
        std::size_t count = 0;
        std::optional<platform::Error> error;
    };
    ReadResult Read(std::span<std::uint8_t> buffer);
    /// Gives up reading; the peer is asked to stop sending.
    void CancelRead(StreamErrorCode);
    /// The application has read the end, or given up.
    bool HasEnded() const { return errorRead_ || cancelledLocally_ || closeForShutdownErr_; }

    // MARK: for the connection

    /// Failures end the connection.
    Result<> handleStreamFrame(const StreamFrame&, Time now);
    Result<> handleResetStreamFrame(const ResetStreamFrame&, Time now);
    /// STOP_SENDING and MAX_STREAM_DATA.
    StreamControlFrame getControlFrame(Time now);
    void closeForShutdown(const platform::Error& error) { closeForShutdownErr_ = error; }

    bool isCompleted() const { return completed_; }

private:
    bool isRemoteCancellationEffective() const { return cancelledRemotely_ && readPos_ >= reliableSize_; }
    ReadResult end(std::size_t count, const platform::Error&);
    void dequeueNextPiece();
    void checkCompleted();

    const quic::StreamID streamID_;
    StreamSender& sender_;
    StreamFlowController& flowController_;

    FrameSorter frameQueue_;
    Bytes currentPiece_;
    std::size_t readPosInPiece_ = 0;
    bool currentPieceIsLast_ = false; // the stream ends behind it
    ByteCount readPos_ = 0;
    ByteCount finalOffset_ = maxByteCount; // until it is known

    bool queuedStopSending_ = false;
    bool queuedMaxStreamData_ = false;
    bool errorRead_ = false; // the application knows of the end
    bool cancelledRemotely_ = false;
    bool cancelledLocally_ = false;
    std::optional<platform::Error> cancelErr_;
    std::optional<platform::Error> closeForShutdownErr_;
    ByteCount reliableSize_ = 0; // what is still delivered after a reset
    bool completed_ = false;
};

} // namespace engine::quic
