#pragma once
// The sending half of loss recovery (RFC 9002). It hands out packet numbers, remembers every packet until it
// is acknowledged or lost, tells the frames' owners about their fate, runs the one loss-detection timer, and
// says what may be sent next. The connection calls it under its lock and passes the time in.

#include "engine/quic/recovery/CubicSender.h"
#include "engine/quic/recovery/ECNTracker.h"
#include "engine/quic/recovery/LostPacketTracker.h"
#include "engine/quic/recovery/PacketNumberGenerator.h"
#include "engine/quic/recovery/SentPacketHistory.h"
#include "engine/quic/wire/Logger.h"

#include <functional>
#include <memory>
#include <optional>

namespace engine::quic {

/// What may be sent now.
enum class SendMode : std::uint8_t {
    None,
    Ack, // packets that nobody has to acknowledge
    PTOInitial,
    PTOHandshake,
    PTOAppData, // a probe of the level, whatever congestion control says
    PacingLimited,
    Any,
};
std::string String(SendMode);

class SentPacketHandler {
public:
    struct Settings {
        PacketNumber InitialPacketNumber = 0;
        ByteCount InitialMaxDatagramSize = 0;
        quic::Perspective Perspective = quic::Perspective::Client;
        bool ClientAddressValidated = false; // matters to a server only
        bool EnableECN = false;
        quic::Recorder* Recorder = nullptr; // must outlive the handler
    };

    /// `rttStats` and `connStats` must outlive the handler. `ignorePacketsBelow` hears which of the peer's
    /// 1-RTT packets need no further acknowledgement.
    SentPacketHandler(const Settings& settings, RTTStats& rttStats, ConnectionStats& connStats,
                      std::function<void(PacketNumber)> ignorePacketsBelow, Logger logger);

    // MARK: sending

    quic::SendMode SendMode(Time now) const;
    /// When the pacer lets the next packet go; `noTime` for now.
    Time TimeUntilSend() const { return congestion_->TimeUntilSend(); }
    ECN ECNMode(bool isShortHeaderPacket);

    struct Peeked {
        PacketNumber Number;
        PacketNumberLen Length;
    };
    Peeked PeekPacketNumber(EncryptionLevel level) const;
    /// Uses up the number that was peeked.
    PacketNumber PopPacketNumber(EncryptionLevel level);

    /// To be called for every packet, in the order of their numbers.
    void SentPacket(PacketNumber number, ECN ecn, Packet packet);

    /// For a probe without new data: hands the frames of the oldest packet back to their owners, as if it
    /// were lost. False when there is none.
    bool QueueProbePacket(EncryptionLevel level);

    void SetMaxDatagramSize(ByteCount size) { congestion_->SetMaxDatagramSize(size); }

    // MARK: receiving

    void ReceivedBytes(ByteCount count, Time now);
    void ReceivedPacket(EncryptionLevel level, Time now);
    /// True when the ACK newly acknowledges a 1-RTT packet. An error ends the connection.
    Result<bool> ReceivedAck(const AckFrame& ack, EncryptionLevel level, Time rcvTime);

    // MARK: time

    /// When `OnLossDetectionTimeout` is due; `noTime` for never.
    Time GetLossDetectionTimeout() const { return alarm_.Time; }
    Result<> OnLossDetectionTimeout(Time now);

    // MARK: changes of the connection

    /// Forgets the space of keys that were dropped; nothing happens when it is gone already.
    void DropPackets(EncryptionLevel level, Time now);
    void ResetForRetry(Time now);
    void MigratedPath(Time now, ByteCount initialMaxDatagramSize);

private:
    struct PacketNumberSpace {
        explicit PacketNumberSpace(PacketNumberGenerator generator) : pns(std::move(generator)) {}
        SentPacketHistory history;
        PacketNumberGenerator pns;
        Time lossTime = noTime;
        Time lastAckElicitingPacketTime = noTime;
        PacketNumber largestAcked = noPacketNumber;
        PacketNumber largestSent = noPacketNumber;
    };
    struct Deadline {
        Time time = noTime;
        EncryptionLevel level = EncryptionLevel::Initial;
        /// The earlier one; on a tie the first offered.
        void offer(Time other, EncryptionLevel otherLevel);
    };

    /// Null once the space was dropped.
    PacketNumberSpace* spaceOf(EncryptionLevel level);
    const PacketNumberSpace* spaceOf(EncryptionLevel level) const;
    static bool hasOutstandingPackets(const std::optional<PacketNumberSpace>& space);

    // Acknowledgement.
    Result<bool> detectAndRemoveAckedPackets(PacketNumberSpace& space, const AckFrame& ack, EncryptionLevel level);
    void sampleRTT(const AckFrame& ack, EncryptionLevel level, Time rcvTime, bool hasAckEliciting);
    void logUpdatedRTT() const;
    void detectSpuriousLosses(const AckFrame& ack, Time rcvTime);

    // Loss.
    void detectLostPackets(EncryptionLevel level, Time now);
    void detectLostPathProbes(Time now);
    void queueFramesForRetransmission(Packet& packet);
    void removeFromBytesInFlight(const Packet& packet);

    // The timer.
    Result<> handleLossDetectionTimeout(Time now);
    void setLossDetectionTimer(Time now);
    void setAlarm(const trace::LossTimerUpdated& alarm);
    trace::LossTimerUpdated nextAlarm(Time now) const;
    Deadline getLossTimeAndSpace() const;
    Deadline getPTOTimeAndSpace(Time now) const;
    Duration getScaledPTO(bool includeMaxAckDelay) const;

    template <class Record>
    void record(const Record& event) const {
        if (recorder_) recorder_->RecordEvent(event);
    }
    void recordMetrics();
    void setPTOCount(std::uint32_t count);

    bool isAmplificationLimited() const;
    void newCongestionController(ByteCount initialMaxDatagramSize);

    std::optional<PacketNumberSpace> initialPackets_;
    std::optional<PacketNumberSpace> handshakePackets_;
    std::optional<PacketNumberSpace> appDataPackets_; // always there
    LostPacketTracker lostPackets_;
    Time largestAckedTime_ = noTime; // when the packet of the last RTT sample was sent

    // A server may send only three times what it received until it has validated the client's address. A
    // client must keep the server able to send until the server has done so.
    bool peerCompletedAddressValidation_;
    bool peerAddressValidated_;
    ByteCount bytesReceived_ = 0;
    ByteCount bytesSent_ = 0;
    bool handshakeConfirmed_ = false;

    std::vector<NumberedPacket> ackedPackets_; // scratch, empty between calls
    ByteCount bytesInFlight_ = 0;

    std::uint32_t ptoCount_ = 0;
    quic::SendMode ptoMode_ = quic::SendMode::None;
    int numProbesToSend_ = 0;
    trace::LossTimerUpdated alarm_; // as it's recorded; no time when none is set

    const Perspective perspective_;
    RTTStats& rttStats_;
    ConnectionStats& connStats_;
    std::unique_ptr<CubicSender> congestion_;
    std::optional<ECNTracker> ecnTracker_;
    const std::function<void(PacketNumber)> ignorePacketsBelow_;
    Logger logger_;
    Recorder* const recorder_;
    trace::MetricsUpdated recordedMetrics_;
};

} // namespace engine::quic
