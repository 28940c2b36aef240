#pragma once
// A QUIC client connection as a state machine without threads, sockets or a clock. Datagrams go in and out, the
// time is handed in, and whoever owns the connection calls it again when `nextDeadline` has come. net/Conn.h runs
// one on a thread; tests run it with scripted time and loss.
//
// One turn:
//     connection.receive(datagram, now);
//     connection.onTimer(now);
//     while (auto datagram = connection.nextDatagram(now)) …send it…
//     if (connection.Error()) …finish(), and no more turns…

#include "engine/quic/conn/Config.h"
#include "engine/quic/conn/ConnIDGenerator.h"
#include "engine/quic/conn/MtuDiscoverer.h"
#include "engine/quic/conn/PacketPacker.h"
#include "engine/quic/conn/PacketUnpacker.h"
#include "engine/quic/streams/StreamConnection.h"
#include "engine/quic/wire/FrameParser.h"
#include "platform/SocketAddress.h"

namespace engine::quic {

struct ReceivedDatagram {
    Bytes data;
    ECN ecn = ECN::Unsupported;
    Time rcvTime = noTime;
};
struct OutgoingDatagram {
    Bytes data;
    ECN ecn = ECN::NotECT;
};

/// The server asked for another version: the detail of the error that ends this attempt. The next one goes on with
/// these.
struct CloseForRecreating {
    PacketNumber nextPacketNumber;
    Version nextVersion;
};

/// What the two sides have agreed on.
struct ConnectionState {
    platform::http::TlsState TLS;
    struct Support {
        bool Remote = false; // known once the handshake is complete
        bool Local = false;
    };
    Support SupportsDatagrams;
    Support SupportsStreamResetPartialDelivery;
    bool Used0RTT = false;
    quic::Version Version = quic::Version::V1;
};

class Connection final : public StreamConnection {
public:
    struct Settings {
        quic::Config config; // completed by populateConfig
        platform::http::TlsSettings tls;
        quic::Version version = quic::Version::V1;
        PacketNumber initialPacketNumber = 0;
        bool versionNegotiated = false;
        bool allow0RTT = false; // with a session that allows it
        std::shared_ptr<ConnIDRegistry> connIDs = std::make_shared<ConnIDRegistry>();
        std::optional<platform::SocketAddress> localAddr{}; // of the socket, for people who read logs and traces
        std::optional<platform::SocketAddress> remoteAddr{};
        bool dontFragment = false; // what the socket does and can do
        bool ecn = false;
        quic::Logger logger = defaultLogger().WithPrefix("client");
    };
    /// Begins the handshake.
    static Result<std::unique_ptr<Connection>> create(Settings settings, Time now);
    ~Connection() override;

    // MARK: turns

    void receive(ReceivedDatagram datagram);
    /// For the trace: as many had to be dropped because they came faster than they were taken in.
    void missed(std::size_t datagrams) const;
    /// There is handshake data that should leave before more datagrams are taken in.
    bool hasHandshakeDataToSend() const;
    void onTimer(Time now);
    /// Nothing: all is sent that may be sent now.
    std::optional<OutgoingDatagram> nextDatagram(Time now);
    /// When the next turn is due at the latest; with a full socket, sending is no reason for one.
    Time nextDeadline(bool socketIsFull = false) const;

    // MARK: the end

    /// To be called when Error() is set: tells the streams, leaves the connection's IDs to the registry, and
    /// gives the last datagram, if there is one.
    std::optional<OutgoingDatagram> finish();

    /// Marks the connection for closing with an application's code; the first reason counts.
    void CloseWithError(ApplicationErrorCode code, const std::string& reason) override;
    /// The same, for errors of the transport.
    void closeLocal(const platform::Error& error) { close(error, false); }
    /// Without a word to the peer.
    void destroy(const platform::Error& error) { close(error, true); }
    /// Why the connection has ended; nothing while it lives.
    const std::optional<platform::Error>& Error() const override { return error_; }

