#pragma once
// The sending half of a stream. The application writes whole buffers; the connection cuts STREAM frames out of
// them as packets have room, and sends again what was lost. Nothing here waits; used under the connection's lock.

#include "engine/quic/recovery/FlowController.h"
#include "engine/quic/streams/StreamSender.h"

#include <deque>

namespace engine::quic {

class SendStream {
public:
    SendStream(quic::StreamID id, StreamSender& sender, StreamFlowController& flowController)
        : streamID_(id), sender_(sender), flowController_(flowController) {}

    // MARK: for the application

    /// Takes all of `data`; it leaves as the peer's windows allow. Fails on a stream that was reset (with the
    /// StreamError) or closed, and on a closed connection.
    Result<> Write(ByteView data);
    /// How much of what was written is not yet in a packet.
    ByteCount Unsent() const { return static_cast<ByteCount>(data_.size() - taken_); }
    /// Takes back what was written behind `offset` and is not in a packet; returns where the stream now ends.
    ByteCount Withdraw(ByteCount offset);
    /// How much of the whole stream is or was in packets.
    ByteCount Offset() const { return writeOffset_; }
    /// Ends the stream behind what was written.
    Result<> Close();
    /// Resets the stream: what is not yet sent never will be.
    void CancelWrite(StreamErrorCode);
    /// Why writing is over: our own or the peer's cancellation, or the end of the connection.
    const std::optional<platform::Error>& Error() const { return resetErr_ ? resetErr_ : shutdownErr_; }
    /// Ends, once the lock is released, when writing is over; plainly after Close, otherwise with Error(). `connection`
    /// is its parent.
    platform::Context Context(const platform::Context& connection);
    /// Nothing more will be written, for whatever reason.
    bool HasEnded() const { return endOfWriting_.has_value(); }

    // MARK: for the connection

    struct Popped {
        std::optional<SentFrame> frame; // a STREAM frame
        std::optional<StreamDataBlockedFrame> blocked;
        bool more = false;
    };
    Popped popStreamFrame(ByteCount maxBytes);
    /// The RESET_STREAM frame, when one waits.
    StreamControlFrame getControlFrame();

    void handleStopSendingFrame(const StopSendingFrame&);
    void updateSendWindow(ByteCount limit);
    void closeForShutdown(const platform::Error&);

    void onAcked(const StreamFrame&);
    void onLost(StreamFrame&&);
    void onAcked(const ResetStreamFrame&);
    void onLost(ResetStreamFrame&&);

    bool isCompleted() const { return completed_; }

private:
    std::optional<StreamFrame> popRetransmission(ByteCount maxBytes);
    std::optional<StreamFrame> popNewData(ByteCount maxBytes, Popped&);
    void reset(StreamErrorCode, bool remote);
    void forgetData();
    void endContext(const platform::Error& cause);
    void checkCompleted();

    const quic::StreamID streamID_;
    StreamSender& sender_;
    StreamFlowController& flowController_;

    Bytes data_;
    std::size_t taken_ = 0; // of data_, by frames
    ByteCount writeOffset_ = 0;
    std::deque<StreamFrame> retransmissionQueue_;
    std::int64_t numOutstandingFrames_ = 0;

    std::optional<platform::Error> shutdownErr_;
    std::optional<platform::Error> resetErr_;
    std::optional<platform::Context> context_; // once somebody has asked for it
    std::optional<platform::Error> endOfWriting_; // the first reason
    std::optional<ResetStreamFrame> queuedResetStreamFrame_;
    bool finishedWriting_ = false;
    bool finSent_ = false;
    bool cancellationFlagged_ = false; // the application knows of the reset
    bool completed_ = false;
};

} // namespace engine::quic
