#pragma once

#include "platform/Clock.h"
#include "platform/Descriptor.h"

#include <net/if.h>
#include <string>

namespace engine::vpn_engine {

/// The queue in which the kernel keeps packets for the tunnel. Behind a slow link a long one delays every call and game
/// by what an upload has put there; on a fast link a short one loses small packets. So it is short only while the link
/// holds the tunnel up.
class TunQueue {
public:
    /// For the interface of this name, in the network of the calling thread.
    explicit TunQueue(std::string interfaceName);

    /// To be called after each sending, by one thread at a time, with the time that it waited for the link.
    void sent(platform::Duration waited);

private:
    void setLength(int);
    /// To the kernel, about the interface.
    ifreq request() const;

    const std::string interfaceName_;
    const platform::Descriptor socket_; // to ask the kernel by
    int shortened_ = 0; // the number of the interface whose queue is short; 0 for none
    std::chrono::steady_clock::time_point lastWait_;
};

} // namespace engine::vpn_engine
