#pragma once
// What the kernel puts in front of a packet of a TUN device that was opened with IFF_VNET_HDR. The system's own
// header for it, linux/virtio_net.h, is no C++, and Debian 12's lacks the newer values.

#include <cstdint>

namespace platform {

struct OffloadHeader {
    enum Flags : std::uint8_t {
        nothing = 0,
        needsChecksum = 1, // the field holds only the sum of the pseudo-header
        dataIsValid = 2,   // the checksum was verified
    };
    enum Bundle : std::uint8_t {
        none = 0,
        tcpIPv4 = 1,
        tcpIPv6 = 4,
        udp = 5,
        withCongestionMark = 0x80, // beside tcpIPv4 or tcpIPv6
    };

    std::uint8_t flags = 0;
    std::uint8_t bundle = none;
    std::uint16_t headerSize = 0;
    std::uint16_t segmentSize = 0; // payload of each packet, the last may have less
    std::uint16_t checksumStart = 0;
    std::uint16_t checksumOffset = 0; // from there
};
static_assert(sizeof(OffloadHeader) == 10);

} // namespace platform
