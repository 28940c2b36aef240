/*
 * Does the credit arithmetic of QUIC flow control in both directions. Arriving data raises
 * highestReceived_ and is checked against receiveWindow_; reading raises bytesRead_, which in time
 * makes a window update due, and GetWindowUpdate then moves the limit and may enlarge the window.
 * A stream's controller keeps its own counters and passes the same bytes on to the connection's
 * controller, which its streams share, so callers must not report them to both.
 */
#include "engine/quic/recovery/FlowController.h"

namespace engine::quic {

namespace {

// The connection's window should not be the limit for a single stream that reads fast.
constexpr double connectionWindowMultiplier = 1.5;

platform::Error flowControlError(std::string message) {
    return transportError(TransportErrorCode::FLOW_CONTROL_ERROR, std::move(message));
}
platform::Error finalSizeError(std::string message) {
    return transportError(TransportErrorCode::FINAL_SIZE_ERROR, std::move(message));
}

} // namespace

// MARK: both kinds

bool BaseFlowController::UpdateSendWindow(ByteCount limit) {
    if (limit <= sendWindow_) return false;
    sendWindow_ = limit;
    return true;
}

bool BaseFlowController::isNewlyBlocked() {
    // lastBlockedAt_ starts at 0 like the limit, so a limit that is still 0 isn't reported as
    // blocked.
    if (bytesSent_ < sendWindow_ || sendWindow_ == lastBlockedAt_) return false;
    lastBlockedAt_ = sendWindow_;
    return true;
}

bool BaseFlowController::addBytesRead(ByteCount count) {
    bytesRead_ += count;
    return hasWindowUpdate();
}

bool BaseFlowController::hasWindowUpdate() const {
    // With a window size and limit of 1000, an update is due from 250 bytes read on: 750 are left,
    // which is just 3/4.
    return receiveWindow_ - bytesRead_ <= static_cast<ByteCount>(0.75 * static_cast<double>(receiveWindowSize_));
}

ByteCount BaseFlowController::getWindowUpdate(Time now) {
    if (!hasWindowUpdate()) return 0;
    // The size is adjusted first because the new limit is built from it: with 600 bytes read, a
    // size of 1000 gives the limit 1600, or 2600 if it has just doubled. The size never shrinks,
    // so an announced limit is not taken back.
    maybeAdjustWindowSize(now);
    receiveWindow_ = bytesRead_ + receiveWindowSize_;
    return receiveWindow_;
}

void BaseFlowController::maybeAdjustWindowSize(Time now) {
    ByteCount read = bytesRead_ - epochStartOffset_;
    // Too little to judge by; the epoch goes on.
    if (read <= receiveWindowSize_ / 2) return;
    Duration rtt = rttStats_.SmoothedRTT();
    if (rtt == Duration::zero()) return;

    double fraction = static_cast<double>(read) / static_cast<double>(receiveWindowSize_);
    // Reading is fast when a whole window would take less than four round trips, scaled to the
    // part that was read. With 600 of 1000 bytes read and an RTT of 50 ms the bound is 4 * 0.6 *
    // 50 = 120 ms; 100 ms would double the window.
    if (now - epochStartTime_ < Duration(static_cast<std::int64_t>(4 * fraction * static_cast<double>(rtt.count())))) {
        increaseWindowSize(2 * receiveWindowSize_);
    }
    startNewEpoch(now);
}

void BaseFlowController::increaseWindowSize(ByteCount newSize) {
    // Capped before the callback is asked, so that it is asked only for the real growth: from 600
    // towards 1200 with a maximum of 1000, that is 400. A refusal shows only in the unchanged
    // size, which is why callers compare it before and after.
    newSize = std::min(newSize, maxReceiveWindowSize_);
    if (newSize <= receiveWindowSize_) return;
    if (allowWindowIncrease_ && !allowWindowIncrease_(newSize - receiveWindowSize_)) return;
    receiveWindowSize_ = newSize;
}

void BaseFlowController::startNewEpoch(Time now) {
    epochStartTime_ = now;
    epochStartOffset_ = bytesRead_;
}

// MARK: the connection

ConnectionFlowController::ConnectionFlowController(ByteCount receiveWindow, ByteCount maxReceiveWindow,
                                                   AllowWindowIncrease allowWindowIncrease, const RTTStats& rttStats,
                                                   Logger logger)
    : BaseFlowController(receiveWindow, maxReceiveWindow, rttStats, std::move(logger)) {
    allowWindowIncrease_ = std::move(allowWindowIncrease);
}

std::optional<ByteCount> ConnectionFlowController::IsNewlyBlocked() {
    if (!isNewlyBlocked()) return std::nullopt;
    return sendWindow_;
}

ByteCount ConnectionFlowController::GetWindowUpdate(Time now) {
    ByteCount oldSize = receiveWindowSize_;
    ByteCount limit = getWindowUpdate(now);
    if (receiveWindowSize_ > oldSize) {
        logger_.Debugf("Increasing receive flow control window for the connection to {} kB", receiveWindowSize_ / 1024);
    }
    return limit;
}

Result<> ConnectionFlowController::IncrementHighestReceived(ByteCount increment, Time now) {
    // The epoch starts with the first data, so that idle time before it doesn't make the reader
    // look slow.
    if (highestReceived_ == 0) startNewEpoch(now);
    highestReceived_ += increment;
    if (highestReceived_ > receiveWindow_) {
        return fail(flowControlError(
            fmt::format("received {} bytes for the connection, allowed {} bytes", highestReceived_, receiveWindow_)));
    }
    return {};
}

void ConnectionFlowController::EnsureMinimumWindowSize(ByteCount size, Time now) {
    if (size <= receiveWindowSize_) return;
    ByteCount oldSize = receiveWindowSize_;
    // The size may still end up below `size`, by the maximum or a refusal. The peer's limit
    // doesn't move here; the larger size takes effect with the next window update.
    increaseWindowSize(size);
    if (receiveWindowSize_ > oldSize) {
        logger_.Debugf("Increasing receive flow control window for the connection to {}, in response to stream flow "
                       "control window increase",
                       receiveWindowSize_);
    }
    startNewEpoch(now);
}

Result<> ConnectionFlowController::Reset() {
    // Checked before anything is cleared, so a failed reset leaves the send counters as they were.
    if (bytesRead_ > 0 || highestReceived_ > 0 || isSet(epochStartTime_)) {
        return fail("flow controller reset after reading data");
    }
    bytesSent_ = 0;
    sendWindow_ = 0;
    // Must go back together with the limit, or a new limit equal to the last reported one would
    // not count as newly blocked.
    lastBlockedAt_ = 0;
    return {};
}

// MARK: a stream

StreamFlowController::StreamFlowController(StreamID streamID, ConnectionFlowController& connection,
                                           ByteCount receiveWindow, ByteCount maxReceiveWindow,
                                           ByteCount initialSendWindow, const RTTStats& rttStats, Logger logger)
    : BaseFlowController(receiveWindow, maxReceiveWindow, rttStats, std::move(logger)), streamID_(streamID),
      connection_(connection) {
    sendWindow_ = initialSendWindow;
}

// Hides the base's method, which isn't virtual: a call through a BaseFlowController reference
// would see the stream's own limit only.
ByteCount StreamFlowController::SendWindowSize() const {
    return std::min(BaseFlowController::SendWindowSize(), connection_.SendWindowSize());
}

void StreamFlowController::AddBytesSent(ByteCount count) {
    BaseFlowController::AddBytesSent(count);
    connection_.AddBytesSent(count);
}

Result<> StreamFlowController::UpdateHighestReceived(ByteCount offset, bool final, Time now) {
    if (receivedFinalOffset_) {
        if (final && offset != highestReceived_) {
            return fail(
                finalSizeError(fmt::format("received inconsistent final offset for stream {} (old: {}, new: {} bytes)",
                                           streamID_, highestReceived_, offset)));
        }
        if (offset > highestReceived_) {
            return fail(finalSizeError(
                fmt::format("received offset {} for stream {}, but final offset was already received at {}", offset,
                            streamID_, highestReceived_)));
        }
    }
    // Set before the comparisons below, so that an end without new data is noted too: after data
    // up to 100, a final offset of 100 returns on the next line.
    if (final) receivedFinalOffset_ = true;
    if (offset == highestReceived_) return {};
    if (offset < highestReceived_) {
        if (!final) return {}; // old data, sent again
        return fail(
            finalSizeError(fmt::format("received final offset {} for stream {}, but already received offset {} before",
                                       offset, streamID_, highestReceived_)));
    }

    if (highestReceived_ == 0) startNewEpoch(now);
    // The connection is charged only for the growth of the highest offset: going from 100 to 250
    // adds 150. Gaps below it count at once, and data that fills them later is not counted again.
    ByteCount increment = offset - highestReceived_;
    highestReceived_ = offset;
    if (highestReceived_ > receiveWindow_) {
        return fail(flowControlError(fmt::format("received {} bytes on stream {}, allowed {} bytes", highestReceived_,
                                                 streamID_, receiveWindow_)));
    }
    return connection_.IncrementHighestReceived(increment, now);
}

// The call that counts the bytes stands on the left of the &&, so the stream's bytesRead_ advances
// even after the final offset is known. Abandon relies on that count.
StreamFlowController::WindowUpdates StreamFlowController::AddBytesRead(ByteCount count) {
    // No more credit for a stream that is known to end within its window.
    bool stream = addBytesRead(count) && !receivedFinalOffset_;
    return {stream, connection_.AddBytesRead(count)};
}

ByteCount StreamFlowController::GetWindowUpdate(Time now) {
    if (receivedFinalOffset_) return 0;
    ByteCount oldSize = receiveWindowSize_;
    ByteCount limit = getWindowUpdate(now);
    if (receiveWindowSize_ > oldSize) {
        logger_.Debugf("Increasing receive flow control window for stream {} to {}", streamID_, receiveWindowSize_);
        // A stream window that has grown to 2000 asks for at least 3000 on the connection.
        connection_.EnsureMinimumWindowSize(
            static_cast<ByteCount>(connectionWindowMultiplier * static_cast<double>(receiveWindowSize_)), now);
    }
    return limit;
}

void StreamFlowController::Abandon() {
    // With 500 bytes received and 200 read, the connection gets credit for 300. Afterwards both
    // counters are equal, so a second call adds nothing.
    ByteCount unread = highestReceived_ - bytesRead_;
    if (unread <= 0) return;
    bytesRead_ = highestReceived_;
    connection_.AddBytesRead(unread);
}

} // namespace engine::quic
