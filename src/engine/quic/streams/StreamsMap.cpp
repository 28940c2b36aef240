/*
 * Keeps the streams of a connection, opens them on both sides within the limits, and routes frames
 * to the right half. Streams report back through the StreamSender calls, which look them up by ID
 * and pass those with something to send to the framer. A stream leaves the map when both halves
 * are complete; one of the peer's must also have been passed by AcceptStream, and its removal may
 * raise the peer's limit. Each type has its own counters, and IDs of one type and side are 4
 * apart.
 */
#include "engine/quic/streams/StreamsMap.h"

namespace engine::quic {

namespace {

// The two lowest bits of an ID tell who opened the stream and whether it goes one way only.
constexpr StreamID serverBit = 1, unidirectionalBit = 2, step = 4;

StreamType typeOf(StreamID id) { return id & unidirectionalBit ? StreamType::Uni : StreamType::Bidi; }
// Gives 0 and 1 for the client's and the server's bidirectional streams, 2 and 3 for the
// unidirectional ones.
StreamID firstStream(StreamType type, Perspective initiator) {
    return (type == StreamType::Uni ? unidirectionalBit : 0) | (initiator == Perspective::Server ? serverBit : 0);
}
Perspective opposite(Perspective p) { return p == Perspective::Client ? Perspective::Server : Perspective::Client; }
/// The highest ID among `count` streams; -1 for none.
StreamID lastOf(StreamID first, StreamNum count) { return count == 0 ? -1 : first + step * (count - 1); }
// The inverse of lastOf: ID 8 is the third of 0, 4, 8, and -1 gives 0.
StreamNum countUpTo(StreamID id) { return id < 0 ? 0 : id / step + 1; }

platform::Error streamStateError(std::string message) {
    return transportError(TransportErrorCode::STREAM_STATE_ERROR, std::move(message));
}

} // namespace

StreamsMap::StreamsMap(Settings settings, Framer& framer) : settings_(std::move(settings)), framer_(framer) {
    initialize();
}

void StreamsMap::initialize() {
    for (StreamType type : {StreamType::Uni, StreamType::Bidi}) {
        outgoing(type) = {.type = type, .nextStream = firstStream(type, settings_.perspective)};
        const StreamID first = firstStream(type, opposite(settings_.perspective));
        const std::int64_t limit =
            type == StreamType::Uni ? settings_.maxIncomingUniStreams : settings_.maxIncomingBidiStreams;
        // For a client that allows 100 bidirectional streams, first is 1 and the highest ID is 1 +
        // 4 * 99 = 397. A limit of 0 gives -1, which refuses every ID.
        incoming(type) = {type, limit, first, first, lastOf(first, limit)};
    }
}

bool StreamsMap::isOwn(StreamID id) const {
    return (id & serverBit) == (settings_.perspective == Perspective::Server ? serverBit : 0);
}

StreamPointer StreamsMap::find(StreamID id) const {
    const auto found = streams_.find(id);
    // A stream marked for deletion counts as gone, though its entry still waits for AcceptStream.
    return found == streams_.end() || found->second.shouldDelete ? nullptr : found->second.stream;
}

StreamPointer StreamsMap::add(StreamID id) {
    const bool both = typeOf(id) == StreamType::Bidi;
    StreamSender& sender = *this;
    // A bidirectional stream gets both halves; a unidirectional one only sends if it is ours and
    // only receives if it is the peer's.
    auto stream =
        std::make_shared<Stream>(id, sender, settings_.newFlowController(id), both || isOwn(id), both || !isOwn(id));
    streams_.emplace(id, Entry{stream});
    return stream;
}

// MARK: our streams

StreamPointer StreamsMap::openNext(Outgoing& streams) {
    const StreamID id = streams.nextStream;
    streams.nextStream += step;
    return add(id);
}

Result<StreamPointer> StreamsMap::OpenStream(StreamType type) {
    if (closeErr_) return fail(*closeErr_);
    Outgoing& streams = outgoing(type);
    // Those who wait have precedence.
    if (streams.openQueue.empty() && streams.nextStream <= streams.maxStream) return openNext(streams);
    maybeSendBlockedFrame(streams);
    return fail(StreamLimitReachedError);
}

std::uint64_t StreamsMap::OpenStreamSync(Opened opened, StreamType type) {
    const std::uint64_t ticket = ++lastTicket_;
    // `opened` may run before this returns, when the caller has no ticket yet. Only reaching the
    // limit makes it wait; other failures are delivered at once.
    auto stream = OpenStream(type);
    if (!stream && stream.error().is(StreamLimitReachedError))
        outgoing(type).openQueue.push_back({ticket, std::move(opened)});
    else
        opened(std::move(stream));
    return ticket;
}

// Drops the callback without calling it. A ticket that was already served matches nothing.
void StreamsMap::CancelOpen(std::uint64_t ticket) {
    for (Outgoing& streams : outgoing_)
        std::erase_if(streams.openQueue, [&](const Waiting& waiting) { return waiting.ticket == ticket; });
}

void StreamsMap::maybeSendBlockedFrame(Outgoing& streams) {
    // The peer is told once for each limit; setMaxStream clears the flag when the limit rises.
    if (std::exchange(streams.blockedSent, true)) return;
    framer_.QueueControlFrame(StreamsBlockedFrame{streams.type, countUpTo(streams.maxStream)});
}

void StreamsMap::setMaxStream(Outgoing& streams, StreamNum count) {
    const StreamID highest = lastOf(firstStream(streams.type, settings_.perspective), count);
    // Limits only grow: an older or repeated MAX_STREAMS changes nothing.
    if (highest <= streams.maxStream) return;
    streams.maxStream = highest;
    streams.blockedSent = false;
    // Compares with the ID that the last one waiting would get. With nextStream 8 and three
    // waiting, that is 16; a limit of four streams ends at 12, so we are blocked again.
    if (highest < streams.nextStream + step * (static_cast<StreamID>(streams.openQueue.size()) - 1))
        maybeSendBlockedFrame(streams);
    while (!streams.openQueue.empty() && streams.nextStream <= streams.maxStream) {
        // Out of the queue before it is called, as the callback may open or cancel streams itself.
        const Opened opened = std::move(streams.openQueue.front().opened);
        streams.openQueue.pop_front();
        opened(openNext(streams));
    }
}

void StreamsMap::HandleMaxStreamsFrame(const MaxStreamsFrame& frame) {
    setMaxStream(outgoing(frame.Type), frame.MaxStreamNum);
}

void StreamsMap::HandleTransportParameters(const TransportParameters& parameters) {
    // Streams opened before the parameters were known get their windows now. Our bidirectional
    // streams are remote ones from the peer's point of view, hence BidiRemote.
    for (auto& [id, entry] : streams_)
        if (isOwn(id))
            entry.stream->send->updateSendWindow(typeOf(id) == StreamType::Uni
                                                     ? parameters.InitialMaxStreamDataUni
                                                     : parameters.InitialMaxStreamDataBidiRemote);
    setMaxStream(outgoing(StreamType::Bidi), parameters.MaxBidiStreamNum);
    setMaxStream(outgoing(StreamType::Uni), parameters.MaxUniStreamNum);
}

// MARK: the peer's streams

StreamPointer StreamsMap::AcceptStream(StreamType type) {
    Incoming& streams = incoming(type);
    while (!closeErr_) {
        const auto found = streams_.find(streams.nextStreamToAccept);
        // Streams are added without gaps, so a missing ID means that no later one exists either.
        if (found == streams_.end()) break;
        streams.nextStreamToAccept += step;
        if (!found->second.shouldDelete) return found->second.stream;
        // It was complete before anybody accepted it; it is skipped, and only now makes room for
        // another.
        deleteAcceptedStream(streams, found->first);
    }
    return nullptr;
}

// Success with a null pointer means that the stream existed and is finished; callers ignore such
// late frames.
Result<StreamPointer> StreamsMap::getStream(StreamID id) {
    if (isOwn(id)) {
        if (id >= outgoing(typeOf(id)).nextStream)
            return fail(streamStateError(fmt::format("peer attempted to open stream {}", id)));
        return find(id);
    }
    // If the first frame from a server is for stream 9, then 1, 5 and 9 are all added, and
    // AcceptStream hands them out in that order.
    Incoming& streams = incoming(typeOf(id));
    if (id > streams.maxStream)
        return fail(
            transportError(TransportErrorCode::STREAM_LIMIT_ERROR,
                           fmt::format("peer tried to open stream {} (current limit: {})", id, streams.maxStream)));
    // A stream opens all of its type before it.
    for (; streams.nextStreamToOpen <= id; streams.nextStreamToOpen += step, ++streams.numStreams)
        add(streams.nextStreamToOpen);
    return find(id);
}

Result<StreamPointer> StreamsMap::getSendStream(StreamID id) {
    // The peer's unidirectional streams have no sending half. Because of this check, callers use
    // `send` without testing it.
    if (typeOf(id) == StreamType::Uni && !isOwn(id))
        return fail(streamStateError(fmt::format("invalid frame for send stream {}", id)));
    return getStream(id);
}

Result<StreamPointer> StreamsMap::getReceiveStream(StreamID id) {
    // The counterpart for `receive`, which our own unidirectional streams lack.
    if (typeOf(id) == StreamType::Uni && isOwn(id))
        return fail(streamStateError(fmt::format("invalid frame for receive stream {}", id)));
    return getStream(id);
}

Result<> StreamsMap::HandleStreamFrame(const StreamFrame& frame, Time now) {
    auto stream = getReceiveStream(frame.StreamID);
    if (!stream) return fail(stream.error());
    return *stream ? (*stream)->receive->handleStreamFrame(frame, now) : Result<>();
}

Result<> StreamsMap::HandleResetStreamFrame(const ResetStreamFrame& frame, Time now) {
    auto stream = getReceiveStream(frame.StreamID);
    if (!stream) return fail(stream.error());
    return *stream ? (*stream)->receive->handleResetStreamFrame(frame, now) : Result<>();
}

Result<> StreamsMap::HandleStopSendingFrame(const StopSendingFrame& frame) {
    auto stream = getSendStream(frame.StreamID);
    if (!stream) return fail(stream.error());
    if (*stream) (*stream)->send->handleStopSendingFrame(frame);
    return {};
}

Result<> StreamsMap::HandleMaxStreamDataFrame(const MaxStreamDataFrame& frame) {
    auto stream = getSendStream(frame.StreamID);
    if (!stream) return fail(stream.error());
    if (*stream) (*stream)->send->updateSendWindow(frame.MaximumStreamData);
    return {};
}

Result<> StreamsMap::HandleStreamDataBlockedFrame(const StreamDataBlockedFrame& frame) {
    // The limit in the frame is not used, but the lookup checks the ID and may open the stream.
    auto stream = getReceiveStream(frame.StreamID);
    return stream ? Result<>() : fail(stream.error());
}

// MARK: news from the streams

void StreamsMap::onHasStreamData(StreamID id) {
    if (auto stream = find(id)) framer_.AddActiveStream(std::move(stream));
}

void StreamsMap::onHasStreamControlFrame(StreamID id) {
    if (auto stream = find(id)) framer_.AddStreamWithControlFrames(std::move(stream));
}

void StreamsMap::onStreamHalfCompleted(StreamID id) {
    // The call comes from inside the stream, so this pointer keeps it alive until its entry has
    // been removed.
    const StreamPointer stream = find(id);
    if (!stream || !stream->isCompleted()) return;
    deleteStream(id);
    framer_.RemoveActiveStream(id);
}

void StreamsMap::deleteStream(StreamID id) {
    // A peer's stream that was not accepted yet is only marked: erasing it would leave a gap at
    // which AcceptStream stops.
    Incoming& streams = incoming(typeOf(id));
    if (isOwn(id))
        streams_.erase(id); // only the peer's MAX_STREAMS gives room for another one
    else if (id >= streams.nextStreamToAccept)
        streams_.at(id).shouldDelete = true;
    else
        deleteAcceptedStream(streams, id);
}

void StreamsMap::deleteAcceptedStream(Incoming& streams, StreamID id) {
    streams_.erase(id);
    --streams.numStreams;
    if (streams.numStreams >= streams.maxNumStreams) return;
    // With 100 allowed, IDs 1 to 397 opened and one stream finished, nextStreamToOpen is 401 and
    // numStreams 99. The highest ID becomes 401, and the peer is told 101 streams.
    const StreamID highest = streams.nextStreamToOpen + step * (streams.maxNumStreams - streams.numStreams - 1);
    // At the top of the ID range the limit stays as it was.
    if (highest > maxByteCount) return;
    streams.maxStream = highest;
    framer_.QueueControlFrame(MaxStreamsFrame{streams.type, countUpTo(highest)});
}

// Frames may outlive their stream: a reset completes it while its data is still on the way.

void StreamsMap::OnAcked(const Frame& frame) {
    if (auto* data = std::get_if<StreamFrame>(&frame)) {
        if (auto stream = find(data->StreamID)) stream->send->onAcked(*data);
    } else if (auto* reset = std::get_if<ResetStreamFrame>(&frame)) {
        if (auto stream = find(reset->StreamID)) stream->send->onAcked(*reset);
    }
}

void StreamsMap::OnLost(Frame&& frame) {
    if (auto* data = std::get_if<StreamFrame>(&frame)) {
        if (auto stream = find(data->StreamID)) stream->send->onLost(std::move(*data));
    } else if (auto* reset = std::get_if<ResetStreamFrame>(&frame)) {
        if (auto stream = find(reset->StreamID)) stream->send->onLost(std::move(*reset));
    }
}

void StreamsMap::ResetFor0RTT() {
    // Closing comes first, since it reaches the streams through the map. Handles that the
    // application still holds then report Err0RTTRejected, and IDs start over. closeErr_ is not
    // cleared here.
    CloseWithError(Err0RTTRejected);
    streams_.clear();
    initialize();
}

void StreamsMap::CloseWithError(const platform::Error& error) {
    if (closeErr_) return;
    // Set before any callback runs: one that tries to open a stream again gets this error instead
    // of joining a queue.
    closeErr_ = error;
    // Closing a stream this way doesn't report it as completed, so no entry is erased during the
    // walk.
    for (auto& [id, entry] : streams_) entry.stream->closeForShutdown(error);
    for (Outgoing& streams : outgoing_)
        for (Waiting& waiting : std::exchange(streams.openQueue, {})) waiting.opened(fail(error));
}

} // namespace engine::quic
