#pragma once
// What goes into 1-RTT packets: the connection's control frames, those of the streams, and stream data, taken in
// turns from all streams that have some. Used under the connection's lock.

#include "engine/quic/streams/Stream.h"

#include <map>

namespace engine::quic {

class Framer {
public:
    explicit Framer(ConnectionFlowController& connFlowController) : connFlowController_(connFlowController) {}

    void QueueControlFrame(Frame);
    /// A peer makes us answer more than we can send: the connection must end.
    bool QueuedTooManyControlFrames() const { return queuedTooManyControlFrames_; }

    void AddActiveStream(StreamPointer);
    void AddStreamWithControlFrames(StreamPointer);
    void RemoveActiveStream(StreamID id) { activeStreams_.erase(id); }

    /// Early data was refused: forgets the streams and all that was said about limits.
    void Handle0RTTRejection();

    bool HasData() const {
        return !streamQueue_.empty() || !streamsWithControlFrames_.empty() || !controlFrames_.empty() ||
               !pathResponses_.empty();
    }
    /// Adds what fits into `maxLen` bytes, and returns how many it takes. Frames of the connection have no handler.
    ByteCount Append(std::vector<SentFrame>& frames, std::vector<SentFrame>& streamFrames, ByteCount maxLen, Time now);

private:
    ByteCount appendPathResponse(std::vector<SentFrame>& frames, ByteCount maxLen);
    ByteCount appendStreamControlFrames(std::vector<SentFrame>& frames, ByteCount maxLen, Time now);
    ByteCount appendControlFrames(std::vector<SentFrame>& frames, ByteCount maxLen);
    ByteCount appendStreamFrames(std::vector<SentFrame>& frames, std::vector<SentFrame>& streamFrames,
                                 ByteCount maxLen);

    ConnectionFlowController& connFlowController_;
    std::map<StreamID, StreamPointer> activeStreams_;
    std::deque<StreamID> streamQueue_; // whose turn it is; may hold streams that are no longer active
    std::map<StreamID, StreamPointer> streamsWithControlFrames_;
    std::vector<Frame> controlFrames_; // the newest leaves first
    std::deque<PathResponseFrame> pathResponses_;
    bool queuedTooManyControlFrames_ = false;
};

} // namespace engine::quic
