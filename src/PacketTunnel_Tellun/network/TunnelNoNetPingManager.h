#pragma once

#include "AsyncVanto/TaskBag.h"
#include "KRModels/connection/VPNNoNetTelemetry.h"
#include "KRVPNShared/DNSResolver.h"
#include "KRVPNShared/ReachabilityManager.h"
#include "PacketTunnel_Tellun/TunnelNoNetPinging.h"
#include "VantoNetworking/AsyncPingerDispatcher.h"

namespace kestovane {

/// Finds out whether the tunnel carries anything: 5 seconds after its start, and then 15 seconds after each round, one
/// ping goes to each of three hosts. One answer is enough. Without a physical network nothing is reported.
///
/// Calls its delegate and handlers under its lock: hand the work on, and wait for nothing. May be stopped and
/// released from there.
class TunnelNoNetPingManager final : public TunnelNoNetPinging {
public:
    struct DNSResolver {
        struct ResolutionError {
            static const platform::Error noDNSServer, noIPs;
        };
        PingerDNSResolverInfo dnsResolverInfo;

        /// The host's first IPv4 address, from the first server; `timeout` is in seconds.
        platform::Result<std::string> resolve(const std::string& hostname, double timeout,
                                              const platform::Context& context) const;
    };

    /// Each is called after the delegate; any may be absent.
    struct Handlers {
        std::function<void(const std::vector<platform::Error>&)> noNetDetectedHandler;
        std::function<void()> successPingHandler;
        std::function<void(const VPNNoNetCheckRoundResult&)> noNetCheckCompletedHandler;
    };

    TunnelNoNetPingManager(std::shared_ptr<ReachabilityManagerProtocol> reachabilityManager, DNSResolver dnsResolver,
                           std::shared_ptr<VantoNetworking::AsyncPingerDispatcher> pingerDispatcher,
                           std::weak_ptr<TunnelNoNetPingDelegate> delegate, Handlers handlers = {},
                           platform::Clock& clock = platform::Clock::system());
    ~TunnelNoNetPingManager() override;

    void _tunnelStarted(const std::optional<std::string>& bindToInterface) override;
    void _stop() override;
    void _resume() override;

private:
    struct State;
    void beginChecks();
    void endChecks();

    std::shared_ptr<State> state_;
    TaskBag ended_; // checks that are yet to notice it
};

} // namespace kestovane
