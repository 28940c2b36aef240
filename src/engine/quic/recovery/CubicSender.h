#pragma once
// The congestion controller: how much may be in flight (NewReno or CUBIC, with hybrid slow start) and how
// fast it may leave (the pacer). The sent-packet handler owns one per path and reports everything to it.

#include "engine/quic/recovery/ConnectionStats.h"
#include "engine/quic/recovery/Cubic.h"
#include "engine/quic/recovery/HybridSlowStart.h"
#include "engine/quic/recovery/Pacer.h"
#include "engine/quic/recovery/RTTStats.h"
#include "engine/quic/wire/Trace.h"

namespace engine::quic {

class CubicSender {
public:
    enum class Growth { NewReno, Cubic };

    /// `rttStats` and `connStats` must outlive the controller.
    CubicSender(const RTTStats& rttStats, ConnectionStats& connStats, Growth growth, ByteCount initialMaxDatagramSize,
                Recorder* recorder = nullptr);
    CubicSender(const CubicSender&) = delete; // the pacer asks this object for its rate
    CubicSender& operator=(const CubicSender&) = delete;

    // What the sender asks.
    bool CanSend(ByteCount bytesInFlight) const { return bytesInFlight < congestionWindow_; }
    bool HasPacingBudget(Time now) const { return pacer_.Budget(now) >= maxDatagramSize_; }
    /// When the next packet may leave; unset when it may at once.
    Time TimeUntilSend() const { return pacer_.TimeUntilSend(); }
    ByteCount GetCongestionWindow() const { return congestionWindow_; }
    std::uint64_t BandwidthEstimate() const; // bits per second
    bool InSlowStart() const { return congestionWindow_ < slowStartThreshold_; }
    bool InRecovery() const;

    // What it reports.
    void OnPacketSent(Time sentTime, PacketNumber number, ByteCount size, bool isRetransmittable);
    void OnPacketAcked(PacketNumber number, ByteCount ackedBytes, ByteCount priorInFlight, Time eventTime);
    /// A lost packet, or with `lostBytes` 0 a packet that the network marked instead of dropping.
    void OnCongestionEvent(PacketNumber number, ByteCount lostBytes);
    void MaybeExitSlowStart();
    /// Only ever grows; a smaller size is a fault of the caller.
    void SetMaxDatagramSize(ByteCount size);

private:
    ByteCount maxCongestionWindow() const { return 10'000 * maxDatagramSize_; }
    ByteCount minCongestionWindow() const { return 2 * maxDatagramSize_; }
    bool isCwndLimited(ByteCount bytesInFlight) const;
    void recordState(std::string_view state);
    void maybeIncreaseCwnd(ByteCount ackedBytes, ByteCount priorInFlight, Time eventTime);

    const RTTStats& rttStats_;
    ConnectionStats& connStats_;
    const Growth growth_;
    ByteCount maxDatagramSize_;

    ByteCount congestionWindow_;
    ByteCount slowStartThreshold_ = maxByteCount;
    std::uint64_t numAckedPackets_ = 0; // NewReno's way to the next increase

    PacketNumber largestSentPacketNumber_ = noPacketNumber;
    PacketNumber largestAckedPacketNumber_ = noPacketNumber;
    PacketNumber largestSentAtLastCutback_ = noPacketNumber;

    HybridSlowStart hybridSlowStart_;
    Cubic cubic_;
    Pacer pacer_;

    Recorder* const recorder_;
    std::string_view recordedState_;
};

} // namespace engine::quic
