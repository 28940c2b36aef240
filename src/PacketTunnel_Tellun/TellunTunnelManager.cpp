// The manager's beginning: its state, and the road from the provider's start to a connected tunnel.

#include "PacketTunnel_Tellun/TellunTunnelManager.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/connection/VPNServerHostname.h"
#include "KRModels/connection/VpnSettingsKey.h"
#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"

namespace kestovane {

using namespace std::chrono_literals;
using namespace platform::tunnel;
using platform::fail;
using platform::Result;

namespace {

/// A start that fails takes at least this long, so that retries don't burden the servers.
constexpr auto shortestFailure = 5s;

// For a start whose manager was destroyed before the queue reached it, so that its completion is
// still called.
const platform::Error managerGone = providerError(1, "Manager deallocated");

// Missing options and a missing key both give null. The pointer leads into the options and lasts
// no longer than they do.
const platform::Property* valueOf(const std::optional<StartOptions>& options, const char* key) {
    if (!options) return nullptr;
    const auto found = options->find(key);
    return found == options->end() ? nullptr : &found->second;
}

} // namespace

// The parameters are empty once moved, so the queue and the session are built from the members; s_
// and surroundings_ must therefore be declared before these. The session gets the manager's own
// queue, which puts the work of both in one order.
TellunTunnelManager::TellunTunnelManager(Services services, TunnelSurroundings surroundings)
    : s_(std::move(services)), surroundings_(std::move(surroundings)),
      serialQueue_(
          std::make_shared<platform::Queue>("com.kestovane.tellun.tunnel-manager.serial", surroundings_.clock)),
      session_(std::make_shared<TunnelSession>(s_.vpnClient, s_.packetTunnelInterface, s_.vpnSessionInfoManager,
                                               surroundings_.resolveHostname, serialQueue_)) {}

TellunTunnelManager::~TellunTunnelManager() = default;

// Already on the queue, the body runs before this returns; from elsewhere it runs later. A caller
// can't rely on either order for what follows the call. The body may use a bare `this`, as `self`
// holds the manager while it runs. If the manager has gone, whenGone runs in its place.
void TellunTunnelManager::onSerialQueue(std::function<void()> body, std::function<void()> whenGone) {
    if (serialQueue_->isCurrent()) return body();
    serialQueue_->async([weak = weak_from_this(), body = std::move(body), whenGone = std::move(whenGone)] {
        if (auto self = weak.lock())
            body();
        else if (whenGone)
            whenGone();
    });
}

void TellunTunnelManager::enter(State next, const TunnelState& details) {
    change(next);
    if (next != State::stopped) tellHost(details); // it knows of that
}

// Leaving a state ends what it had under way: the planned step, a start of the filter without VPN,
// and the session's opening. This comes before the new state is set, so nothing of the old one
// acts in the new. The failure count survives only on the way to connectingAnew: after 3 failures
// it stays 3 there, while any other state puts it back to 0. The lock covers the state alone,
// which other threads read.
void TellunTunnelManager::change(State next) {
    std::exchange(nextStep_, {}).cancel();
    nonVpnStart_.cancel();
    session_->abandon();
    if (next != State::connectingAnew) failures_ = 0;
    std::lock_guard guard(stateLock_);
    state_ = next;
}

// The host knows three kinds only, so starting and reconnecting both show as connecting. A kind
// that the caller has set is overwritten.
void TellunTunnelManager::tellHost(TunnelState details) {
    using Kind = TunnelState::Kind;
    details.kind = state_ == State::connected ? Kind::connected
                   : state_ == State::paused  ? Kind::paused
                                              : Kind::connecting;
    s_.packetTunnelInterface->stateDidChange(details);
}

// There is one planned step at a time; a new one takes the place of the one that waits.
void TellunTunnelManager::after(platform::Duration delay, void (TellunTunnelManager::*what)()) {
    nextStep_.cancel();
    nextStep_ = serialQueue_->after(delay, whileAlive([this, what] {
                                        // Cleared before the step runs. Afterwards would be too
                                        // late: the step may plan the next one, whose handle would
                                        // then be lost and could no longer be cancelled.
                                        nextStep_ = {};
                                        (this->*what)();
                                    }));
}

bool TellunTunnelManager::isPaused() const {
    // Nothing is to be done while paused; only the answer counts.
    return whilePaused([] {});
}

bool TellunTunnelManager::isConnected() const {
    std::lock_guard guard(stateLock_);
    // A reconnecting tunnel counts as connected here, although the host is told that it is
    // connecting. isAtRest is called with the lock held.
    return isAtRest() || state_ == State::reconnecting;
}

std::optional<std::string> TellunTunnelManager::tunnelInterfaceName() const {
    std::lock_guard guard(stateLock_);
    return tunnelInterfaceNameStorage_;
}

void TellunTunnelManager::setTunnelInterfaceName(const std::string& name) {
    {
        // The lock ends before the calls below, so they don't hold up those who ask for the name.
        // The name is stored before the notification goes out, so whoever reacts to that finds the
        // new one.
        std::lock_guard guard(stateLock_);
        tunnelInterfaceNameStorage_ = name;
    }
    s_.vpnSessionInfoManager->setTunnelInterfaceName(name);
    DarwinNotifications::tunnelInterfaceChanged.post();
}

// MARK: start

void TellunTunnelManager::startTunnel(const std::optional<StartOptions>& options, Completion completionHandler) {
    // The completion is in both closures, but only one of them runs.
    onSerialQueue([this, options, completionHandler] { start(options, completionHandler); },
                  [completionHandler] { completionHandler(fail(managerGone)); });
}

void TellunTunnelManager::start(const std::optional<StartOptions>& options, Completion completionHandler) {
    // The preferences come first, so they are kept even if the start fails further down.
    applyWebContentBlockerPreferencesIfPresent(options);
    // Forgets the id of an earlier start, so that a start without one isn't recorded under it.
    activationAttemptId_.reset();
    if (const auto* id = valueOf(options, Constants::VPN::activationAttemptIdKey))
        if (const auto* text = id->as<std::string>()) activationAttemptId_ = *text;
    s_.vpnSessionInfoManager->startTunnel(activationAttemptId_);
    isConnectionRecorded_ = false;

    auto configuration = makeTunnelConfiguration();
    // This error and the next are reported without the minimum duration: no connection has been
    // tried yet, so a quick retry burdens no server.
    if (!configuration) return completionHandler(fail(providerError(1, "Failed to create tunnel configuration")));
    auto tunnel = surroundings_.acquireTunnel();
    if (!tunnel) return completionHandler(fail(providerError(2, "Could not locate tunnel file descriptor")));
    setTunnelInterfaceName(tunnel->interfaceName);

    // Prepared even if the start is to be paused, because a later resume connects with this
    // context.
    session_->prepare(prepareTunnelConnection(*configuration));
    if (const auto* pause = valueOf(options, pauseOption))
        if (const auto seconds = pause->number<std::uint64_t>()) pauseVPN(*seconds);
    // The host hears of success although nothing is connected yet; a pause isn't a failed start.
    if (isPaused()) return completionHandler({}); // before it was started: the resume connects
    connectAndApplyRouting(*tunnel, makeMinimumDurationHandler(std::move(completionHandler)));
}

void TellunTunnelManager::applyWebContentBlockerPreferencesIfPresent(const std::optional<StartOptions>& in) {
    const auto* enabled = valueOf(in, VpnSettingsKey::isWebContentBlockerEnabled);
    const auto isEnabled = enabled ? enabled->number<std::int64_t>() : std::nullopt;
    const auto* categories = valueOf(in, VpnSettingsKey::webContentBlockerInitialCategories);
    const auto mask = categories ? categories->number<std::int64_t>() : std::nullopt;
    // The switch and the categories are taken together or not at all; with only one of them, the
    // stored preferences stay as they are. The filter's address is optional beyond that: without
    // it the stored one remains.
    if (!isEnabled || !mask) return;

    s_.tunnelPreferences->isWebContentBlockerEnabled.set(*isEnabled != 0);
    s_.tunnelPreferences->webContentBlockerCategories.set(*mask);
    const auto* filter = valueOf(in, VpnSettingsKey::webContentBlockerFilterApiAddress);
    const auto* address = filter ? filter->as<std::string>() : nullptr;
    if (address) s_.tunnelPreferences->webContentBlockerFilterApiIps.set({*address});
    logTunnel("WCB prefs applied from connect options: enabled={}, categories={}, filterApiAddress={}", *isEnabled != 0,
              *mask, address ? *address : "nil");
}

std::optional<TellunTunnelConfiguration> TellunTunnelManager::makeTunnelConfiguration() const {
    auto configuration = TellunTunnelConfiguration::from(s_.packetTunnelInterface->protocolConfiguration());
    // The exact reason goes to the log here, since the caller passes on only a general error.
    if (!configuration) {
        logTunnelError("Failed to create tunnel configuration: {}", configuration.error().text());
        return std::nullopt;
    }
    logTunnel("Configuration: {}", configuration->description());
    return std::move(*configuration);
}

TellunConnectionContext TellunTunnelManager::prepareTunnelConnection(const TellunTunnelConfiguration& config) {
    // Only a literal address is used directly. Anything else in that field is passed over, and the
    // host name is looked up at each attempt.
    const bool isGiven = config.serverIP && isIPAddressLiteral(*config.serverIP);
    // The options always need some link MTU and get the largest if the profile has none. The
    // context below receives the profile's own value, possibly absent, and so still knows that it
    // must measure.
    TellunVPNClient::Options options{
        .dynamicOptions = {.username = config.username,
                           .password = config.password,
                           .serverHostname = VPNServerHostname::tlsHostname(config.serverHostname, config.serverType),
                           .selfhealingAPIAddress = config.selfhealingAPIAddress,
                           .selfhealingAPIHostname = config.selfhealingAPIHostname,
                           .selfhealingAPIPort = config.selfhealingAPIPort,
                           .selfhealingTimeout = config.selfhealingTimeout,
                           .selfhealingCheckInterval = config.selfhealingCheckInterval,
                           .serverTimeout = config.serverTimeout,
                           .linkMTU = config.linkMTU.value_or(largestLinkMTU),
                           .preferredControlTransport = config.preferredControlTransport},
        .workerCount = config.workerCount};
    // Has to change the options before they are moved into the context.
    applyTransportFallback(options);

    network_.beginSession(currentNetwork());
    // A braced list is evaluated from left to right, so the host name is copied before the last
    // entry moves the options away. measuredServer stays empty, so a link MTU from the profile
    // counts for whichever address is reached.
    return {isGiven ? *config.serverIP : config.serverHostname,
            options.dynamicOptions.serverHostname,
            surroundings_.defaultGateway(),
            config.dnsServers,
            config.linkMTU,
            std::move(options)};
}

// The transport used last goes before the one in the profile. With none in the profile and one
// remembered, the remembered one is taken; with nothing remembered, the profile decides.
void TellunTunnelManager::applyTransportFallback(TellunVPNClient::Options& to) {
    auto& preferred = to.dynamicOptions.preferredControlTransport;
    const auto lastUsed = s_.vpnSessionInfoManager->lastUsedTellunControlTransport();
    if (!lastUsed || preferred == lastUsed) return;
    logTunnel("Starting with last used control transport: {} (was: {})", coding::rawValue(*lastUsed),
              preferred ? coding::rawValue(*preferred) : "default");
    preferred = lastUsed;
}

// The time counts from the making of this handler, just before the connection begins. A failure
// after 1.2 s waits another 3.8 s, one after 6 s is passed on at once, and so is every success.
Completion TellunTunnelManager::makeMinimumDurationHandler(Completion handler) {
    return [this, weak = weak_from_this(), begun = surroundings_.clock.now(), handler](const Result<>& result) {
        auto self = weak.lock();
        // Without a manager nothing is left to wait for: zero makes the next check pass the result
        // on before `this` is used.
        const auto remaining = self ? shortestFailure - (surroundings_.clock.now() - begun) : 0s;
        if (result || remaining <= 0s) return handler(result);
        logTunnel("Connection failed fast, delaying error report by {:.1f}s",
                  std::chrono::duration<double>(remaining).count());
        serialQueue_->after(remaining, [this, weak, handler, result] {
            auto self = weak.lock();
            // The order matters: state_ may be read only if the manager still lives. After a pause
            // or stop during the wait the old error no longer applies, and the host gets a success
            // in its place.
            const bool isStillWanted = !self || state_ == State::starting; // neither paused nor stopped meanwhile
            handler(isStillWanted ? result : Result<>());
        });
    };
}

void TellunTunnelManager::connectAndApplyRouting(const TunnelFileDescriptorInfo& tunnel, Completion completionHandler) {
    // A candidate from an earlier connection must not be confirmed by a probe of this one.
    s_.reconnectionHandler->resetLinkMTUCandidate("new connect");
    session_->open(tunnel, whileAlive([this, completionHandler](const Result<>& opened) {
                       // Asked before success or failure is looked at, so that an opening given up
                       // on purpose isn't reported as an error. The completion is called all the
                       // same, as the host waits for it.
                       if (TunnelSession::isPast(opened)) { // nobody waits for this connection
                           logTunnel("Paused or stopped while connecting");
                           return completionHandler({});
                       }
                       if (opened) {
                           logTunnel("Tunnel started successfully");
                           // The manager does its own part first, and the host hears of the
                           // success after that.
                           sessionDidOpen();
                       }
                       completionHandler(opened);
                   }));
}

} // namespace kestovane
