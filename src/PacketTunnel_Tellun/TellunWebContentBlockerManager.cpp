#include "PacketTunnel_Tellun/TellunWebContentBlockerManager.h"

#include "PacketTunnel_Tellun/TunnelManagerLog.h"

namespace kestovane {

using platform::Context;
using platform::fail;
using platform::Result;

namespace {

std::string textOf(const WebContentBlockerFilterEndpoint& endpoint) {
    return fmt::format("{}, serverName: {} – {}", endpoint.serverUrl, endpoint.serverName.value_or("nil"),
                       endpoint.resolutionSummary);
}

/// The engine takes the mask's 64 bits as they are.
std::uint64_t maskOf(std::int64_t categories) { return static_cast<std::uint64_t>(categories); }

} // namespace

TellunWebContentBlockerManager::TellunWebContentBlockerManager(
    std::shared_ptr<TellunWebContentBlockerAdapterProtocol> tellunAdapter,
    std::shared_ptr<TellunNonVPNWCBAdapterProtocol> nonVpnAdapter,
    std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface,
    std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences,
    std::shared_ptr<WebContentBlockerCredentialsBuilderProtocol> credentialsBuilder,
    std::shared_ptr<DNSProxyPacketTunnelManagerProtocol> dnsProxyTunnelManager)
    : tellunAdapter_(std::move(tellunAdapter)), nonVpnAdapter_(std::move(nonVpnAdapter)),
      packetTunnelInterface_(std::move(packetTunnelInterface)), tunnelPreferences_(std::move(tunnelPreferences)),
      credentialsBuilder_(std::move(credentialsBuilder)), dnsProxyTunnelManager_(std::move(dnsProxyTunnelManager)) {
    logTunnel("WCB TellunWebContentBlockerManager initialized");
}

// MARK: in the VPN

void TellunWebContentBlockerManager::startVpnWebContentBlocker(const Configuration& protocolConfiguration,
                                                               std::int64_t categories) {
    logTunnel("WCB startVpnWebContentBlocker called with categories: {}", categories);
    endNonVpnStart();
    tunnelPreferences_->isWebContentBlockerIpv6NetworkDetected.set(std::nullopt);
    const auto credentials = credentialsBuilder_->getCredentials(protocolConfiguration);
    if (!credentials) return logTunnelError("WCB credentials resolution failed — cannot start");
    logTunnel("WCB credentials resolved successfully");
    const auto endpoint = dnsProxyTunnelManager_->makeFilterEndpoint(*tunnelPreferences_);
    logTunnel("WCB using serverUrl: {}", textOf(endpoint));
    const auto status = tellunAdapter_->startWebContentBlocker(maskOf(categories), *credentials, endpoint.serverUrl,
                                                               endpoint.serverName);
    if (status == 0)
        logTunnel("WCB started successfully");
    else
        logTunnelError("WCB start failed with status code: {}", status);
}

void TellunWebContentBlockerManager::stopVpnWebContentBlocker() {
    logTunnel("Stop WCB");
    const auto status = tellunAdapter_->stopWebContentBlocker();
    if (status == 0)
        logTunnel("WCB stopped successfully");
    else
        logTunnel("WCB stopped with failure status code: {}", status);
}

bool TellunWebContentBlockerManager::updateVpnWebContentBlockerCategories(std::int64_t categories) {
    if (!tunnelPreferences_->isWebContentBlockerEnabled.get()) {
        logTunnel("WCB attempt to update categories when OFF");
        return false;
    }
    tellunAdapter_->engineQueue().sync([&] {
        tellunAdapter_->updateCategories(maskOf(categories));
        tellunAdapter_->invalidateWebContentBlockerCache();
    });
    logTunnel("WCB categories updated");
    return true;
}

// MARK: without the VPN

void TellunWebContentBlockerManager::startNonVpnWebContentBlocker(const Context& context, std::int64_t categories) {
    logTunnel("WCB startNonVpnWebContentBlocker called with categories: {}", categories);
    const auto credentials = credentialsBuilder_->getCredentials(packetTunnelInterface_->protocolConfiguration());
    if (!credentials) return logTunnelError("WCB credentials resolution failed — cannot start non-VPN");

    const Context start = context.withCancel();
    {
        std::lock_guard guard(mutex_);
        if (!isPaused()) return;
        if (nonVpnStart_) nonVpnStart_->cancel();
        nonVpnStart_ = start;
    }
    bool settingsApplied = false;
    const auto started = startWithoutVpn(start, categories, *credentials, settingsApplied);
    if (started) return logTunnel("WCB non-VPN started successfully");
    if (started.error().is(DNSProxyError::ipv6NetworkNotSupported))
        logTunnel("WCB ipv6 only network detected");
    else if (!start.done())
        logTunnelError("WCB not started on pause. {}", started.error().text());
    if (settingsApplied) rollBackNonVpnStart();
}

Result<> TellunWebContentBlockerManager::startWithoutVpn(const Context& start, std::int64_t categories,
                                                         const std::string& credentials, bool& settingsApplied) {
    const auto resolver = dnsProxyTunnelManager_->getSupportedSystemDNSAddress(start, *tunnelPreferences_);
    if (!resolver) return fail(resolver.error());
    if (auto applied = applySettings(start); !applied) return fail(applied.error());
    settingsApplied = true;

    const auto endpoint = dnsProxyTunnelManager_->makeFilterEndpoint(*tunnelPreferences_);
    std::lock_guard guard(mutex_);
    if (auto ended = start.error()) return fail(*ended);
    logTunnel("WCB non-VPN using serverUrl: {}", textOf(endpoint));
    const auto status = nonVpnAdapter_->startWebContentBlocker(*resolver, maskOf(categories), credentials,
                                                               endpoint.serverUrl, endpoint.serverName);
    if (status == 0) return {};
    logTunnelError("WCB non-VPN tunnel settings applied but enabling failed with status code: {}", status);
    return fail(DNSProxyError::filterStartFailed(status));
}

Result<> TellunWebContentBlockerManager::applySettings(const Context& start) {
    platform::Promise<> applied;
    {
        std::lock_guard guard(mutex_);
        if (auto ended = start.error()) return fail(*ended);
        packetTunnelInterface_->setTunnelNetworkSettings(dnsProxyTunnelManager_->makeTunnelNetworkSettings(),
                                                         [applied](const Result<>& result) { applied.settle(result); });
    }
    return applied.wait();
}

void TellunWebContentBlockerManager::rollBackNonVpnStart() {
    std::lock_guard guard(mutex_);
    // Whoever ended the start has cleared the settings, or has put others in their place, which must stay.
    if (!isPaused() || (nonVpnStart_ && nonVpnStart_->done())) return;
    nonVpnAdapter_->stopWebContentBlocker();
    tunnelPreferences_->isWebContentBlockerIpv6NetworkDetected.set(std::nullopt);
    packetTunnelInterface_->setTunnelNetworkSettings(std::nullopt, [](const Result<>& cleared) {
        if (!cleared) logTunnelError("WCB rollback setTunnelNetworkSettings(nil) failed: {}", cleared.error().text());
    });
}

void TellunWebContentBlockerManager::endNonVpnStart() {
    std::lock_guard guard(mutex_);
    if (nonVpnStart_) nonVpnStart_->cancel();
}

void TellunWebContentBlockerManager::stopNonVpnWebContentBlocker() {
    logTunnel("Stop non-VPN WCB");
    std::lock_guard guard(mutex_);
    if (nonVpnStart_) nonVpnStart_->cancel();
    const auto status = nonVpnAdapter_->stopWebContentBlocker();
    packetTunnelInterface_->setTunnelNetworkSettings(std::nullopt, [](const Result<>&) {});
    tunnelPreferences_->isWebContentBlockerIpv6NetworkDetected.set(std::nullopt);
    if (status == 0)
        logTunnel("WCB non-VPN disabled successfully");
    else
        logTunnelError("Tunnel reset but WCB non-VPN disabled with status code: {}", status);
}

bool TellunWebContentBlockerManager::updateNonVpnWebContentBlockerCategories(std::int64_t categories) {
    if (!tunnelPreferences_->isWebContentBlockerEnabled.get()) {
        logTunnel("WCB categories not updated on pause because WCB is disabled");
        return false;
    }
    nonVpnAdapter_->updateCategories(maskOf(categories));
    nonVpnAdapter_->invalidateWebContentBlockerCache();
    tunnelPreferences_->webContentBlockerCategories.set(categories);
    logTunnel("WCB categories updated on pause with {}", categories);
    return true;
}

} // namespace kestovane
