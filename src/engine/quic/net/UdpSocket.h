#pragma once
// The UDP socket of one connection: datagrams to and from one server, with their ECN marks, never fragmented.
// Belongs to the connection's thread.

#include "engine/quic/conn/Connection.h"
#include "platform/Descriptor.h"

#include <netinet/in.h>

namespace engine::quic {

class UdpSocket {
public:
    /// Takes over an IPv4 UDP socket. Whatever it can't do is done without; errors are those of the socket itself.
    static Result<UdpSocket> wrap(platform::Descriptor socket, const sockaddr_in& remote, Logger logger);

    void close() { socket_.reset(); }
    int descriptor() const { return socket_.get(); }
    /// Datagrams that are too large for the path are lost, not cut: its size can be searched for.
    bool dontFragment() const { return dontFragment_; }
    bool ecn() const { return ecn_; }
    sockaddr_in localAddress() const;
    const sockaddr_in& remoteAddress() const { return remote_; }

    /// The next datagram of the server; nothing when none waits. All others are dropped: nobody else has a say in
    /// the connection.
    Result<std::optional<ReceivedDatagram>> receive(Time now);
    /// False when the socket is full: try again once it is writable.
    Result<bool> send(const OutgoingDatagram&);

private:
    UdpSocket(platform::Descriptor socket, const sockaddr_in& remote) : socket_(std::move(socket)), remote_(remote) {}

    platform::Descriptor socket_;
    sockaddr_in remote_;
    bool dontFragment_ = false;
    bool ecn_ = false;
};

} // namespace engine::quic
