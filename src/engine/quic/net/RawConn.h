#pragma once
// A UDP socket as QUIC needs it: whole datagrams with their ECN marks and both their addresses, never fragmented.
// Reading is for one thread, the transport's; writing is safe from any.

#include "engine/quic/wire/Logger.h"
#include "engine/quic/wire/Types.h"
#include "platform/Descriptor.h"
#include "platform/SocketAddress.h"

#include <optional>

namespace engine::quic {

using platform::Result;
using platform::SocketAddress;

/// What a socket does and can do.
struct connCapabilities {
    bool DF = false;  // datagrams that are too large for the path are lost, not cut: its size can be searched for
    bool ECN = false; // they may carry a mark
};

/// Where a datagram arrived; an answer with the same comes from there.
struct packetInfo {
    std::optional<SocketAddress> addr{}; // its port says nothing
    std::uint32_t ifIndex = 0;
};

struct receivedPacket {
    Bytes data;
    SocketAddress remoteAddr;
    ECN ecn = ECN::Unsupported;
    packetInfo info{};
};

class RawConn {
public:
    /// Takes over an IPv4 or IPv6 UDP socket, which gets a port if it has none. Whatever it can't do is done without;
    /// errors are those of the socket itself.
    static Result<RawConn> wrapConn(platform::Descriptor socket, const Logger& logger);

    int descriptor() const { return socket_.get(); }
    SocketAddress LocalAddr() const;
    const connCapabilities& capabilities() const { return capabilities_; }

    /// Nothing when no datagram waits.
    Result<std::optional<receivedPacket>> ReadPacket() const;
    /// False when the socket is full: try again once it is writable. A datagram that is too large counts as sent: it
    /// is lost on the way, as far as QUIC is concerned. An unset `ecn` marks nothing.
    Result<bool> WritePacket(ByteView data, const SocketAddress& remote, ECN ecn = ECN::Unsupported,
                             const packetInfo& from = {}) const;

private:
    RawConn(platform::Descriptor socket, int family) : socket_(std::move(socket)), family_(family) {}
    Result<> enableControlData(const Logger& logger);

    platform::Descriptor socket_;
    int family_;
    connCapabilities capabilities_;
};

} // namespace engine::quic
