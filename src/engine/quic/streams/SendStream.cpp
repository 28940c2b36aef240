/*
 * Buffers what the application writes and cuts it into STREAM frames, lost ones before new data.
 * data_ holds the bytes, of which the first taken_ are already in frames; writeOffset_ is the
 * stream offset of the next new byte. Each frame handed out counts in numOutstandingFrames_ until
 * it is acknowledged or lost. A reset drops the data and leaves only RESET_STREAM to be delivered.
 * The half completes when nothing is buffered, queued or outstanding and either the FIN was sent
 * or the application knows of the reset.
 */
#include "engine/quic/streams/SendStream.h"

namespace engine::quic {

// MARK: for the application

Result<> SendStream::Write(ByteView data) {
    if (resetErr_) {
        // Copied first, as checkCompleted may make the connection drop this stream.
        const platform::Error error = *resetErr_;
        cancellationFlagged_ = true;
        checkCompleted();
        return fail(error);
    }
    if (shutdownErr_) return fail(*shutdownErr_);
    if (finishedWriting_) return fail(fmt::format("write on closed stream {}", streamID_));
    if (data.empty()) return {};
    // What has left is given up once it is the larger part: a stream that always has something to send must not grow.
    if (taken_ > data_.size() / 2) {
        // With 600 of 1000 bytes taken, the 400 left move to the front; with 500 taken, nothing
        // moves yet.
        data_.erase(data_.begin(), data_.begin() + static_cast<std::ptrdiff_t>(taken_));
        taken_ = 0;
    }
    append(data_, data);
    sender_.onHasStreamData(streamID_);
    return {};
}

ByteCount SendStream::Withdraw(ByteCount offset) {
    // With writeOffset_ 100 and 50 bytes unsent, offset 120 keeps 20 and returns 120. Offset 80
    // keeps none and returns 100, since bytes in packets can't be taken back.
    const ByteCount kept = std::clamp<ByteCount>(offset - writeOffset_, 0, Unsent());
    data_.resize(taken_ + static_cast<std::size_t>(kept));
    return writeOffset_ + kept;
}

Result<> SendStream::Close() {
    if (shutdownErr_ || finishedWriting_) return {};
    // Set on a reset stream too: Close then counts as the application having heard of the reset.
    finishedWriting_ = true;
    if (resetErr_) {
        cancellationFlagged_ = true;
        checkCompleted();
        return fail(fmt::format("close called for canceled stream {}", streamID_));
    }
    sender_.onHasStreamData(streamID_); // for the FIN
    endContext(platform::ErrCanceled);
    return {};
}

void SendStream::CancelWrite(StreamErrorCode code) {
    if (shutdownErr_ || completed_) return;
    cancellationFlagged_ = true;
    if (resetErr_)
        checkCompleted();
    else
        reset(code, false);
}

void SendStream::reset(StreamErrorCode code, bool remote) {
    resetErr_ = asError(StreamError{.StreamID = streamID_, .ErrorCode = code, .Remote = remote});
    // Acknowledgements and losses of earlier STREAM frames are ignored from here on; only
    // RESET_STREAM counts.
    numOutstandingFrames_ = 0;
    forgetData();
    queuedResetStreamFrame_ = ResetStreamFrame{.StreamID = streamID_, .ErrorCode = code, .FinalSize = writeOffset_};
    sender_.onHasStreamControlFrame(streamID_);
    endContext(*resetErr_);
}

platform::Context SendStream::Context(const platform::Context& connection) {
    if (!context_) {
        context_ = connection.withCancel();
        // Nobody else holds this context yet, so it can be cancelled here rather than through the
        // sender.
        if (endOfWriting_) context_->cancel(*endOfWriting_);
    }
    return *context_;
}

void SendStream::endContext(const platform::Error& cause) {
    if (!endOfWriting_) endOfWriting_ = cause;
    if (context_) sender_.onContextEnded(*context_, cause);
}

void SendStream::forgetData() {
    data_.clear();
    taken_ = 0;
    retransmissionQueue_.clear();
}

// MARK: frames

SendStream::Popped SendStream::popStreamFrame(ByteCount maxBytes) {
    Popped popped;
    if (shutdownErr_ || resetErr_) return popped;
    std::optional<StreamFrame> frame;
    if (!retransmissionQueue_.empty()) {
        frame = popRetransmission(maxBytes);
        // Stays true even after the last lost frame: new data or a FIN may wait, and the next call
        // finds out.
        popped.more = true;
    } else {
        frame = popNewData(maxBytes, popped);
    }
    if (frame) {
        ++numOutstandingFrames_;
        popped.frame = SentFrame{std::move(*frame), &sender_.streamFrameHandler()};
    }
    return popped;
}

/// The peer's windows don't matter: these bytes were counted when they were first sent.
std::optional<StreamFrame> SendStream::popRetransmission(ByteCount maxBytes) {
    auto split = MaybeSplitOffFrame(retransmissionQueue_.front(), maxBytes);
    // What was not cut off remains at the front of the queue.
    if (split.needed) return std::move(split.first);
    StreamFrame whole = std::move(retransmissionQueue_.front());
    retransmissionQueue_.pop_front();
    return whole;
}

std::optional<StreamFrame> SendStream::popNewData(ByteCount maxBytes, Popped& popped) {
    StreamFrame frame{.StreamID = streamID_, .Offset = writeOffset_, .DataLenPresent = true};
    if (Unsent() == 0) {
        // A FIN without data needs no window, and goes out once.
        if (!finishedWriting_ || finSent_) return std::nullopt;
        frame.Fin = finSent_ = true;
        return frame;
    }

    popped.more = true;
    const ByteCount window = flowController_.SendWindowSize();
    // With room for 1000 bytes, a window of 300 and 800 unsent, the frame carries 300. The window
    // is then used up, and the peer may be told that we are blocked.
    const ByteCount length = std::min({frame.MaxDataLen(maxBytes), window, Unsent()});
    if (length == 0) return std::nullopt;
    const auto start = data_.begin() + static_cast<std::ptrdiff_t>(taken_);
    frame.Data.assign(start, start + length);
    taken_ += static_cast<std::size_t>(length);
    writeOffset_ += length;
    flowController_.AddBytesSent(length);
    if (length == window && flowController_.IsNewlyBlocked())
        popped.blocked = StreamDataBlockedFrame{.StreamID = streamID_, .MaximumStreamData = writeOffset_};
    if (Unsent() == 0) {
        data_.clear();
        taken_ = 0;
        popped.more = false;
        // If Close came before the last bytes left, they carry the FIN; otherwise it follows in an
        // empty frame.
        frame.Fin = finSent_ = finishedWriting_;
    }
    return frame;
}

StreamControlFrame SendStream::getControlFrame() {
    if (!queuedResetStreamFrame_) return {};
    ++numOutstandingFrames_;
    return {SentFrame{*std::exchange(queuedResetStreamFrame_, std::nullopt), &sender_.streamFrameHandler()}};
}

// MARK: news from the peer

void SendStream::handleStopSendingFrame(const StopSendingFrame& frame) {
    // cancellationFlagged_ stays as it is: after the peer's STOP_SENDING, the half waits until
    // Write, Close or CancelWrite has shown the application the reset.
    if (!shutdownErr_ && !resetErr_ && !completed_) reset(frame.ErrorCode, true);
}

void SendStream::updateSendWindow(ByteCount limit) {
    if (flowController_.UpdateSendWindow(limit) && Unsent() > 0) sender_.onHasStreamData(streamID_);
}

void SendStream::closeForShutdown(const platform::Error& error) {
    // After Close, what was written is kept, and popStreamFrame can still hand it out.
    if (shutdownErr_ || finishedWriting_) return;
    shutdownErr_ = error;
    forgetData();
    endContext(error);
}

void SendStream::onAcked(const StreamFrame&) {
    // reset() has set the count to zero; going on would make it negative.
    if (resetErr_) return; // these frames don't count any more
    --numOutstandingFrames_;
    checkCompleted();
}

void SendStream::onLost(StreamFrame&& frame) {
    if (resetErr_) return;
    --numOutstandingFrames_;
    frame.DataLenPresent = true;
    retransmissionQueue_.push_back(std::move(frame));
    sender_.onHasStreamData(streamID_);
}

void SendStream::onAcked(const ResetStreamFrame&) {
    --numOutstandingFrames_;
    checkCompleted();
}

void SendStream::onLost(ResetStreamFrame&& frame) {
    --numOutstandingFrames_;
    // Goes out again unchanged, with the same final size.
    queuedResetStreamFrame_ = std::move(frame);
    sender_.onHasStreamControlFrame(streamID_);
}

void SendStream::checkCompleted() {
    if (completed_ || Unsent() > 0 || numOutstandingFrames_ > 0 || !retransmissionQueue_.empty() ||
        queuedResetStreamFrame_)
        return;
    // Being here means that nothing is left to send or to be acknowledged.
    completed_ = finSent_ || (resetErr_ && (cancellationFlagged_ || finishedWriting_));
    if (completed_) sender_.onStreamHalfCompleted(streamID_);
}

} // namespace engine::quic
