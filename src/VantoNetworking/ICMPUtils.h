#pragma once
// The echo requests of this module's pinger, and how it knows their answers. Pure functions.

#include "VantoNetworking/PingError.h"
#include "coding/Enum.h"
#include "platform/Bytes.h"
#include "platform/Uuid.h"

#include <array>
#include <set>

namespace kestovane::VantoNetworking {

CODING_ENUM(ICMPType, std::uint8_t, (EchoReply, 0), (EchoRequest, 8))

/// The first 20 bytes of an IPv4 packet. The 16-bit fields are in network order.
struct IPHeader {
    std::uint8_t versionAndHeaderLength = 0;
    std::uint8_t differentiatedServices = 0;
    std::uint16_t totalLength = 0;
    std::uint16_t identification = 0;
    std::uint16_t flagsAndFragmentOffset = 0;
    std::uint8_t timeToLive = 0;
    std::uint8_t protocol = 0;
    std::uint16_t headerChecksum = 0;
    std::array<std::uint8_t, 4> sourceAddress{};
    std::array<std::uint8_t, 4> destinationAddress{};
};
static_assert(sizeof(IPHeader) == 20);

namespace ICMPUtils {

/// The ICMP message: its header, the fingerprint, and as many random bytes as `payloadSize` has beyond the
/// fingerprint's 16. That must be an even number.
platform::Result<platform::Bytes> makeEchoRequest(std::uint16_t identifier, std::uint16_t sequenceIndex,
                                                  const platform::Uuid& fingerprint, std::int64_t payloadSize);

/// Checks a received IPv4 packet. True: it answers the request in flight. False: it is somebody else's, or answers
/// a request that was given up. Fails for a damaged or unexpected answer.
platform::Result<bool> validateResponse(platform::ByteView packet, const platform::Uuid& fingerprint,
                                        std::uint16_t identifier, const std::set<std::uint16_t>& erroredIndices,
                                        std::uint16_t sequenceIndex);

/// The checksum of an ICMP message as it lies in memory, whatever stands in its place; never 0.
platform::Result<std::uint16_t> computeChecksum(platform::ByteView message);

/// Where the ICMP message of a received packet begins.
std::optional<std::size_t> icmpHeaderOffset(platform::ByteView packet);

} // namespace ICMPUtils

} // namespace kestovane::VantoNetworking
