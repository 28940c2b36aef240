#pragma once

#include "platform/tunnel/PacketTunnelProvider.h"

namespace kestovane {

/// What the tunnel's services ask of the provider. Safe from any thread.
class PacketTunnelInterfacing {
public:
    virtual ~PacketTunnelInterfacing() = default;

    /// Nothing when the profile is of another kind.
    virtual std::optional<platform::tunnel::ProviderProtocol> protocolConfiguration() const = 0;
    /// For the tunnel's session alone.
    virtual platform::tunnel::KnownServers& knownServers() = 0;
    /// Without settings, all are taken back. In the order of the calls.
    virtual void setTunnelNetworkSettings(std::optional<platform::tunnel::NetworkSettings> settings,
                                          platform::tunnel::Completion completionHandler) = 0;
    /// Forgets the names that the system's resolver remembers; routes and settings stay.
    virtual void flushDnsCache(platform::tunnel::Completion completionHandler) = 0;
    virtual std::shared_ptr<platform::tunnel::UdpSession> createUDPSessionThroughTunnel(const std::string& host,
                                                                                        const std::string& port) = 0;
    /// For the user to see.
    virtual void stateDidChange(const platform::tunnel::TunnelState& state) = 0;
    /// Ends the process, its last log lines written. A failure says why the VPN is lost.
    [[noreturn]] virtual void endProcess(const platform::Result<>& end = {}) = 0;
};

} // namespace kestovane
