#pragma once
// DNS in whole IP packets, as they come from a tunnel device: finds the query, frames the answer. Pure functions
// over the caller's bytes; any thread.

#include "platform/Bytes.h"
#include "platform/Error.h"

namespace engine::dnspacket {

/// Where the DNS message starts in an IPv4 or IPv6 packet that carries UDP to port 53; -1 for every other packet.
/// Called for each packet that leaves the computer.
std::ptrdiff_t IndexDNSMessage(platform::ByteView packet);

/// Writes the packet that takes `payload` back to the sender of `request` into `dst`, and returns the part
/// written. `dst` may start with the request itself, which is then overwritten; it must not overlap it otherwise,
/// nor the payload.
platform::Result<std::span<std::uint8_t>> ResponseTo(std::span<std::uint8_t> dst, platform::ByteView request,
                                                     platform::ByteView payload);
/// The same into a buffer of its own.
platform::Result<platform::Bytes> ResponseTo(platform::ByteView request, platform::ByteView payload);

} // namespace engine::dnspacket
