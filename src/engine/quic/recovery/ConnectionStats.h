#pragma once
// A connection's traffic counters. The sent-packet handler counts what is sent and received, the congestion
// controller what is lost. Used under the connection's lock.

#include <cstdint>

namespace engine::quic {

struct ConnectionStats {
    std::uint64_t BytesSent = 0;
    std::uint64_t PacketsSent = 0;
    std::uint64_t BytesReceived = 0;
    std::uint64_t PacketsReceived = 0;
    std::uint64_t BytesLost = 0;
    std::uint64_t PacketsLost = 0;
};

} // namespace engine::quic
