#pragma once
// Unreliable datagrams (RFC 9221) on their way between the application and the packets. Used under the connection's
// lock.

#include "engine/quic/wire/Frames.h"

#include <deque>

namespace engine::quic {

/// The detail of the refusal of a datagram that doesn't fit, with what would.
struct DatagramTooLargeError {
    ByteCount MaxDatagramPayloadSize = 0;
    friend bool operator==(const DatagramTooLargeError&, const DatagramTooLargeError&) = default;
};
/// The largest DATAGRAM frame that we take.
inline constexpr ByteCount maxDatagramFrameSize = 16383;
inline const platform::Error ErrDatagramQueueFull{"datagram queue full"};

class DatagramQueue {
public:
    /// Fails with ErrDatagramQueueFull while 32 wait.
    Result<> Add(DatagramFrame frame) {
        if (sendQueue_.size() >= maxSendQueue) return fail(ErrDatagramQueueFull);
        sendQueue_.push_back(std::move(frame));
        return {};
    }
    /// The oldest one that waits to be sent; null when there is none.
    const DatagramFrame* Peek() const { return sendQueue_.empty() ? nullptr : &sendQueue_.front(); }
    void Pop() { sendQueue_.pop_front(); }

    /// Drops the newest when the application has left 128 unread.
    void HandleDatagramFrame(DatagramFrame frame, const Logger& logger) {
        if (rcvQueue_.size() < maxRcvQueue)
            rcvQueue_.push_back(std::move(frame.Data));
        else
            logger.Debugf("Discarding received DATAGRAM frame ({} bytes payload)", frame.Data.size());
    }
    std::optional<Bytes> Receive() {
        if (rcvQueue_.empty()) return std::nullopt;
        Bytes oldest = std::move(rcvQueue_.front());
        rcvQueue_.pop_front();
        return oldest;
    }

private:
    static constexpr std::size_t maxSendQueue = 32, maxRcvQueue = 128;

    std::deque<DatagramFrame> sendQueue_;
    std::deque<Bytes> rcvQueue_;
};

} // namespace engine::quic
