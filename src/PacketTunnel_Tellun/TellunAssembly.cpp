/*
 * Registers how each service of the tunnel is made and ties the finished ones together. Factories
 * resolve what they need from the same container, so one request can build a chain of services. At
 * the centre is TellunTunnelManager, which takes eight services when it is made and afterwards
 * becomes the delegate of those that have to call it back. Domains blocked with or without the VPN
 * end at the same WebsiteBlockedHandlerProtocol service. Lookups for the no-net check return to
 * the container for a resolver, which opens its UDP sessions through the tunnel's provider.
 */
#include "PacketTunnel_Tellun/TellunAssembly.h"

#include "KRAPI/dare/DAREServiceClient.h"
#include "KRModels/AppFoundation/Constants.h"
#include "KRVPNShared/WebsiteBlockedHandler.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TellunMessageHandler.h"
#include "PacketTunnel_Tellun/TellunTunnelProvider.h"
#include "PacketTunnel_Tellun/TellunWebContentBlockerManager.h"
#include "PacketTunnel_Tellun/TunnelIpRotatorEventsCounterListener.h"
#include "PacketTunnel_Tellun/TunnelLogger.h"
#include "PacketTunnel_Tellun/network/TunnelNoNetPingManager.h"
#include "PacketTunnel_Tellun/network/UDPSessionDNSResolver.h"
#include "platform/Ration.h"

