/*
 * Fills a packet from what waits to be sent: one path response, then the streams' control frames,
 * then queued control frames, then stream data, each within the room the earlier ones left. What
 * finds no room stays queued for a later packet. Streams with data take turns: streamQueue_ holds
 * the order of their IDs and activeStreams_ the streams themselves, and the two must change
 * together.
 */
#include "engine/quic/streams/Framer.h"

namespace engine::quic {

namespace {

constexpr std::size_t maxControlFrames = 16 * 1024;
constexpr std::size_t maxPathResponses = 256;
constexpr ByteCount minStreamFrameSize = 128;      // less room is not worth a STREAM frame
constexpr ByteCount maxStreamControlFrameSize = 25; // the largest that a stream may come with

} // namespace

void Framer::QueueControlFrame(Frame frame) {
    if (auto* response = std::get_if<PathResponseFrame>(&frame)) {
        // Path responses beyond 256 are dropped silently, while too many other control frames
        // raise a flag as well.
        if (pathResponses_.size() < maxPathResponses) pathResponses_.push_back(*response);
    } else if (controlFrames_.size() < maxControlFrames) {
        controlFrames_.push_back(std::move(frame));
    } else {
        queuedTooManyControlFrames_ = true;
    }
}

void Framer::AddActiveStream(StreamPointer stream) {
    const StreamID id = stream->id;
    // The ID is queued only when the stream was not active yet; otherwise it would get two turns
    // in one round.
    if (activeStreams_.emplace(id, std::move(stream)).second) streamQueue_.push_back(id);
}

void Framer::AddStreamWithControlFrames(StreamPointer stream) {
    const StreamID id = stream->id;
    streamsWithControlFrames_.emplace(id, std::move(stream));
}

void Framer::Handle0RTTRejection() {
    streamQueue_.clear();
    activeStreams_.clear();
    // Only frames about flow control and stream limits go; other control frames stay queued, as do
    // path responses.
    std::erase_if(controlFrames_, [](const Frame& frame) {
        return std::holds_alternative<MaxDataFrame>(frame) || std::holds_alternative<MaxStreamDataFrame>(frame) ||
               std::holds_alternative<MaxStreamsFrame>(frame) || std::holds_alternative<DataBlockedFrame>(frame) ||
               std::holds_alternative<StreamDataBlockedFrame>(frame) ||
               std::holds_alternative<StreamsBlockedFrame>(frame);
    });
}

ByteCount Framer::Append(std::vector<SentFrame>& frames, std::vector<SentFrame>& streamFrames, ByteCount maxLen,
                         Time now) {
    ByteCount length = appendPathResponse(frames, maxLen);
    length += appendStreamControlFrames(frames, maxLen - length, now);
    length += appendControlFrames(frames, maxLen - length);
    length += appendStreamFrames(frames, streamFrames, maxLen - length);
    // Asked after the stream frames were taken, since their data may just have used up the
    // connection's window.
    if (auto limit = connFlowController_.IsNewlyBlocked()) {
        const Frame blocked = DataBlockedFrame{*limit};
        if (length + Length(blocked) <= maxLen) {
            length += Length(blocked);
            frames.push_back({blocked});
        } else {
            controlFrames_.push_back(blocked);
        }
    }
    return length;
}

/// One per packet.
ByteCount Framer::appendPathResponse(std::vector<SentFrame>& frames, ByteCount maxLen) {
    if (pathResponses_.empty()) return 0;
    const Frame response = pathResponses_.front();
    if (Length(response) > maxLen) return 0;
    pathResponses_.pop_front();
    frames.push_back({response});
    return Length(response);
}

ByteCount Framer::appendStreamControlFrames(std::vector<SentFrame>& frames, ByteCount maxLen, Time now) {
    ByteCount length = 0;
    // Room for the largest frame must be there before the stream is asked, because a frame once
    // taken is not put back. With exactly 25 bytes left the loop already stops.
    while (!streamsWithControlFrames_.empty() && maxLen - length > maxStreamControlFrameSize) {
        const auto first = streamsWithControlFrames_.begin();
        StreamControlFrame control = first->second->getControlFrame(now);
        if (!control.more) streamsWithControlFrames_.erase(first);
        if (!control.frame) continue;
        length += Length(control.frame->frame);
        frames.push_back(std::move(*control.frame));
    }
    return length;
}

ByteCount Framer::appendControlFrames(std::vector<SentFrame>& frames, ByteCount maxLen) {
    ByteCount length = 0;
    // Takes the newest first and stops at the first that doesn't fit, even if a smaller one waits
    // below it.
    while (!controlFrames_.empty() && length + Length(controlFrames_.back()) <= maxLen) {
        length += Length(controlFrames_.back());
        frames.push_back({std::move(controlFrames_.back())});
        controlFrames_.pop_back();
    }
    return length;
}

ByteCount Framer::appendStreamFrames(std::vector<SentFrame>& frames, std::vector<SentFrame>& streamFrames,
                                     ByteCount maxLen) {
    ByteCount length = 0;
    StreamFrame* last = nullptr;
    // The number of turns is fixed up front, so a stream that goes back into the queue is not
    // asked again for this packet. With three streams queued, at most three STREAM frames result.
    for (std::size_t turns = streamQueue_.size(); turns > 0 && maxLen - length >= minStreamFrameSize; --turns) {
        const StreamID id = streamQueue_.front();
        streamQueue_.pop_front();
        const auto active = activeStreams_.find(id);
        if (active == activeStreams_.end()) continue;
        const StreamPointer stream = active->second;
        // The last STREAM frame of a packet goes without its length; this one may use those bytes.
        const ByteCount room = maxLen - length;
        // With 1,000 bytes left the stream may use 1,002, as a length of 1,000 takes two bytes as
        // a varint. The total may thus pass maxLen until the correction after the loop; the
        // difference then turns negative, which ends the loop.
        SendStream::Popped popped =
            stream->send->popStreamFrame(room + quicvarint::Len(static_cast<std::uint64_t>(room)));
        if (popped.more)
            streamQueue_.push_back(id);
        else
            activeStreams_.erase(active);
        if (popped.frame) {
            length += Length(popped.frame->frame);
            streamFrames.push_back(std::move(*popped.frame));
            // Pushing may move the vector's elements, so the pointer is taken anew after each
            // push.
            last = &std::get<StreamFrame>(streamFrames.back().frame);
        }
        if (popped.blocked) {
            const Frame blocked = *popped.blocked;
            // The total still counts the last frame's length field here, so a packet filled to the
            // brim leaves the blocked frame to a later one.
            if (length + Length(blocked) > maxLen) {
                controlFrames_.push_back(blocked);
                break;
            }
            length += Length(blocked);
            frames.push_back({blocked});
        }
    }
    // A STREAM frame without a length runs to the packet's end, so the caller has to put
    // streamFrames behind frames and keep their order. Its size is taken off and added again
    // because dropping the field changes it.
    if (last) {
        length -= Length(*last);
        last->DataLenPresent = false;
        length += Length(*last);
    }
    return length;
}

} // namespace engine::quic
