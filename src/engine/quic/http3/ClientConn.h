#pragma once
// One HTTP/3 connection (RFC 9114): its control streams, SETTINGS and GOAWAY, and the requests under way. Nothing
// here waits: callers begin an exchange and wait for its outcome, while the connection's thread calls `Process`
// after each turn. Used under the connection's lock.

#include "engine/quic/http3/RequestStream.h"
#include "engine/quic/wire/Logger.h"

#include <deque>
#include <list>
#include <set>

namespace engine::http3 {

/// The detail of an error that came before anything was sent: another connection may take the request.
struct ConnUnusable {};

class ClientConn final : public quic::Application {
public:
    struct Settings {
        bool EnableDatagrams = false;
        std::map<std::uint64_t, std::uint64_t> AdditionalSettings{}; // sent along with our own
        RequestStream::Settings Requests;
        quic::Logger Logger{};
    };

    /// Opens the control stream and announces our settings. `connection` must outlive this object.
    ClientConn(quic::StreamConnection& connection, Settings settings);

    class Exchange {
    public:
        /// The whole response or an error; nothing while the exchange goes on.
        const std::optional<Result<Response>>& Outcome() const { return request_.Outcome; }
        /// What has arrived beside the response (RFC 9297), the oldest first; further ones are dropped.
        const std::deque<Bytes>& Datagrams() const { return datagrams_; }

    private:
        friend ClientConn;
        Exchange(RequestStream request, bool early, bool extendedConnect)
            : request_(std::move(request)), early_(early), extendedConnect_(extendedConnect) {}
        void fail(const platform::Error& error) { request_.Outcome = platform::fail(error); }

        enum class Stage { Waiting, Opening, Sent };

        RequestStream request_;
        const bool early_; // needs no handshake
        const bool extendedConnect_;
        Stage stage_ = Stage::Waiting;
        std::uint64_t ticket_ = 0; // of the stream that is being opened
        std::optional<Result<quic::StreamPointer>> opened_;
        std::deque<Bytes> datagrams_;
    };
    using ExchangePointer = std::shared_ptr<Exchange>;

    /// Fails when the request can't be sent at all. With the method "GET_0RTT" or "HEAD_0RTT" it doesn't wait for
    /// the handshake.
    Result<ExchangePointer> Begin(const Request& request, const RequestExtras& extras = {});
    /// Ends an exchange that nobody waits for any more; does nothing once it's over.
    void Cancel(const ExchangePointer& exchange);

    /// Sends a datagram that belongs to a request under way.
    Result<> SendDatagram(const Exchange& exchange, ByteView payload);

    void Process() override;

    /// What the server announced; nothing until then.
    const std::optional<SettingsFrame>& ServerSettings() const { return serverSettings_; }

private:
    struct PeerStream {
        quic::StreamPointer stream;
        Bytes type; // as long as it's incomplete
        bool isControl = false; // once the type is known
        FrameParser parser{};
        std::optional<FrameObserver> received{}; // of the control stream
    };

    Result<ExchangePointer> begin(const Request& request, const RequestExtras& extras, bool early);
    void openControlStream(const Settings& settings);
    void close(ErrCode code, const std::string& reason = "");

    void advance(const ExchangePointer& exchange);
    void open(const ExchangePointer& exchange);
    void send(Exchange& exchange);
    void forgetFinished();
    void closeWhenDrained();

    // Of the server's streams; false when one of them needs no more attention.
    bool process(PeerStream& peer);
    bool handleUnidirectionalStream(PeerStream& peer, std::uint64_t streamType);
    bool handleControlStream(PeerStream& peer, ByteView data);
    bool handleGoAway(quic::StreamID id);
    bool stop(ErrCode code, const std::string& reason = "");
    bool handleSettings(const SettingsFrame& settings);

    void receiveDatagrams();
    Result<> handleDatagram(const Bytes& datagram);

    quic::StreamConnection& connection_;
    const RequestStream::Settings requestSettings_;
    const bool enableDatagrams_;
    quic::Logger logger_;
    const std::shared_ptr<quic::Recorder> recorder_;
    bool recorderClosed_ = false;

    std::list<ExchangePointer> exchanges_;
    quic::StreamID lastStreamID_ = -1;
    quic::StreamID maxStreamID_ = -1; // of the last GOAWAY; -1 without one

    std::list<PeerStream> peerStreams_;
    std::set<std::uint64_t> seenTypes_; // of the server's streams that may exist only once
    std::optional<SettingsFrame> serverSettings_;
    bool receivesDatagrams_ = false;
};

} // namespace engine::http3
