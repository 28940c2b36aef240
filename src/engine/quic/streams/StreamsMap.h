#pragma once
// All streams of a connection: it numbers those that we open, creates those that the peer opens, keeps the limits
// of both sides, and brings frames to their streams. Nothing here waits; used under the connection's lock.

#include "engine/quic/streams/Framer.h"
#include "engine/quic/wire/TransportParameters.h"

#include <unordered_map>

namespace engine::quic {

inline const platform::Error StreamLimitReachedError{"too many open streams"};
inline const platform::Error Err0RTTRejected{"0-RTT rejected"};

class StreamsMap final : private StreamSender, private FrameHandler {
public:
    struct Settings {
        quic::Perspective perspective = quic::Perspective::Client;
        std::int64_t maxIncomingBidiStreams = 0; // open at once
        std::int64_t maxIncomingUniStreams = 0;
        std::function<StreamFlowController(StreamID)> newFlowController;
    };
    /// `framer` must outlive the map.
    StreamsMap(Settings, Framer& framer);

    // MARK: for the application

    /// Calls `opened` with a new stream as soon as the peer allows one more, in the order of the calls; at once
    /// when it does now. When the connection ends first, with its error.
    using Opened = std::function<void(Result<StreamPointer>)>;
    std::uint64_t OpenStreamSync(Opened opened, StreamType type = StreamType::Bidi);
    /// The ticket is what OpenStreamSync returned. `opened` will not be called any more.
    void CancelOpen(std::uint64_t ticket);
    /// Fails with StreamLimitReachedError rather than wait.
    Result<StreamPointer> OpenStream(StreamType);
    /// The peer's next stream, in the order of the IDs; null when there is none yet, and from the end on.
    StreamPointer AcceptStream(StreamType);
    /// Why there will be no more streams.
    const std::optional<platform::Error>& Error() const { return closeErr_; }

    // MARK: for the connection; failures end it

    Result<> HandleStreamFrame(const StreamFrame&, Time now);
    Result<> HandleResetStreamFrame(const ResetStreamFrame&, Time now);
    Result<> HandleStopSendingFrame(const StopSendingFrame&);
    Result<> HandleMaxStreamDataFrame(const MaxStreamDataFrame&);
    Result<> HandleStreamDataBlockedFrame(const StreamDataBlockedFrame&);
    void HandleMaxStreamsFrame(const MaxStreamsFrame&);
    void HandleTransportParameters(const TransportParameters&);
    /// The server has refused the early data: ends all streams, for good.
    void ResetFor0RTT();
    /// From now on every operation fails with `error`.
    void CloseWithError(const platform::Error& error);

    /// The contexts of streams that have ended since the last call, to be cancelled without the lock.
    using EndedContexts = std::vector<std::pair<platform::Context, platform::Error>>;
    EndedContexts TakeEndedContexts() { return std::exchange(endedContexts_, {}); }

private:
    struct Waiting {
        std::uint64_t ticket;
        Opened opened;
    };
    struct Outgoing {
        StreamType type;
        StreamID nextStream;
        StreamID maxStream = -1; // until the peer has said
        bool blockedSent = false;
        std::deque<Waiting> openQueue;
    };
    struct Incoming {
        StreamType type;
        std::int64_t maxNumStreams;
        StreamID nextStreamToAccept;
        StreamID nextStreamToOpen;
        StreamID maxStream;
        std::int64_t numStreams = 0; // entries of the map
    };
    struct Entry {
        StreamPointer stream;
        bool shouldDelete = false; // done before the application accepted it
    };

    void onHasStreamData(StreamID) override;
    void onHasStreamControlFrame(StreamID) override;
    void onStreamHalfCompleted(StreamID) override;
    void onContextEnded(const platform::Context& context, const platform::Error& cause) override {
        endedContexts_.emplace_back(context, cause);
    }
    FrameHandler& streamFrameHandler() override { return *this; }
    void OnAcked(const Frame&) override;
    void OnLost(Frame&&) override;

    void initialize();
    bool isOwn(StreamID) const;
    Outgoing& outgoing(StreamType type) { return outgoing_[static_cast<std::size_t>(type)]; }
    Incoming& incoming(StreamType type) { return incoming_[static_cast<std::size_t>(type)]; }
    StreamPointer find(StreamID) const;
    /// Null for a stream that is over.
    Result<StreamPointer> getSendStream(StreamID);
    Result<StreamPointer> getReceiveStream(StreamID);
    Result<StreamPointer> getStream(StreamID);
    StreamPointer add(StreamID);
    StreamPointer openNext(Outgoing&);
    void setMaxStream(Outgoing&, StreamNum count);
    void maybeSendBlockedFrame(Outgoing&);
    void deleteStream(StreamID);
    void deleteAcceptedStream(Incoming&, StreamID);

    Settings settings_;
    Framer& framer_;
    std::array<Outgoing, 2> outgoing_;
    std::array<Incoming, 2> incoming_;
    std::unordered_map<StreamID, Entry> streams_;
    std::optional<platform::Error> closeErr_;
    std::uint64_t lastTicket_ = 0;
    EndedContexts endedContexts_;
};

} // namespace engine::quic
