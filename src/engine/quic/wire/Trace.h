#pragma once
// What a connection can tell a recorder about its life, as structured events in the vocabulary of qlog. Nothing is
// built or recorded unless the connection's settings name a tracer.

#include "engine/quic/wire/Frames.h"
#include "engine/quic/wire/TransportParameters.h"

#include <memory>
#include <string_view>
#include <typeindex>

namespace engine::quic {

/// One of the records below, or of another layer's, during a call of RecordEvent.
class TraceEvent {
public:
    template <class Record>
    TraceEvent(const Record& record) : name_(record.Name()), type_(typeid(Record)), record_(&record) {}

    /// "transport:packet_sent"
    std::string_view Name() const { return name_; }
    /// Null unless the event is a Record.
    template <class Record>
    const Record* as() const {
        return type_ == typeid(Record) ? static_cast<const Record*>(record_) : nullptr;
    }

private:
    std::string_view name_;
    std::type_index type_;
    const void* record_;
};

/// Called by one thread at a time; must not wait.
class Recorder {
public:
    virtual ~Recorder() = default;
    virtual void RecordEvent(const TraceEvent&) = 0;
    /// No more events will come.
    virtual void Close() = 0;
};

/// Of one connection, over all its attempts.
class Trace {
public:
    virtual ~Trace() = default;
    virtual bool SupportsSchemas(std::string_view schema) const = 0;
    /// Null when nobody listens.
    virtual std::shared_ptr<Recorder> AddProducer() = 0;
};

/// "initial", "handshake", "0RTT" or "1RTT"
std::string_view tracedPacketType(EncryptionLevel level);

/// The library's version, for the header of a trace. No build has a number.
inline constexpr std::string_view libraryVersion = "(devel)";

namespace trace {

/// Bytes on the wire; 0 when not given.
struct RawInfo {
    ByteCount Length = 0;
    ByteCount PayloadLength = 0;
};

struct PacketHeader {
    std::string_view PacketType;
    quic::PacketNumber PacketNumber = noPacketNumber;
    quic::KeyPhaseBit KeyPhaseBit = quic::KeyPhaseBit::Undefined;
    quic::Version Version = quic::Version::Unknown;
    ConnectionID SrcConnectionID{};
    ConnectionID DestConnectionID{};
    ByteView Token{}; // of a Retry
};

// The frames of a packet; those that carry data appear without it.

struct StreamFrame {
    quic::StreamID StreamID = 0;
    ByteCount Offset = 0;
    ByteCount Length = 0;
    bool Fin = false;
};
struct CryptoFrame {
    ByteCount Offset = 0;
    ByteCount Length = 0;
};
struct DatagramFrame {
    ByteCount Length = 0;
};
using Frame = std::variant<quic::Frame, StreamFrame, CryptoFrame, DatagramFrame>;
Frame tracedFrame(const quic::Frame&);

struct PathEndpointInfo {
    std::optional<Endpoint<4>> IPv4{};
    std::optional<Endpoint<16>> IPv6{};
};

// The connection.

struct StartedConnection {
    PathEndpointInfo Local;
    PathEndpointInfo Remote;
    std::string_view Name() const { return "transport:connection_started"; }
};
struct VersionInformation {
    std::vector<Version> ClientVersions{};
    std::vector<Version> ServerVersions{};
    Version ChosenVersion = Version::Unknown;
    std::string_view Name() const { return "transport:version_information"; }
};
struct ParametersSet {
    bool Restore = false; // from a session of an earlier connection
    bool SentByPeer = false;
    const TransportParameters& Parameters;
    std::string_view Name() const { return Restore ? "transport:parameters_restored" : "transport:parameters_set"; }
};
struct ALPNInformation {
    std::string ChosenALPN;
    std::string_view Name() const { return "transport:alpn_information"; }
};
struct ConnectionClosed {
    bool ByPeer = false;
    std::optional<TransportErrorCode> ConnectionError{};
    std::optional<ApplicationErrorCode> ApplicationError{};
    std::string Reason{};
    std::string_view Trigger{}; // "idle_timeout", "stateless_reset", "version_mismatch"
    std::string_view Name() const { return "transport:connection_closed"; }
};

// Packets. The datagram's ID is the same for all packets in it: its CRC-32, but 0 when it begins with a received 1-RTT
// packet.

struct PacketSent {
    PacketHeader Header;
    RawInfo Raw;
    std::uint32_t DatagramID = 0;
    std::vector<Frame> Frames;
    std::string ECN; // "" without a mark
    std::string_view Name() const { return "transport:packet_sent"; }
};
struct PacketReceived {
    PacketHeader Header;
    RawInfo Raw;
    std::uint32_t DatagramID = 0;
    std::vector<Frame> Frames;
    std::string ECN;
    std::string_view Name() const { return "transport:packet_received"; }
};
struct VersionNegotiationReceived {
    ArbitraryLenConnectionID SrcConnectionID;
    ArbitraryLenConnectionID DestConnectionID;
    std::vector<Version> SupportedVersions;
    std::string_view Name() const { return "transport:packet_received"; }
};
struct PacketBuffered {
    PacketHeader Header;
    RawInfo Raw;
    std::uint32_t DatagramID = 0;
    std::string_view Name() const { return "transport:packet_buffered"; }
};
struct PacketDropped {
    PacketHeader Header;
    RawInfo Raw;
    std::uint32_t DatagramID = 0;
    std::string_view Trigger;
    std::string_view Name() const { return "transport:packet_dropped"; }
};

// Loss recovery.

struct MTUUpdated {
    ByteCount Value = 0;
    bool Done = false; // the search is over
    std::string_view Name() const { return "recovery:mtu_updated"; }
};
struct MetricsUpdated {
    Duration MinRTT{};
    Duration SmoothedRTT{};
    Duration LatestRTT{};
    Duration RTTVariance{};
    ByteCount CongestionWindow = 0;
    ByteCount BytesInFlight = 0;
    std::string_view Name() const { return "recovery:metrics_updated"; }
    friend bool operator==(const MetricsUpdated&, const MetricsUpdated&) = default;
};
struct PTOCountUpdated {
    std::uint32_t PTOCount = 0;
    std::string_view Name() const { return "recovery:metrics_updated"; }
};
struct PacketLost {
    PacketHeader Header;
    std::string_view Trigger; // "reordering_threshold" or "time_threshold"
    std::string_view Name() const { return "recovery:packet_lost"; }
};
/// The packet had arrived after all.
struct SpuriousLoss {
    quic::EncryptionLevel EncryptionLevel;
    quic::PacketNumber PacketNumber;
    quic::PacketNumber Reordering; // how many later packets overtook it
    Duration Time;                 // since it was sent
    std::string_view Name() const { return "recovery:spurious_loss"; }
};
struct LossTimerUpdated {
    std::string_view Type;        // "set", "expired" or "cancelled"
    std::string_view TimerType{}; // "ack", "pto" or "path_probe"
    quic::EncryptionLevel EncryptionLevel = quic::EncryptionLevel::Initial;
    quic::Time Time = noTime;
    std::string_view Name() const { return "recovery:loss_timer_updated"; }
};
struct CongestionStateUpdated {
    std::string_view State; // "slow_start", "congestion_avoidance", "recovery" or "application_limited"
    std::string_view Name() const { return "recovery:congestion_state_updated"; }
};
struct ECNStateUpdated {
    std::string_view State; // "testing", "unknown", "capable" or "failed"
    std::string_view Name() const { return "recovery:ecn_state_updated"; }
};

// Keys.

struct KeyUpdated {
    quic::EncryptionLevel EncryptionLevel;
    bool ByPeer = false;
    std::uint64_t KeyPhase = 0;
    std::string_view Name() const { return "security:key_updated"; }
};
struct KeyDiscarded {
    quic::EncryptionLevel EncryptionLevel;
    std::uint64_t KeyPhase = 0;
    std::string_view Name() const { return "security:key_discarded"; }
};

} // namespace trace

} // namespace engine::quic