    // MARK: for the application

    StreamsMap& Streams() override { return streams_; }
    bool HandshakeComplete() const override { return handshakeComplete_; }
    /// May data be sent before the handshake is complete? The server may still refuse it: then the streams end with
    /// Err0RTTRejected.
    bool EarlyDataReady() const { return earlyDataReady_; }
    /// Complete with the handshake.
    const platform::http::TlsState& TLS() const override { return cryptoSetup_->ConnectionState().TLS; }
    quic::Version Version() const { return version_; }
    /// Does this token prove that the server has forgotten the connection?
    bool IsActiveResetToken(ByteView token) const { return connIDManager_.IsActiveResetToken(token); }
    const ConnectionStats& Stats() const { return connStats_; }
    quic::ConnectionState ConnectionState() const;

    /// Fails when datagrams are switched off, here or there, when this one is too large (DatagramTooLargeError), and
    /// with ErrDatagramQueueFull until others have left.
    Result<> SendDatagram(ByteView payload) override;
    /// The oldest that has arrived; nothing when none waits.
    Result<std::optional<Bytes>> ReceiveDatagram() override;
    Trace* EventTrace() const override { return trace_.get(); }
    bool PeerTakesDatagrams() const override { return ConnectionState().SupportsDatagrams.Remote; }

private:
    Connection(const Settings& settings, const ConnectionID& srcConnID, const ConnectionID& destConnID, Time now);
    TransportParameters ownParameters() const;
    void close(const platform::Error& error, bool immediate);
    /// Closes with the error of `result`, if it has one.
    void closeOnFailure(const Result<>& result) {
        if (!result) closeLocal(result.error());
    }

    // Receiving.
    /// What all packets of a datagram have in common.
    struct Arrival {
        ECN ecn = ECN::Unsupported;
        Time time = noTime;
        std::uint32_t datagramID = 0; // for the trace
    };
    struct WaitingPacket {
        Bytes data;
        Arrival arrival;
    };
    Result<> handleDatagram(ReceivedDatagram& datagram);
    Result<> handlePackets(MutableBytes data, const Arrival&);
    Result<> handleLongHeaderPacket(const Header& header, MutableBytes packet, const Arrival&);
    Result<> handleShortHeaderPacket(MutableBytes packet, bool isCoalesced, const Arrival&);
    Result<> handleUnpacked(const UnpackedPacket& packet, const Arrival&);
    Result<> handleUnpackError(const platform::Error& error, std::string_view typeName, ByteView packet,
                               const Arrival&);
    void handleRetryPacket(const Header& header, ByteView packet, const Arrival&);
    Result<> handleVersionNegotiationPacket(ByteView datagram, const Arrival&);
    void handleFirstPacket(const Header& header);
    void switchDestConnID(const ConnectionID& id);

    // Frames and the handshake.
    Result<bool> handleFrames(const UnpackedPacket& packet, const Arrival&);
    Result<> handleFrame(Frame& frame, const UnpackedPacket& packet, Time rcvTime);
    Result<> handleDatagramFrame(DatagramFrame frame);
    Result<> handleAckFrame(const AckFrame& frame, EncryptionLevel level, Time rcvTime);
    Result<> handleCryptoFrame(const CryptoFrame& frame, EncryptionLevel level, Time now);
    Result<> handleHandshakeEvents(Time now);
    void handleHandshakeComplete();
    Result<> handleHandshakeConfirmed(Time now);
    Result<> dropEncryptionLevel(EncryptionLevel level, Time now);
    void restoreTransportParameters(TransportParameters parameters);
    Result<> handleTransportParameters(TransportParameters parameters);
    Result<> checkTransportParameters(const TransportParameters& parameters) const;
    void applyTransportParameters();
    StreamFlowController newFlowController(StreamID id);