namespace kestovane {

namespace {

/// Logs that the filter has blocked a domain, but not which, as users send their logs to others; tells the user's side.
/// Any program can cause this as fast as it likes: the log gets the first of many. Called on the main queue.
auto blockedDomainHandler(const std::string& what, const std::shared_ptr<WebsiteBlockedHandlerProtocol>& handler) {
    // The ration sits behind a shared pointer, so copies of this handler draw on the same one.
    // Each call of blockedDomainHandler makes a new ration: a flood from one adapter does not use
    // up the lines of the other.
    return [=, ration = std::make_shared<platform::Ration>()](const std::string& domain, std::uint64_t categories) {
        // Without a value the line is left out. With one, the value is the number of lines left
        // out before: 0 adds nothing, 12 adds " (and 12 more like this)".
        if (const auto missing = ration->take())
            logTunnel("{}, categories: {}{}", what, categories,
                      *missing ? fmt::format(" (and {} more like this)", *missing) : "");
        // Outside the condition on purpose: the ration thins out the log, while the handler hears
        // of every blocked domain.
        handler->handleWebsiteBlocked(domain, categories);
    };
}

/// Looks the checks' host up through the tunnel, at the tunnel's own DNS servers.
TunnelNoNetPingManager::DNSResolver checkResolver(const std::vector<std::string>& servers) {
    PingerDNSResolverInfo info;
    for (const std::string& server : servers)
        info.dnsServers.push_back({server, Constants::VPN::tellunNoNetCheckDnsPort});
    // Leads to the DNSResolverProtocol registration at the end of assemble, which takes the
    // server's address and port as its argument.
    info.dnsResolver = [](const PingerDNS& server) { return DI::resolveWith<DNSResolverProtocol>(server); };
    return {std::move(info)};
}

std::shared_ptr<VantoNetworking::AsyncPingerDispatcher> checkPingers() {
    return std::make_shared<VantoNetworking::AsyncPingerDispatcher>(
        8, [] { return std::make_shared<VantoNetworking::LazyAsyncPingerThreadHandler>(); });
}

// Falls back to the process's standard preferences when the group's suite cannot be opened, so the
// caller still gets a store to write to.
UserDefaults tunnelGroupDefaults() {
    auto suite = platform::store::Preferences::suite(Constants::tunnelGroup());
    return suite ? suite : platform::store::Preferences::standard();
}

} // namespace

void TellunAssembly::assemble(Container& container) {
    using C = Container;

    // The weak pointer is locked now, while assemble runs, and not when the service is resolved.
    // The provider must therefore be alive at this point, or the factory would hand out null. From
    // here on the registration shares its ownership.
    container.add<PacketTunnelInterfacing>(Lifetime::container,
                                           [provider = tunnelProvider_.lock()](C&) { return provider; });
    container.add<TellunVPNEventHandler>(Lifetime::container, [](C& c) {
        return std::make_shared<TellunVPNEventHandler>(c.resolve<TunnelVpnSessionInfoManager>());
    });
    // One client is registered under two types: the tunnel manager uses it as the VPN client, the
    // web content blocker's manager as its adapter for the time when the VPN runs.
    container.add<TellunVPNClient, TellunWebContentBlockerAdapterProtocol>(Lifetime::container, [](C& c) {
        auto eventHandler = c.resolve<TellunVPNEventHandler>();
        return std::make_shared<TellunVPNClient>(
            eventHandler, blockedDomainHandler("WCB blocked domain", c.resolve<WebsiteBlockedHandlerProtocol>()));
    });
    container.add<TellunTunnelManager, TellunTunnelPauseHandling, TellunTunnelInfoProviding,
                  TellunVPNEventHandlerDelegate, TunnelNoNetPingDelegate>(
        Lifetime::container,
        [](C& c) {
            // A list in braces is evaluated in its order, which is the order of the services' making.
            return std::make_shared<TellunTunnelManager>(TellunTunnelManager::Services{
                c.resolve<PacketTunnelInterfacing>(), c.resolve<TunnelVpnSessionInfoManager>(),
                c.resolve<TunnelSDNManager>(), c.resolve<TellunVPNClient>(), c.resolve<TellunReconnectionHandler>(),
                c.resolve<TunnelPauseVpnManager>(), c.resolve<TellunWebContentBlockerManager>(),
                c.resolve<TunnelPreferencesProtocol>()});
        },
        [](C& c, TellunTunnelManager& made) {
            // This step needs the finished manager: weak_from_this works only once a shared
            // pointer owns it, and the services below were made before it, as its constructor
            // takes them. They get a weak pointer because the manager was given shared pointers to
            // them; a strong one back would form a cycle that is never freed.
            const std::weak_ptr<TellunTunnelManager> manager = made.weak_from_this();
            c.resolve<TellunReconnectionHandler>()->delegate = manager;
            c.resolve<TellunVPNEventHandler>()->delegate = manager;
            c.resolve<TunnelPauseVpnManager>()->delegate = manager;
            // When the manager is gone, the action is not run and the answer is false, so the
            // caller can tell that nothing was done.
            c.resolve<TellunWebContentBlockerManager>()->whilePaused = [manager](const auto& action) {
                const auto living = manager.lock();
                return living && living->whilePaused(action);
            };
        });
    container.add<TellunMessageHandler>(Lifetime::container, [](C& c) {
        // Resolved before the call, as C++ leaves the order of a function's arguments open. This
        // request is for the tunnel manager under another of its types, so the manager and its
        // delegates are in place before the rest is asked for.
        auto pauseHandling = c.resolve<TellunTunnelPauseHandling>();
        return std::make_shared<TellunMessageHandler>(
            pauseHandling, c.resolve<TellunTunnelInfoProviding>(), c.resolve<TunnelVpnSessionInfoManager>(),
            c.resolve<TunnelSDNManager>(), c.resolve<TellunWebContentBlockerManagerProtocol>(),
            c.resolve<PacketTunnelInterfacing>(), c.resolve<TunnelPreferencesProtocol>());
    });
    container.add<TellunReconnectionHandler>(Lifetime::container, [](C& c) {
        return std::make_shared<TellunReconnectionHandler>(c.resolve<TellunVPNClient>());
    });
    container.add<TunnelPauseVpnManager>(Lifetime::container,
                                         [](C&) { return std::make_shared<TunnelPauseVpnManager>(); });
    container.add<TunnelVpnSessionInfoManager>(Lifetime::container,
                                               [](C&) { return std::make_shared<TunnelVpnSessionInfoManager>(); });
    container.add<DAREServiceProtocol>(Lifetime::container, [](C&) { return std::make_shared<DAREServiceClient>(); });
    container.add<TunnelSDNManager>(Lifetime::container, [](C& c) {
        // Taken first to fix the order of making: the service client, then the session info
        // manager.
        auto service = c.resolve<DAREServiceProtocol>();
        return std::make_shared<TunnelSDNManager>(service, c.resolve<TunnelVpnSessionInfoManager>());
    });
    container.add<TunnelIpRotatorEventsCounterListener>(Lifetime::container, [](C& c) {
        auto sdnManager = c.resolve<TunnelSDNManager>();
        return std::make_shared<TunnelIpRotatorEventsCounterListener>(sdnManager,
                                                                      c.resolve<TunnelVpnSessionInfoManager>());
    });
    container.add<TunnelPreferencesProtocol>(Lifetime::container,
                                             [](C&) { return std::make_shared<TunnelPreferences>(); });
    container.add<WebContentBlockerCredentialsBuilderProtocol>(Lifetime::container, [](C&) {
        return std::make_shared<WebContentBlockerCredentialsBuilder>(std::make_shared<KeychainManager>());
    });
    container.add<DNSProxyPacketTunnelManagerProtocol>(
        Lifetime::container, [](C&) { return std::make_shared<DNSProxyPacketTunnelManager>(); });
    container.add<WebsiteBlockedHandlerProtocol>(Lifetime::container, [](C& c) {
        return std::make_shared<WebsiteBlockedHandler>(std::make_shared<WebsiteBlockedNotificationSender>(),
                                                       tunnelGroupDefaults(), c.resolve<TunnelPreferencesProtocol>());
    });
    container.add<TellunNonVPNWCBAdapterProtocol>(Lifetime::container, [](C& c) {
        return std::make_shared<TellunNonVPNWCBAdapter>(
            blockedDomainHandler("WCB non-VPN blocked domain", c.resolve<WebsiteBlockedHandlerProtocol>()));
    });
    container.add<TellunWebContentBlockerManager, TellunWebContentBlockerManagerProtocol>(
        Lifetime::container, [](C& c) {
            // Each service gets its own statement, so that they are made in this order whatever
            // the compiler does with arguments. The last can stay inside the call, as no other
            // resolve competes with it there.
            auto tellunAdapter = c.resolve<TellunWebContentBlockerAdapterProtocol>();
            auto nonVpnAdapter = c.resolve<TellunNonVPNWCBAdapterProtocol>();
            auto packetTunnelInterface = c.resolve<PacketTunnelInterfacing>();
            auto tunnelPreferences = c.resolve<TunnelPreferencesProtocol>();
            auto credentialsBuilder = c.resolve<WebContentBlockerCredentialsBuilderProtocol>();
            return std::make_shared<TellunWebContentBlockerManager>(tellunAdapter, nonVpnAdapter, packetTunnelInterface,
                                                                    tunnelPreferences, credentialsBuilder,
                                                                    c.resolve<DNSProxyPacketTunnelManagerProtocol>());
        });
    // The DNS servers are known only at run time, so whoever asks for the pinging passes them
    // along. They go into the resolver's list one by one, each with the port for this check.
    container.addWithArgument<TunnelNoNetPinging, std::vector<std::string>>(
        Lifetime::container, [](C& c, const std::vector<std::string>& dnsServers) {
            return std::make_shared<TunnelNoNetPingManager>(std::make_shared<ReachabilityManager>(),
                                                            checkResolver(dnsServers), checkPingers(),
                                                            c.resolveSafely<TunnelNoNetPingDelegate>());
        });
    // Transient, because a resolver belongs to the one server given as its argument; a shared one
    // would go on asking the first server.
    container.addWithArgument<DNSResolverProtocol, PingerDNS>(Lifetime::transient, [](C& c, const PingerDNS& server) {
        // Holds the provider itself, so a session can still be opened for as long as the resolver
        // keeps this function. Sessions opened this way run through the tunnel and not beside it.
        const auto open = [provider = c.resolve<PacketTunnelInterfacing>()](const auto& host, const auto& port) {
            return provider->createUDPSessionThroughTunnel(host, port);
        };
        return std::make_shared<UDPSessionDNSResolver>(server.dns, server.port, open, tunnelLogger());
    });
}

} // namespace kestovane
