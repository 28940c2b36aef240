#pragma once

#include "platform/Error.h"

#include <optional>
#include <string>
#include <vector>

namespace kestovane {

/// Learns what the checks through the tunnel find. Called from the pinger's own threads.
class TunnelNoNetPingDelegate {
public:
    virtual ~TunnelNoNetPingDelegate() = default;
    /// Nothing answers through the tunnel, though the physical network is there.
    virtual void noNetDetected(const std::vector<platform::Error>& with) = 0;
    virtual void noNetCheckSuccessful() = 0;
};

/// Checks at a steady pace that traffic flows through the tunnel. Safe from any thread, and never waits.
class TunnelNoNetPinging {
public:
    virtual ~TunnelNoNetPinging() = default;
    virtual void _tunnelStarted(const std::optional<std::string>& bindToInterface) = 0;
    virtual void _stop() = 0;
    virtual void _resume() = 0;
};

} // namespace kestovane
