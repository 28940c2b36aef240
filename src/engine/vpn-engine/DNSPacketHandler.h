#pragma once

#include "platform/Bytes.h"

namespace engine::vpn_engine {

/// Sees the DNS queries that are about to leave through the tunnel. Called from the device's threads, several at
/// once, and must not wait.
class DNSPacketHandler {
public:
    virtual ~DNSPacketHandler() = default;

    /// `packet` is a whole IP packet, with the DNS message from `offset` on; it is the caller's, so what is kept
    /// must be copied. True means that the handler takes care of the query; otherwise it goes its way.
    virtual bool HandleDNSPacket(platform::ByteView packet, std::size_t offset) = 0;

    /// Comes once, when the handler is taken out; calls may still be under way. Afterwards it must not use the
    /// device any more.
    virtual void Close() = 0;
};

} // namespace engine::vpn_engine
