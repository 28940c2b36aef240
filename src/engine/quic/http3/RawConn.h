#pragma once
// What belongs to an HTTP/3 connection as a whole (RFC 9114): both sides' control streams with SETTINGS and GOAWAY, the
// request streams in use, and datagrams. Nothing here waits; used under the QUIC connection's lock, whose thread calls
// `Process` after each turn. ClientConn.h is what callers use.

#include "engine/quic/http3/Frames.h"
#include "engine/quic/streams/StreamConnection.h"
#include "engine/quic/wire/Logger.h"
#include "platform/Context.h"

#include <deque>
#include <list>
#include <set>

namespace engine::http3 {

class RawConn final : public quic::Application {
public:
    struct Settings {
        bool EnableDatagrams = false;
        std::map<std::uint64_t, std::uint64_t> AdditionalSettings{}; // sent along with our own
        std::size_t MaxResponseHeaderBytes = 10 << 20;
        quic::Logger Logger{};
    };
    /// Opens the control stream and announces our settings. `connection` must outlive this object's use.
    RawConn(quic::StreamConnection& connection, const Settings& settings);

    void CloseWithError(ErrCode code, const std::string& reason = "");
    /// What the server announced; nothing until then.
    const std::optional<SettingsFrame>& ServerSettings() const { return serverSettings_; }
    /// Null when nobody listens.
    const std::shared_ptr<quic::Recorder>& Recorder() const { return recorder_; }

    // MARK: request streams

    /// Fails once the server wants no more requests.
    Result<> MayOpenStream() const;
    /// Counts a new stream as in use until both of its directions have ended. Fails, and gives the stream up, when the
    /// server has said meanwhile that it won't be served.
    Result<> TrackStream(const quic::StreamPointer& stream);
    /// Gives the stream up when `context` ends; an empty one ends that watch.
    void CancelWith(quic::StreamID stream, std::optional<platform::Context> context);

    // MARK: datagrams (RFC 9297), which belong to a request

    Result<> SendDatagram(quic::StreamID stream, ByteView payload);
    /// What has arrived for a stream in use, the oldest first; further ones are dropped.
    const std::deque<Bytes>* Datagrams(quic::StreamID stream);

    void Process() override;
    platform::Instant NextDeadline() const override;

private:
    struct RequestStream {
        quic::StreamPointer stream;
        std::optional<platform::Context> context{}; // its end cancels the stream
        std::deque<Bytes> datagrams{};
    };
    struct PeerStream {
        quic::StreamPointer stream;
        Bytes type{}; // as long as it's incomplete
        std::unique_ptr<FrameParser> parser{}; // of the control stream
    };

    void openControlStream(const Settings& settings);
    RequestStream* find(quic::StreamID stream);
    void clearStreams();
    void closeWhenDrained();

    // Of the server's streams; false when one of them needs no more attention.
    bool process(PeerStream& peer);
    bool handleUnidirectionalStream(PeerStream& peer, std::uint64_t streamType);
    bool handleControlStream(PeerStream& peer, ByteView data);
    bool handleSettings(const SettingsFrame& settings);
    bool handleGoAway(quic::StreamID id);
    bool stop(ErrCode code, const std::string& reason = "");

    void receiveDatagrams();
    Result<> handleDatagram(const Bytes& datagram);

    quic::StreamConnection& connection_;
    const bool enableDatagrams_;
    quic::Logger logger_;
    std::shared_ptr<quic::Recorder> recorder_;

    std::list<RequestStream> streams_;
    quic::StreamID lastStreamID_ = -1;
    quic::StreamID maxStreamID_ = -1; // of the last GOAWAY; -1 without one

    std::list<PeerStream> peerStreams_;
    std::set<std::uint64_t> seenTypes_; // of the server's streams that may exist only once
    std::optional<SettingsFrame> serverSettings_;
    bool receivesDatagrams_ = false;
};

/// Gives up both directions of a stream, as far as they are still open.
void cancelStream(quic::Stream& stream, ErrCode code);

} // namespace engine::http3
