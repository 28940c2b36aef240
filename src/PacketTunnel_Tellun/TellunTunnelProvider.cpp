/*
 * Passes calls on in both directions: what the system asks for goes to the tunnel manager or the
 * message handler, and what the services ask of the system goes to host_. Both services are looked
 * up in the DI container at each call, so make() has to come first, because it fills the
 * container. Start, stop, sleep and wake tell the base class before the manager.
 */
#include "PacketTunnel_Tellun/TellunTunnelProvider.h"

#include "PacketTunnel_Tellun/TellunAssembly.h"
#include "PacketTunnel_Tellun/TellunMessageHandler.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"

namespace kestovane {

using namespace platform::tunnel;

std::shared_ptr<TellunTunnelProvider> TellunTunnelProvider::make(ProviderHost& host) {
    // The shared_ptr has to own the object before the assembly gets it: shared_from_this works
    // only from then on.
    std::shared_ptr<TellunTunnelProvider> provider(new TellunTunnelProvider(host));
    DI::initialize({std::make_shared<TellunAssembly>(provider)});
    return provider;
}

// The container keeps its services as long as the process lives.
TellunTunnelManager& TellunTunnelProvider::tunnelManager() { return *DI::resolve<TellunTunnelManager>(); }
TellunMessageHandler& TellunTunnelProvider::messageHandler() { return *DI::resolve<TellunMessageHandler>(); }

void TellunTunnelProvider::startTunnel(const std::optional<StartOptions>& options, Completion completionHandler) {
    // The base class gets a copy of the handler, and the manager the original. The other way
    // round, the base class would get one that has been moved from.
    KRPacketTunnelProvider::startTunnel(options, completionHandler);
    tunnelManager().startTunnel(options, std::move(completionHandler));
}

void TellunTunnelProvider::stopTunnel(int reason, std::function<void()> completionHandler) {
    KRPacketTunnelProvider::stopTunnel(reason, completionHandler);
    tunnelManager().stopTunnel(reason, std::move(completionHandler));
}

void TellunTunnelProvider::handleAppMessage(const platform::Bytes& message,
                                            std::function<void(std::optional<platform::Bytes>)> completionHandler) {
    messageHandler().handleAppMessage(message, std::move(completionHandler));
}

void TellunTunnelProvider::sleep(std::function<void()> completionHandler) {
    KRPacketTunnelProvider::sleep(completionHandler);
    tunnelManager().sleep(std::move(completionHandler));
}

void TellunTunnelProvider::wake() {
    KRPacketTunnelProvider::wake();
    tunnelManager().handleSystemWake();
}

std::optional<ProviderProtocol> TellunTunnelProvider::protocolConfiguration() const {
    return host_.protocolConfiguration();
}

void TellunTunnelProvider::setTunnelNetworkSettings(std::optional<NetworkSettings> settings,
                                                    Completion completionHandler) {
    host_.setTunnelNetworkSettings(std::move(settings), std::move(completionHandler));
}

void TellunTunnelProvider::flushDnsCache(Completion completionHandler) {
    host_.flushDnsCache(std::move(completionHandler));
}

std::shared_ptr<UdpSession> TellunTunnelProvider::createUDPSessionThroughTunnel(const std::string& host,
                                                                                const std::string& port) {
    return host_.createUDPSessionThroughTunnel(host, port);
}

void TellunTunnelProvider::stateDidChange(const TunnelState& state) { host_.stateDidChange(state); }

// Callers rely on this not coming back: connectFreshSession uses the tunnel right below the call
// that it makes for want of one.
void TellunTunnelProvider::endProcess(const platform::Result<>& end) {
    host_.endProcess(end);
    std::abort(); // the compiler does not see that the call never returns
}

} // namespace kestovane
