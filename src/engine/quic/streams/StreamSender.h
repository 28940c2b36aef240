#pragma once
// What a stream tells its connection.

#include "engine/quic/wire/Frames.h"
#include "platform/Context.h"

namespace engine::quic {

class StreamSender {
public:
    virtual ~StreamSender() = default;
    /// There is data, or an end, to be sent.
    virtual void onHasStreamData(StreamID) = 0;
    virtual void onHasStreamControlFrame(StreamID) = 0;
    /// One half of the stream has nothing left to do. The stream may be gone from the connection afterwards.
    virtual void onStreamHalfCompleted(StreamID) = 0;
    /// The context is to be cancelled, but not under the connection's lock: whoever hears of it may call back.
    virtual void onContextEnded(const platform::Context&, const platform::Error& cause) = 0;
    /// Hears what became of STREAM and RESET_STREAM frames.
    virtual FrameHandler& streamFrameHandler() = 0;
};

/// A control frame of a stream; `more` when it has another one.
struct StreamControlFrame {
    std::optional<SentFrame> frame;
    bool more = false;
};

} // namespace engine::quic
