#pragma once
// The CUBIC window curve (RFC 9438) for one connection, in integer arithmetic. The congestion controller
// asks it for the window unless it runs as NewReno.

#include "engine/quic/wire/Types.h"

namespace engine::quic {

class Cubic {
public:
    /// Forgets everything, as after a timeout.
    void Reset() { *this = Cubic(); }

    /// Ends the epoch: time spent without using the whole window must not move the curve.
    void OnApplicationLimited() { epoch_ = {}; }

    ByteCount CongestionWindowAfterPacketLoss(ByteCount currentCongestionWindow);

    ByteCount CongestionWindowAfterAck(ByteCount ackedBytes, ByteCount currentCongestionWindow, Duration delayMin,
                                       Time eventTime);

private:
    Time epoch_ = noTime; // start of the curve; unset without one
    ByteCount lastMaxCongestionWindow_ = 0;
    ByteCount ackedBytesCount_ = 0;
    ByteCount estimatedTCPcongestionWindow_ = 0; // what Reno would have
    ByteCount originPointCongestionWindow_ = 0;
    std::uint32_t timeToOriginPoint_ = 0; // in 1/1024 s
};

} // namespace engine::quic
