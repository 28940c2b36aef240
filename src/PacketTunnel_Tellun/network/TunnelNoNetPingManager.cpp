/*
 * Pings a few hosts in rounds on a task of its own, and reports whether anything answered.
 * State::run sleeps, checks that the network is reachable, performs a round without the lock and
 * reports it under the lock. Starting and resuming begin the task unless there is one; stopping
 * moves it out of the state and cancels it. The task shares State rather than the manager, and the
 * mutex guards the task, the interface to bind to and the reports.
 */
#include "PacketTunnel_Tellun/network/TunnelNoNetPingManager.h"

#include "AsyncVanto/TaskBag.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/network/NoNetCheckRound.h"
#include "platform/Deployment.h"
#include "platform/Outcome.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::Context;
using platform::Deployment;
using platform::fail;
using platform::Result;

namespace {

constexpr auto delayBeforeFirstRound = 5s;
constexpr auto delayBetweenRounds = 15s;
// The host given by name may use it twice, once for the lookup and once for the ping.
constexpr double answerTimeout = 2; // seconds, for a ping and for the DNS server
constexpr auto stopLine = "Stop no net pinger"; // also at the end of every round

// Holds a pointer to a member, not a text, so each ping reads the address from the deployment that
// is current then.
struct Target {
    std::string Deployment::* host;
    VPNNoNetCheckDestination destination;
    bool isHostName;
};
// Pinged in this order, one after the other. The first two need no lookup, so a failing DNS server
// alone doesn't make a round fail.
constexpr Target targets[] = {
    {&Deployment::googlePingAddress, VPNNoNetCheckDestination::google, false},
    {&Deployment::cloudflarePingAddress, VPNNoNetCheckDestination::cloudflare, false},
    {&Deployment::apiHost, VPNNoNetCheckDestination::kestovaneApi, true},
};

// Two errors give "[a, b]", none gives "[]".
std::string textOf(const std::vector<platform::Error>& errors) {
    std::string text;
    for (const platform::Error& error : errors) text += (text.empty() ? "" : ", ") + error.text();
    return "[" + text + "]";
}

} // namespace

using ResolutionError = TunnelNoNetPingManager::DNSResolver::ResolutionError;
const platform::Error ResolutionError::noDNSServer{"noDNSServer"};
const platform::Error ResolutionError::noIPs{"noIPs"};

Result<std::string> TunnelNoNetPingManager::DNSResolver::resolve(const std::string& hostname, double timeout,
                                                                 const Context& context) const {
    if (dnsResolverInfo.dnsServers.empty()) {
        logTunnelError("DNS resolution failed: no DNS server");
        return fail(ResolutionError::noDNSServer);
    }
    // Only the first server is asked; if it fails, its error is returned and the others are not
    // tried.
    auto resolver = dnsResolverInfo.dnsResolver(dnsResolverInfo.dnsServers.front());
    auto addresses = resolver->resolve(hostname, timeout).wait(context);
    if (!addresses) return fail(addresses.error());
    if (addresses->empty()) {
        logTunnelError("DNS resolution failed: no IP");
        return fail(ResolutionError::noIPs);
    }
    return addresses->front();
}

// The thread of the checks shares it, so that a delegate's call may release the manager.
struct TunnelNoNetPingManager::State {
    const std::shared_ptr<ReachabilityManagerProtocol> reachabilityManager;
    const DNSResolver dnsResolver;
    const std::shared_ptr<VantoNetworking::AsyncPingerDispatcher> pingerDispatcher;
    const std::weak_ptr<TunnelNoNetPingDelegate> delegate;
    const Handlers handlers;
    platform::Clock& clock;

    std::recursive_mutex mutex{}; // recursive, as the delegate may stop the checks
    // Read again for every ping, so a new value reaches even a round under way.
    std::optional<std::string> socketBindToInterface{};
    /// While there are any, no others begin.
    platform::Task<> checks{};

    void run(const Context& context) {
        // A cancelled sleep ends the loop. The delay counts from the end of a round: if one takes
        // 3 seconds, the next starts 18 after it did. A round skipped for want of a network also
        // waits 15.
        for (platform::Duration delay = delayBeforeFirstRound; context.sleep(delay); delay = delayBetweenRounds) {
            logTunnel("performPing");
            // A network may be back before anybody hears that it was gone: the next round finds it.
            if (!reachabilityManager->isReachable()) {
                logTunnel("no net pinger couldn't be started, network not reachable");
                continue;
            }
            // Runs without the lock, so that a stop needn't wait for pings.
            auto round = performRound(context);
            std::lock_guard guard(mutex); // from here on a stop comes too late
            // A round cut short lacks answers because of the stop, and must not be reported as a
            // dead tunnel.
            if (context.done()) return;
            report(round);
        }
    }

