/*
 * Turns STREAM and RESET_STREAM frames into bytes that the application reads in order. Arriving
 * data passes flow control, then frameQueue_; Read takes it out piece by piece and tells the flow
 * controller what was consumed. A stream completes once its final size is known and the
 * application has met the end or cancelled, in either order, so each of these paths leads to
 * checkCompleted.
 */
#include "engine/quic/streams/ReceiveStream.h"

namespace engine::quic {

// MARK: for the application

ReceiveStream::ReadResult ReceiveStream::end(std::size_t count, const platform::Error& error) {
    errorRead_ = true;
    checkCompleted();
    return {count, error};
}

ReceiveStream::ReadResult ReceiveStream::Read(std::span<std::uint8_t> buffer) {
    // The last piece is emptied when it has been read, so later reads keep reporting ErrEOF.
    if (currentPieceIsLast_ && currentPiece_.empty()) return end(0, ErrEOF);
    if (cancelledLocally_ || isRemoteCancellationEffective()) return end(0, *cancelErr_);

    std::size_t count = 0;
    while (count < buffer.size() && !isRemoteCancellationEffective()) {
        if (readPosInPiece_ == currentPiece_.size()) dequeueNextPiece();
        // An empty last piece is a lone FIN. With nothing copied yet, it falls through with length
        // 0 and gives ErrEOF below; after some bytes, the next Read reports it.
        if (currentPiece_.empty() && (count > 0 || !currentPieceIsLast_)) break;
        const std::size_t length = std::min(buffer.size() - count, currentPiece_.size() - readPosInPiece_);
        std::copy_n(currentPiece_.begin() + static_cast<std::ptrdiff_t>(readPosInPiece_), length,
                    buffer.begin() + static_cast<std::ptrdiff_t>(count));
        count += length;
        readPosInPiece_ += length;
        readPos_ += static_cast<ByteCount>(length);
        if (flowController_.AddBytesRead(static_cast<ByteCount>(length)).stream) queuedMaxStreamData_ = true;
        if (isRemoteCancellationEffective()) flowController_.Abandon();
        if (readPosInPiece_ == currentPiece_.size() && currentPieceIsLast_) {
            currentPiece_.clear();
            return end(count, ErrEOF);
        }
    }
    // What had arrived outlives the connection.
    if (closeForShutdownErr_ && count == 0) return {0, closeForShutdownErr_};
    if (queuedMaxStreamData_) sender_.onHasStreamControlFrame(streamID_);
    return isRemoteCancellationEffective() ? end(count, *cancelErr_) : ReadResult{count};
}

void ReceiveStream::dequeueNextPiece() {
    currentPiece_ = frameQueue_.PopNext();
    readPosInPiece_ = 0;
    // Checked only when a piece is taken: a FIN that comes after all bytes were read shows up as
    // an empty last piece. After a reset the end is cancelErr_, not ErrEOF.
    currentPieceIsLast_ = frameQueue_.readPosition() >= finalOffset_ && !cancelledRemotely_;
}

void ReceiveStream::CancelRead(StreamErrorCode code) {
    if (cancelledLocally_ || closeForShutdownErr_) return;
    cancelledLocally_ = true;
    // STOP_SENDING is pointless once the peer has reset the stream or its end was read. The first
    // cancellation keeps its error.
    if (!errorRead_ && !cancelledRemotely_) {
        queuedStopSending_ = true;
        cancelErr_ = asError(StreamError{.StreamID = streamID_, .ErrorCode = code});
        sender_.onHasStreamControlFrame(streamID_);
    }
    checkCompleted();
}

// MARK: for the connection

Result<> ReceiveStream::handleStreamFrame(const StreamFrame& frame, Time now) {
    const ByteCount end = frame.Offset + frame.DataLen();
    // Also runs after CancelRead, when the data itself is dropped: the final size is still needed
    // to complete.
    if (auto allowed = flowController_.UpdateHighestReceived(end, frame.Fin, now); !allowed) return allowed;
    if (frame.Fin) finalOffset_ = end;
    if (!cancelledLocally_)
        if (auto pushed = frameQueue_.Push(frame.Data, frame.Offset); !pushed) return pushed;
    checkCompleted();
    return {};
}

Result<> ReceiveStream::handleResetStreamFrame(const ResetStreamFrame& frame, Time now) {
    if (closeForShutdownErr_) return {};
    if (auto allowed = flowController_.UpdateHighestReceived(frame.FinalSize, true, now); !allowed) return allowed;
    finalOffset_ = frame.FinalSize;
    // Frames may arrive in any order, and the peer may only lower the size.
    if ((!cancelledRemotely_ && reliableSize_ == 0) || frame.ReliableSize < reliableSize_)
        reliableSize_ = frame.ReliableSize;
    // With a reliable size of 40 and 25 bytes read, nothing is abandoned yet; Read does it on
    // reaching 40.
    if (readPos_ >= reliableSize_) flowController_.Abandon();
    if (!cancelledRemotely_ && !cancelledLocally_) {
        cancelledRemotely_ = true;
        cancelErr_ = asError(StreamError{.StreamID = streamID_, .ErrorCode = frame.ErrorCode, .Remote = true});
    }
    checkCompleted();
    return {};
}

StreamControlFrame ReceiveStream::getControlFrame(Time now) {
    if (std::exchange(queuedStopSending_, false))
        return {SentFrame{StopSendingFrame{streamID_, cancelErr_->as<StreamError>()->ErrorCode}}, queuedMaxStreamData_};
    if (std::exchange(queuedMaxStreamData_, false))
        return {SentFrame{MaxStreamDataFrame{streamID_, flowController_.GetWindowUpdate(now)}}};
    return {};
}

void ReceiveStream::checkCompleted() {
    // Only the final size tells how much of the connection's window the stream used.
    if (completed_ || finalOffset_ == maxByteCount || !(cancelledLocally_ || errorRead_)) return;
    // Set before the sender is told, so that the stream is reported once.
    completed_ = true;
    if (cancelledLocally_) flowController_.Abandon();
    sender_.onStreamHalfCompleted(streamID_);
}

} // namespace engine::quic
