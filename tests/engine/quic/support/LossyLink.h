#pragma once
// A stretch of bad network between a client and a UDP server: it drops, repeats, delays and so reorders datagrams, the
// same way for the same seed.

#include "platform/Descriptor.h"
#include "platform/Task.h"

#include <atomic>
#include <netinet/in.h>
#include <set>

namespace engine::quic {

class LossyLink {
public:
    struct Settings {
        double loss = 0; // each as a share of all datagrams
        double repetition = 0;
        double reordering = 0; // delayed behind those that follow within 10 ms
        std::set<int> lostAtFirst{}; // of each client's datagrams, counted from 0; a ClientHello fills the first two
        unsigned seed = 1;
    };
    LossyLink(const sockaddr_in& server, Settings settings);
    ~LossyLink();

    /// Where the client sends to, in place of the server.
    const sockaddr_in& address() const { return address_; }
    int dropped() const { return dropped_; }

private:
    void forward(const platform::Context&);

    const sockaddr_in server_;
    const Settings settings_;
    platform::Descriptor clientSide_;
    sockaddr_in address_{};
    std::atomic<int> dropped_ = 0;
    platform::Task<> thread_;
};

} // namespace engine::quic
