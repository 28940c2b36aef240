#pragma once
// How much data may travel: per stream and for the whole connection, in both directions (RFC 9000, section
// 4). The receive window grows by itself when the application reads it up within a few round trips.
//
// The connection and its streams call these under the connection's lock. Offsets are counted from the start
// of the stream, limits are offsets too.

#include "engine/quic/recovery/RTTStats.h"
#include "engine/quic/wire/Errors.h"
#include "engine/quic/wire/Logger.h"

#include <functional>

namespace engine::quic {

/// Called with the bytes by which a receive window wants to grow; false keeps it as it is.
using AllowWindowIncrease = std::function<bool(ByteCount increase)>;

/// What streams and connection have in common.
class BaseFlowController {
public:
    /// Takes the peer's new limit; false when it is not higher than the old one.
    bool UpdateSendWindow(ByteCount limit);
    ByteCount SendWindowSize() const { return std::max<ByteCount>(sendWindow_ - bytesSent_, 0); }
    void AddBytesSent(ByteCount count) { bytesSent_ += count; }
    /// How much the peer may have on the way.
    ByteCount ReceiveWindowSize() const { return receiveWindowSize_; }

protected:
    BaseFlowController(ByteCount receiveWindow, ByteCount maxReceiveWindow, const RTTStats& rttStats, Logger logger)
        : receiveWindow_(receiveWindow), receiveWindowSize_(receiveWindow), maxReceiveWindowSize_(maxReceiveWindow),
          rttStats_(rttStats), logger_(std::move(logger)) {}

    /// True once per limit, when all of it is used up.
    bool isNewlyBlocked();

    bool addBytesRead(ByteCount count);
    bool hasWindowUpdate() const;
    /// The new limit to announce; 0 while more than 3/4 of the window is unused.
    ByteCount getWindowUpdate(Time now);
    void maybeAdjustWindowSize(Time now);
    void increaseWindowSize(ByteCount newSize);
    void startNewEpoch(Time now);

    ByteCount bytesSent_ = 0;
    ByteCount sendWindow_ = 0;
    ByteCount lastBlockedAt_ = 0;

    ByteCount bytesRead_ = 0;
    ByteCount highestReceived_ = 0;
    ByteCount receiveWindow_; // the limit that the peer knows
    ByteCount receiveWindowSize_;
    const ByteCount maxReceiveWindowSize_;
    AllowWindowIncrease allowWindowIncrease_;

    Time epochStartTime_ = noTime; // since when the speed of reading is measured
    ByteCount epochStartOffset_ = 0;

    const RTTStats& rttStats_;
    Logger logger_;
};

class ConnectionFlowController : public BaseFlowController {
public:
    ConnectionFlowController(ByteCount receiveWindow, ByteCount maxReceiveWindow,
                             AllowWindowIncrease allowWindowIncrease, const RTTStats& rttStats, Logger logger);

    /// The limit at which sending has just become blocked, once per limit.
    std::optional<ByteCount> IsNewlyBlocked();

    /// True when a window update is due.
    bool AddBytesRead(ByteCount count) { return addBytesRead(count); }
    ByteCount GetWindowUpdate(Time now);

    /// For the streams: new data has arrived on one of them.
    Result<> IncrementHighestReceived(ByteCount increment, Time now);
    /// For the streams: one of them has grown its window, so this one must not hold it back.
    void EnsureMinimumWindowSize(ByteCount size, Time now);

    /// The server has refused the early data: what was sent doesn't count. Fails once data was received.
    Result<> Reset();
};

class StreamFlowController : public BaseFlowController {
public:
    /// `connection` and `rttStats` must outlive the stream's controller.
    StreamFlowController(StreamID streamID, ConnectionFlowController& connection, ByteCount receiveWindow,
                         ByteCount maxReceiveWindow, ByteCount initialSendWindow, const RTTStats& rttStats,
                         Logger logger);

    ByteCount SendWindowSize() const;
    void AddBytesSent(ByteCount count);
    /// Only the stream's own limit counts here.
    bool IsNewlyBlocked() { return isNewlyBlocked(); }

    /// Data up to `offset` has arrived; `final` when that is the stream's whole size.
    Result<> UpdateHighestReceived(ByteCount offset, bool final, Time now);

    struct WindowUpdates {
        bool stream;
        bool connection;
    };
    /// Says which window updates are due.
    WindowUpdates AddBytesRead(ByteCount count);
    /// The new limit to announce, or 0.
    ByteCount GetWindowUpdate(Time now);

    /// Nobody will read the rest: it must not use up the connection's window.
    void Abandon();

private:
    const StreamID streamID_;
    ConnectionFlowController& connection_;
    bool receivedFinalOffset_ = false;
};

} // namespace engine::quic
