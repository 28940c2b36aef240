#pragma once

#include "platform/packets/OffloadHeader.h"

#include <array>
#include <cstddef>
#include <span>

namespace platform {

/// Makes finished packets out of what the kernel delivers from a TUN device with offloads: up to 64 KB of one
/// flow as a single packet, and checksums that are left to the reader. Works in place: the header of each
/// packet is written in front of its payload, over the end of the packet before.
class PacketSplitter {
public:
    /// `bundle` must stay until the last `next`.
    void start(const OffloadHeader&, std::span<std::uint8_t> bundle);

    /// The next packet, which may be changed, valid until the next call; empty after the last one.
    std::span<std::uint8_t> next();

private:
    std::span<std::uint8_t> bundle_;
    std::size_t transport_ = 0;   // offset of the TCP or UDP header
    std::size_t headerSize_ = 0;  // IP and TCP or UDP
    std::size_t segmentSize_ = 0; // 0: `bundle_` is a single packet, and finished
    std::size_t done_ = 0;        // payload handed out
    std::uint16_t count_ = 0;
    std::uint8_t protocol_ = 0;
    std::array<std::uint8_t, 192> header_{};
};

} // namespace platform
