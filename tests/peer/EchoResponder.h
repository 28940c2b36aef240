#pragma once

#include "platform/Task.h"
#include "platform/packets/Tun.h"

namespace peer {

/// Stands in for everything behind the server where there is no TUN device: each IPv4 packet goes back to its sender,
/// an ICMP echo request as its reply.
class EchoResponder {
public:
    EchoResponder();

    /// The server's end, for VpnTunnel; once.
    platform::Descriptor takeTun() { return std::move(serversEnd_); }

private:
    platform::Descriptor serversEnd_;
    platform::Task<> answering_;
};

} // namespace peer
