#include "engine/quic/recovery/Cubic.h"

#include <algorithm>
#include <cmath>

namespace engine::quic {

using namespace std::chrono_literals;

namespace {

// The formulas count in datagrams of this size, whatever the path allows.
constexpr ByteCount datagramSize = 1280;

constexpr int cubeScale = 40;    // 1024 * 1024^3: the cube of a time in 1/1024 s, and the factor below
constexpr int windowScale = 410; // 0.4 * 1024
constexpr ByteCount cubeFactor = (ByteCount{1} << cubeScale) / windowScale / datagramSize;

constexpr int numConnections = 1;
constexpr float beta = (numConnections - 1 + 0.7F) / numConnections;
constexpr float betaLastMax = (numConnections - 1 + 0.85F) / numConnections;
constexpr float alpha = 3 * numConnections * numConnections * (1 - beta) / (1 + beta);

} // namespace

ByteCount Cubic::CongestionWindowAfterPacketLoss(ByteCount currentCongestionWindow) {
    if (currentCongestionWindow + datagramSize < lastMaxCongestionWindow_) {
        // Cut before the old maximum was reached again: somebody else wants a share, so aim lower.
        lastMaxCongestionWindow_ = static_cast<ByteCount>(betaLastMax * static_cast<float>(currentCongestionWindow));
    } else {
        lastMaxCongestionWindow_ = currentCongestionWindow;
    }
    epoch_ = {};
    return static_cast<ByteCount>(static_cast<float>(currentCongestionWindow) * beta);
}

ByteCount Cubic::CongestionWindowAfterAck(ByteCount ackedBytes, ByteCount currentCongestionWindow, Duration delayMin,
                                          Time eventTime) {
    ackedBytesCount_ += ackedBytes;
    if (epoch_ == noTime) {
        epoch_ = eventTime;
        ackedBytesCount_ = ackedBytes;
        estimatedTCPcongestionWindow_ = currentCongestionWindow;
        if (currentCongestionWindow < lastMaxCongestionWindow_) {
            auto distance = static_cast<double>(cubeFactor * (lastMaxCongestionWindow_ - currentCongestionWindow));
            timeToOriginPoint_ = static_cast<std::uint32_t>(std::cbrt(distance));
            originPointCongestionWindow_ = lastMaxCongestionWindow_;
        } else {
            timeToOriginPoint_ = 0;
            originPointCongestionWindow_ = currentCongestionWindow;
        }
    }

    std::int64_t elapsed = (eventTime + delayMin - epoch_) / 1us * 1024 / 1'000'000;
    // 128 bits: the cube leaves 64 after some 25 s without a loss.
    __extension__ using Wide = __int128;
    Wide offset = std::abs(static_cast<std::int64_t>(timeToOriginPoint_) - elapsed);
    Wide delta = (windowScale * datagramSize * offset * offset * offset) >> cubeScale;
    Wide curve =
        timeToOriginPoint_ < elapsed ? originPointCongestionWindow_ + delta : originPointCongestionWindow_ - delta;

    // Half the acknowledged bytes at most, so that a long pause doesn't end in a burst.
    Wide limit = currentCongestionWindow + ackedBytesCount_ / 2;
    auto target = static_cast<ByteCount>(std::min(curve, limit));

    estimatedTCPcongestionWindow_ +=
        static_cast<ByteCount>(static_cast<float>(ackedBytesCount_) * alpha * static_cast<float>(datagramSize) /
                               static_cast<float>(estimatedTCPcongestionWindow_));
    ackedBytesCount_ = 0;
    return std::max(target, estimatedTCPcongestionWindow_);
}

} // namespace engine::quic
