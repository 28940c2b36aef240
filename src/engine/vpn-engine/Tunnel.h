#pragma once

#include "platform/packets/Tun.h"

namespace engine::vpn_engine {

/// The tunnel interface as the device uses it.
struct Tunnel {
    Tunnel(platform::Descriptor descriptor, std::string name) : tun(std::move(descriptor)), ifName(std::move(name)) {}

    /// Whether reading is pointless after this error: the interface is gone.
    bool StopReading(int error) const;

    platform::Tun tun;
    std::string ifName;
};

} // namespace engine::vpn_engine
