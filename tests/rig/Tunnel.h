#pragma once

#include "platform/Task.h"
#include "platform/packets/Tun.h"
#include "rig/Network.h"

namespace rig {

/// A tunnel without encryption, for IPv4: joins the device tun0 of two hosts, and does to the packets what a test
/// wants.
class Tunnel {
public:
    /// Gets each packet from one of the two devices and returns what arrives at the other one. Called by one thread.
    using Passage = std::function<std::vector<platform::Bytes>(platform::Bytes packet)>;

    /// Addresses have their prefix lengths.
    Tunnel(const Host& near, const std::string& nearAddress, const Host& far, const std::string& farAddress,
           Passage outward = passAll, Passage inward = passAll);

    static std::vector<platform::Bytes> passAll(platform::Bytes packet) { return {std::move(packet)}; }

private:
    static void carry(const platform::Tun& from, const platform::Tun& to, const Passage& passage,
                      const platform::Context& context);

    platform::Tun near_, far_;
    platform::Task<> outward_, inward_;
};

} // namespace rig
