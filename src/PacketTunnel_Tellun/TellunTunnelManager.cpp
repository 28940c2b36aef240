// The manager's beginning: its queues, and the road from the provider's start to a connected tunnel.

#include "PacketTunnel_Tellun/TellunTunnelManager.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/connection/VPNServerData.h"
#include "KRModels/connection/VpnSettingsKey.h"
#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/TunnelManagerLog.h"
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"
#include "PacketTunnel_Tellun/network/NetworkUtilities.h"

namespace kestovane {

using namespace std::chrono_literals;
using namespace platform::tunnel;
using platform::fail;
using platform::Result;

namespace {

/// The system takes a failure that comes faster for a broken configuration and stops trying.
constexpr auto shortestFailure = 5s;

const platform::Error managerGone = providerError(1, "Manager deallocated");

} // namespace

TellunTunnelManager::TellunTunnelManager(Services services, TunnelSurroundings surroundings)
    : s_(std::move(services)), surroundings_(std::move(surroundings)), storedDNSServers_(Constants::VPN::dnsServers()),
      connectionQueue_("com.kestovane.tellun.tunnel-manager.connection", surroundings_.clock),
      serialQueue_("com.kestovane.tellun.tunnel-manager.serial", surroundings_.clock) {}

TellunTunnelManager::~TellunTunnelManager() = default;

void TellunTunnelManager::onSerialQueue(std::function<void()> body, std::function<void()> whenGone) {
    if (serialQueue_.isCurrent()) return body();
    serialQueue_.async([weak = weak_from_this(), body = std::move(body), whenGone = std::move(whenGone)] {
        if (auto self = weak.lock())
            body();
        else if (whenGone)
            whenGone();
    });
}

void TellunTunnelManager::onConnectionQueue(std::function<void()> body) {
    connectionQueue_.async([weak = weak_from_this(), body = std::move(body)] {
        if (auto self = weak.lock()) body();
    });
}

void TellunTunnelManager::after(platform::Duration delay, void (TellunTunnelManager::*what)()) {
    nextStep_.cancel();
    nextStep_ = serialQueue_.after(delay, [weak = weak_from_this(), what, begun = epoch()] {
        auto self = weak.lock();
        if (!self || self->epoch() != begun) return;
        self->nextStep_ = {};
        (self.get()->*what)();
    });
}

unsigned TellunTunnelManager::epoch() const {
    std::lock_guard guard(stateLock_);
    return epoch_;
}

bool TellunTunnelManager::isPaused() const {
    std::lock_guard guard(stateLock_);
    return isPaused_;
}

void TellunTunnelManager::setPaused(bool paused) {
    std::lock_guard guard(stateLock_);
    isPaused_ = paused;
    ++epoch_;
}

std::optional<std::string> TellunTunnelManager::tunnelInterfaceName() const {
    std::lock_guard guard(stateLock_);
    return tunnelInterfaceNameStorage_;
}

void TellunTunnelManager::setTunnelInterfaceName(const std::string& name) {
    {
        std::lock_guard guard(stateLock_);
        tunnelInterfaceNameStorage_ = name;
    }
    s_.vpnSessionInfoManager->setTunnelInterfaceName(name);
    DarwinNotifications::tunnelInterfaceChanged.post();
}

// MARK: start

void TellunTunnelManager::startTunnel(const std::optional<StartOptions>& options, Completion completionHandler) {
    onSerialQueue([this, options, completionHandler] { start(options, completionHandler); },
                  [completionHandler] { completionHandler(fail(managerGone)); });
}

void TellunTunnelManager::start(const std::optional<StartOptions>& options, Completion completionHandler) {
    applyWebContentBlockerPreferencesIfPresent(options);
    activationAttemptId_.reset();
    if (options)
        if (auto found = options->find(Constants::VPN::activationAttemptIdKey); found != options->end())
            if (const auto* text = found->second.as<std::string>()) activationAttemptId_ = *text;
    s_.vpnSessionInfoManager->startTunnel(activationAttemptId_);

    auto configuration = makeTunnelConfiguration();
    if (!configuration) return completionHandler(fail(providerError(1, "Failed to create tunnel configuration")));
    auto tunnel = surroundings_.acquireTunnel();
    if (!tunnel) return completionHandler(fail(providerError(2, "Could not locate tunnel file descriptor")));
    setTunnelInterfaceName(tunnel->interfaceName);

    TellunConnectionContext context = prepareTunnelConnection(*configuration, *tunnel);
    if (isPaused()) return completionHandler({}); // before it was started: the resume connects
    connectAndApplyRouting(*tunnel, std::move(context), makeMinimumDurationHandler(std::move(completionHandler)));
}

void TellunTunnelManager::applyWebContentBlockerPreferencesIfPresent(const std::optional<StartOptions>& in) {
    if (!in) return;
    auto value = [&](const char* key) {
        auto found = in->find(key);
        return found == in->end() ? nullptr : &found->second;
    };
    const auto* enabled = value(VpnSettingsKey::isWebContentBlockerEnabled);
    const auto isEnabled = enabled ? enabled->number<std::int64_t>() : std::nullopt;
    const auto* categories = value(VpnSettingsKey::webContentBlockerInitialCategories);
    const auto mask = categories ? categories->number<std::int64_t>() : std::nullopt;
    if (!isEnabled || !mask) return;

    s_.tunnelPreferences->isWebContentBlockerEnabled.set(*isEnabled != 0);
    s_.tunnelPreferences->webContentBlockerCategories.set(*mask);
    const auto* filter = value(VpnSettingsKey::webContentBlockerFilterApiAddress);
    const auto* address = filter ? filter->as<std::string>() : nullptr;
    if (address) s_.tunnelPreferences->webContentBlockerFilterApiIps.set({*address});
    logTunnel("WCB prefs applied from connect options: enabled={}, categories={}, filterApiAddress={}", *isEnabled != 0,
              *mask, address ? *address : "nil");
}

std::optional<TellunTunnelConfiguration> TellunTunnelManager::makeTunnelConfiguration() const {
    auto configuration = TellunTunnelConfiguration::from(s_.packetTunnelInterface->protocolConfiguration());
    if (!configuration) {
        logTunnelError("Failed to create tunnel configuration: {}", configuration.error().text());
        return std::nullopt;
    }
    logTunnel("Configuration: {}", configuration->description());
    return std::move(*configuration);
}

TellunConnectionContext TellunTunnelManager::prepareTunnelConnection(const TellunTunnelConfiguration& config,
                                                                     const TunnelFileDescriptorInfo& tunnel) {
    storedDNSServers_ = config.dnsServers;
    const bool isGiven = config.serverIP && isIPAddressLiteral(*config.serverIP);
    const auto serverIP = isGiven ? config.serverIP : surroundings_.resolveHostname(config.serverHostname);
    using Source = TellunTunnelConfiguration::IPSource;
    logTunnel("Server IP: {} (source: {})", serverIP.value_or("nil"),
              coding::caseName(isGiven ? Source::app : Source::tunnel));

    TellunVPNClient::Options options{
        .dynamicOptions = {.username = config.username,
                           .password = config.password,
                           .serverHostname = VPNServerHostname::tlsHostname(config.serverHostname, config.serverType),
                           .serverAddress = serverIP,
                           .selfhealingAPIAddress = config.selfhealingAPIAddress,
                           .selfhealingAPIHostname = config.selfhealingAPIHostname,
                           .selfhealingAPIPort = config.selfhealingAPIPort,
                           .selfhealingTimeout = config.selfhealingTimeout,
                           .selfhealingCheckInterval = config.selfhealingCheckInterval,
                           .serverTimeout = config.serverTimeout,
                           .linkMTU = config.linkMTU.value_or(largestLinkMTU),
                           .preferredControlTransport = config.preferredControlTransport},
        .tunName = tunnel.interfaceName,
        .workerCount = config.workerCount};
    applyTransportFallback(options);

    storedServerIP_ = serverIP;
    storedPhysicalGateway_ = surroundings_.defaultGateway();
    refreshNetworkFingerprint();
    storedDynamicOptions_ = options.dynamicOptions;
    storedLinkMTU_ = config.linkMTU;
    storedWorkerCount_ = config.workerCount;
    if (serverIP) {
        s_.vpnSessionInfoManager->newEndpointsResolved({*serverIP});
        s_.vpnSessionInfoManager->setAvailableServerIps({*serverIP});
        s_.vpnSessionInfoManager->saveSession();
        DarwinNotifications::tunnelServerIpsChanged.post();
    } else {
        s_.vpnSessionInfoManager->dnsResolutionFailed(config.serverHostname, "Failed to resolve server hostname");
    }
    return {serverIP, storedPhysicalGateway_, config.dnsServers, config.linkMTU, std::move(options)};
}

void TellunTunnelManager::applyTransportFallback(TellunVPNClient::Options& to) {
    auto& preferred = to.dynamicOptions.preferredControlTransport;
    const auto lastUsed = s_.vpnSessionInfoManager->lastUsedTellunControlTransport();
    if (!lastUsed || preferred == lastUsed) return;
    logTunnel("Starting with last used control transport: {} (was: {})", coding::rawValue(*lastUsed),
              preferred ? coding::rawValue(*preferred) : "default");
    preferred = lastUsed;
}

Completion TellunTunnelManager::makeMinimumDurationHandler(Completion handler) {
    return [this, weak = weak_from_this(), begun = surroundings_.clock.now(), handler](const Result<>& result) {
        auto self = weak.lock();
        const auto remaining = self ? shortestFailure - (surroundings_.clock.now() - begun) : 0s;
        if (result || remaining <= 0s) return handler(result);
        logTunnel("Connection failed fast, delaying error report by {:.1f}s",
                  std::chrono::duration<double>(remaining).count());
        serialQueue_.after(remaining, [handler, result] { handler(result); });
    };
}

void TellunTunnelManager::connectAndApplyRouting(const TunnelFileDescriptorInfo& tunnel,
                                                 TellunConnectionContext context, Completion completionHandler) {
    onConnectionQueue([this, begun = epoch(), fd = tunnel.fd, context, completionHandler]() mutable {
        const ResolvedLinkMTU linkMTU = resolveLinkMTU(context.cachedLinkMTU, context.serverIP);
        context.vpnOptions.dynamicOptions.linkMTU = linkMTU.value;
        onSerialQueue([this, linkMTU] {
            storedLinkMTU_ = linkMTU.value;
            if (storedDynamicOptions_) storedDynamicOptions_->linkMTU = linkMTU.value;
            if (!linkMTU.isFallback) s_.vpnSessionInfoManager->setDiscoveredLinkMTU(linkMTU.value);
            s_.reconnectionHandler->resetLinkMTUCandidate("new connect");
        });

        const auto connected = connectTunnel(fd, context.vpnOptions);
        onSerialQueue([=, this] {
            // Asked for on the queue that pauses run on: a pause can't come between the question and the request.
            if (epoch() != begun) {
                logTunnel("Paused or stopped while connecting");
                return completionHandler({});
            }
            if (!connected) return completionHandler(fail(providerError(3, "Failed to connect")));
            s_.vpnSessionInfoManager->setUsedTellunControlTransport(connected->usedTransport);
            const Settings settings =
                makeNetworkSettings(connected->routingData, context.serverIP, context.dnsServers, linkMTU.value);
            s_.packetTunnelInterface->setTunnelNetworkSettings(settings, [this, weak = weak_from_this(), begun,
                                                                          settings,
                                                                          completionHandler](const Result<>& applied) {
                if (auto self = weak.lock())
                    onConnectionQueue([=, this] { checkStartedTunnel(begun, settings, applied, completionHandler); });
            });
        });
    });
}

void TellunTunnelManager::checkStartedTunnel(unsigned begun, const Settings& settings, const Result<>& applied,
                                             const Completion& completionHandler) {
    if (!applied) logTunnelError("Failed to update network settings: {}", applied.error().text());
    // A pause that began meanwhile has the tunnel taken down: there is nothing to ask.
    const Result<> outcome = applied && epoch() == begun ? checkNetwork() : applied;
    if (!outcome && epoch() == begun) {
        disconnectVPNClientOnFailure();
        return completionHandler(outcome);
    }
    logTunnel("Tunnel started successfully");
    onSerialQueue([this, begun, settings, completionHandler] {
        if (epoch() == begun) finalizeTunnelStart(settings);
        completionHandler({});
    });
}

Result<> TellunTunnelManager::checkNetwork() const {
    using enum TellunVPNClient::NetworkAvailability;
    switch (s_.vpnClient->isNetworkAvailable()) {
    case available: break;
    case unavailable:
        logTunnelWarning("Network is unavailable");
        return fail(providerError(4, "Network is unavailable"));
    case failed:
        logTunnelWarning("Network availability undetermined");
        return fail(providerError(5, "Network availability undetermined"));
    case indeterminate: logTunnelWarning("Network availability indeterminate — proceeding"); break;
    }
    return {};
}

TellunTunnelManager::ResolvedLinkMTU TellunTunnelManager::resolveLinkMTU(std::optional<std::int32_t> cached,
                                                                         const std::optional<std::string>& serverIP) {
    if (cached && *cached >= smallestLinkMTU) {
        const std::int32_t value = std::min(*cached, largestLinkMTU);
        logTunnel("Cached link MTU {}, using {}", *cached, value);
        return {value, false};
    }
    if (cached)
        logTunnelWarning("Ignoring cached link MTU {} below minimum {}, probing again", *cached, smallestLinkMTU);
    if (!serverIP) {
        logTunnelWarning("No server IP to probe, using default link MTU {}", largestLinkMTU);
        return {largestLinkMTU, true};
    }
    const auto measured = s_.vpnClient->discoverLinkMTU(*serverIP);
    return {measured.value_or(smallestLinkMTU), !measured};
}

std::optional<TellunTunnelManager::ConnectResult>
TellunTunnelManager::connectTunnel(std::int32_t fd, const TellunVPNClient::Options& options) {
    // A resume can overtake the disconnect of the pause before it.
    if (std::exchange(isEngineConnected_, false)) s_.vpnClient->disconnect();
    logTunnel("Connecting to VPN server");
    auto connected = s_.vpnClient->connect(fd, options);
    if (connected)
        logTunnel("Connected successfully with IP: {}/{}", connected->routingData.internalAddress,
                  connected->routingData.internalAddressMask);
    else
        logTunnelError("VPN client connection failed");
    isEngineConnected_ = connected.has_value();
    return connected;
}

void TellunTunnelManager::disconnectVPNClientOnFailure() {
    logTunnelWarning("Disconnecting VPN client because of failure");
    isEngineConnected_ = false;
    logTunnelWarning("Disconnect on failure result: Optional({})", s_.vpnClient->disconnect());
}

void TellunTunnelManager::disconnectVPNClientAsync() {
    onConnectionQueue([this] {
        if (std::exchange(isEngineConnected_, false)) s_.vpnClient->disconnect();
    });
}

} // namespace kestovane
