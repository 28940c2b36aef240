#pragma once

#include "platform/Task.h"
#include "rig/Network.h"

#include <mutex>

namespace rig {

/// Sees every IP packet that passes an interface of a host, in both directions, as a wiretap would.
class Capture {
public:
    struct Packet {
        std::string source, destination; // addresses
        int protocol = 0;                // IPPROTO_…
        int sourcePort = 0, destinationPort = 0; // of TCP and UDP
        std::string content; // the beginning of a UDP datagram's
        std::string text() const;
    };
    Capture(const Host&, const std::string& interface);

    /// All that passed since the last call, what was under way included.
    std::vector<Packet> take();

private:
    void read(const platform::Context&);
    platform::Descriptor socket_;
    std::mutex mutex_;
    std::vector<Packet> packets_;
    platform::Task<> reader_;
};

} // namespace rig