    // Sending.
    PacketPacker::Packed packNext(SendMode mode, Time now);
    PacketPacker::Packed packAckOnly(Time now);
    PacketPacker::Packed packProbe(SendMode mode, Time now);
    PacketPacker::Packed packAny(Time now);
    std::optional<OutgoingDatagram> packConnectionClose();
    Result<OutgoingDatagram> registerSent(PackedDatagram datagram, ECN ecn, Time now);

    // Debug lines.
    void logSent(const PackedDatagram& datagram, ECN ecn) const;
    void logShortHeader(const ConnectionID& destination, PacketNumber, PacketNumberLen, KeyPhaseBit) const;

    // Tracing; each does nothing without a recorder.
    static std::uint32_t datagramID(ByteView datagram);
    void record(const TraceEvent& event) const {
        if (recorder_) recorder_->RecordEvent(event);
    }
    void recordStarted(const Settings& settings) const;
    void recordSent(const PackedDatagram& datagram, ECN ecn) const;
    void recordReceived(const UnpackedPacket& packet, std::vector<trace::Frame> frames, const Arrival&) const;
    void recordRetry(const Header& header, std::size_t size, const Arrival&) const;
    void recordDropped(const trace::PacketHeader& header, std::size_t size, std::string_view trigger,
                       const Arrival&) const;
    void recordClosed() const;
    ByteCount maxPacketSize() const;

    // Time.
    Time idleTimeoutStart() const;
    Time nextIdleTimeoutTime() const;
    Time nextKeepAliveTime() const;

    const quic::Config config_;
    const quic::Version version_;
    const bool versionNegotiated_;
    const bool dontFragment_;
    const std::string tokenStoreKey_;
    Logger logger_;

    const ConnectionID srcConnID_;
    const ConnectionID origDestConnID_;
    ConnectionID handshakeDestConnID_; // of our long headers
    std::optional<ConnectionID> retrySrcConnID_;

    std::shared_ptr<Trace> trace_;
    std::shared_ptr<Recorder> recorder_;
    RTTStats rttStats_;
    ConnectionStats connStats_;
    ConnectionFlowController connFlowController_;
    Framer framer_;
    StreamsMap streams_;
    CryptoStreamManager cryptoStreams_{Perspective::Client};
    RetransmissionQueue retransmissionQueue_;
    ConnIDManager connIDManager_; // the server's
    ConnIDGenerator connIDGenerator_; // our own
    DatagramQueue datagramQueue_;
    FrameParser frameParser_;
    ReceivedPacketHandler receivedPacketHandler_;
    SentPacketHandler sentPacketHandler_;
    std::unique_ptr<CryptoSetup> cryptoSetup_;
    std::optional<PacketUnpacker> unpacker_;
    std::optional<PacketPacker> packer_;
    std::optional<MtuDiscoverer> mtuDiscoverer_; // once the server's limits are known
    ByteCount maxDatagramSize_; // that congestion control knows of
    std::optional<TransportParameters> peerParams_;

    bool receivedFirstPacket_ = false;
    bool receivedRetry_ = false;
    bool sentFirstPacket_ = false;
    bool droppedInitialKeys_ = false;
    bool earlyDataReady_ = false;
    bool handshakeComplete_ = false;
    bool handshakeConfirmed_ = false;

    /// Packets that came before their keys.
    std::vector<WaitingPacket> undecryptablePackets_;
    std::vector<WaitingPacket> undecryptablePacketsToProcess_;

    const Time creationTime_;
    Time lastPacketReceivedTime_;
    Time firstAckElicitingPacketAfterIdleSentTime_ = noTime;
    Duration idleTimeout_{};
    Duration keepAliveInterval_{};
    bool keepAlivePingSent_ = false;

    /// Why the last call of nextDatagram gave nothing.
    enum class Blocked { No, CongestionLimited, Hard };
    Blocked blocked_ = Blocked::No;
    Time pacingDeadline_ = noTime;

    std::optional<platform::Error> error_;
    bool closeImmediately_ = false;
};

} // namespace engine::quic
