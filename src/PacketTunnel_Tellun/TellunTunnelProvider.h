/*
 * Declares the object that stands between the system and the tunnel's services. The system's calls
 * arrive as overrides, and the tunnel manager reaches the host through PacketTunnelInterfacing, so
 * that it needn't know this class.
 */
#pragma once

#include "PacketTunnel_Tellun/KRPacketTunnelProvider.h"
#include "PacketTunnel_Tellun/PacketTunnelInterfacing.h"

namespace kestovane {

// Only references to these appear here, so a declaration is enough, and users of this header don't
// depend on the headers of the services.
class TellunTunnelManager;
class TellunMessageHandler;

/// The extension's own provider: hands each call of the system to the service that it is for. The services are made
/// with the first call.
class TellunTunnelProvider final : public KRPacketTunnelProvider,
                                   public PacketTunnelInterfacing,
                                   public std::enable_shared_from_this<TellunTunnelProvider> {
public:
    /// There is one in a process.
    static std::shared_ptr<TellunTunnelProvider> make(platform::tunnel::ProviderHost& host);

    void startTunnel(const std::optional<platform::tunnel::StartOptions>& options,
                     platform::tunnel::Completion completionHandler) override;
    void stopTunnel(int reason, std::function<void()> completionHandler) override;
    void handleAppMessage(const platform::Bytes& message,
                          std::function<void(std::optional<platform::Bytes>)> completionHandler) override;
    void sleep(std::function<void()> completionHandler) override;
    void wake() override;

    std::optional<platform::tunnel::ProviderProtocol> protocolConfiguration() const override;
    // Hands out a reference and not a copy, so a change made through it is seen by the host.
    platform::tunnel::KnownServers& knownServers() override { return host_.knownServers(); }
    void setTunnelNetworkSettings(std::optional<platform::tunnel::NetworkSettings> settings,
                                  platform::tunnel::Completion completionHandler) override;
    void flushDnsCache(platform::tunnel::Completion completionHandler) override;
    std::shared_ptr<platform::tunnel::UdpSession> createUDPSessionThroughTunnel(const std::string& host,
                                                                                const std::string& port) override;
    void stateDidChange(const platform::tunnel::TunnelState& state) override;
    // The attribute lets a caller leave out the return after it. An implementation that came back
    // would be undefined behaviour.
    [[noreturn]] void endProcess(const platform::Result<>& end) override;

private:
    using KRPacketTunnelProvider::KRPacketTunnelProvider;
    // Static, as the services come from the container of the process and not from a member.
    static TellunTunnelManager& tunnelManager();
    static TellunMessageHandler& messageHandler();
};

} // namespace kestovane