    NoNetCheckRound performRound(const Context& context) {
        NoNetCheckRound round;
        for (const Target& target : targets) {
            // Leaves the round incomplete; run sees the same context done and drops it.
            if (context.done()) break;
            round.add(target.destination, platform::contained([&] { return ping(target, context); }));
        }
        // The time at which the round ended, not began.
        round.result.timestamp = clock.date().secondsSince1970;
        return round;
    }

    Result<VantoNetworking::PingResult> ping(const Target& target, const Context& context) {
        std::string address = Deployment::current().*target.host;
        if (target.isHostName) {
            auto resolved = dnsResolver.resolve(address, answerTimeout, context);
            if (!resolved) return fail(resolved.error());
            address = *resolved;
        }
        VantoNetworking::Config config{.destination = VantoNetworking::Destination::withIPv4Address(address),
                                       .timeoutInterval = answerTimeout,
                                       .pingInterval = 1,
                                       .targetCount = 1};
        {
            // Held for the copy only, not for the ping that follows.
            std::lock_guard guard(mutex);
            config.socketBindToInterface = socketBindToInterface;
        }
        return pingerDispatcher->ping(config, context);
    }

    // The completion handler comes first, whatever the outcome; then the delegate, and last the
    // handler for success or failure.
    void report(const NoNetCheckRound& round) {
        if (handlers.noNetCheckCompletedHandler) handlers.noNetCheckCompletedHandler(round.result);
        logTunnel(stopLine);
        if (round.success)
            handleSuccess();
        else
            handleFailure(round.errors);
    }

    void handleSuccess() {
        logTunnel("handleSuccess");
        // A delegate that is gone is passed over, and the handler is still called. The locked
        // pointer keeps the delegate alive during its call.
        if (auto existing = delegate.lock()) existing->noNetCheckSuccessful();
        if (handlers.successPingHandler) handlers.successPingHandler();
    }

    void handleFailure(const std::vector<platform::Error>& errors) {
        logTunnelError("No Net detected with error: {}", textOf(errors));
        // The network may have gone during the round, and then the lost pings say nothing about
        // the tunnel. The completion handler has had the result by now.
        if (!reachabilityManager->isReachable()) return logTunnel("Ping failed but network is not reachable");
        if (auto existing = delegate.lock()) existing->noNetDetected(errors);
        if (handlers.noNetDetectedHandler) handlers.noNetDetectedHandler(errors);
    }
};

TunnelNoNetPingManager::TunnelNoNetPingManager(std::shared_ptr<ReachabilityManagerProtocol> reachabilityManager,
                                               DNSResolver dnsResolver,
                                               std::shared_ptr<VantoNetworking::AsyncPingerDispatcher> pingerDispatcher,
                                               std::weak_ptr<TunnelNoNetPingDelegate> delegate, Handlers handlers,
                                               platform::Clock& clock)
    : state_(new State{std::move(reachabilityManager), std::move(dnsResolver), std::move(pingerDispatcher),
                       std::move(delegate), std::move(handlers), clock}) {}

TunnelNoNetPingManager::~TunnelNoNetPingManager() {
    logTunnel("deinit no net pinger");
    endChecks();
}

void TunnelNoNetPingManager::_tunnelStarted(const std::optional<std::string>& bindToInterface) {
    logTunnel("tunnelStarted");
    std::lock_guard guard(state_->mutex);
    // If checks are running already, beginChecks leaves them alone: only the interface changes,
    // and the first delay isn't repeated. Its second lock on this thread relies on the mutex being
    // recursive.
    state_->socketBindToInterface = bindToInterface;
    beginChecks();
}

// Keeps the interface of the last start, and waits the 5 seconds again if the checks had been
// stopped.
void TunnelNoNetPingManager::_resume() {
    logTunnel("Resume no net pinger");
    beginChecks();
}

void TunnelNoNetPingManager::_stop() {
    logTunnel(stopLine);
    endChecks();
}

void TunnelNoNetPingManager::beginChecks() {
    std::lock_guard guard(state_->mutex);
    if (state_->checks) return;
    // The task holds State and State holds the task; moving the task out in endChecks breaks this
    // cycle.
    state_->checks = platform::Task<>("no-net checks", Context(state_->clock),
                                      [state = state_](const Context& context) { state->run(context); });
}

void TunnelNoNetPingManager::endChecks() {
    platform::Task<> ended;
    {
        std::lock_guard guard(state_->mutex);
        // A second stop finds no task and does nothing, so the destructor may follow _stop.
        if (!state_->checks) return;
        ended = std::move(state_->checks);
    }
    ended.cancel();
    // Kept here instead of waited for: a stop from a delegate's call runs on the thread of the
    // checks, which can't wait for its own end.
    ended_.store(std::move(ended));
}

} // namespace kestovane
