/*
 * Starts, stops and updates the web content filter in two separate modes. In the VPN the work runs
 * as blocks on the engine's queue, which puts starts, stops and updates in order. Without the VPN,
 * a start looks up the system's resolver, applies tunnel network settings and then starts the
 * filter; mutex_ guards the record of the latest start and the two flags for what is in place.
 * That lock is released during the slow steps, so a stop or a newer start can cancel the one under
 * way, which checks for this each time it takes the lock again.
 */
#include "PacketTunnel_Tellun/TellunWebContentBlockerManager.h"

#include "PacketTunnel_Tellun/LogTunnel.h"

namespace kestovane {

using platform::Context;
using platform::fail;
using platform::Result;

namespace {

// For log lines only; an absent server name is shown as nil.
std::string textOf(const WebContentBlockerFilterEndpoint& endpoint) {
    return fmt::format("{}, serverName: {} – {}", endpoint.serverUrl, endpoint.serverName.value_or("nil"),
                       endpoint.resolutionSummary);
}

/// The engine takes the mask's 64 bits as they are.
std::uint64_t maskOf(std::int64_t categories) { return static_cast<std::uint64_t>(categories); }

// Status 3 from a start leads to a stop and a second start, while 1 only selects the text for the
// user. Any other failure, such as 2, gets the general text.
constexpr int vpnNotRunning = 1, notEnabled = 3; // of the VPN's own filter's statuses

const platform::Error noAccount{
    "web content isn't blocked: the profile names no account for it, webContentBlockerAccount"};

} // namespace

// Until whilePaused is assigned, its default runs every action and reports the VPN as paused.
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

// Goes through the adapter for the mode without the VPN, whichever mode is in use, and changes
// none of the manager's fields.
Result<> TellunWebContentBlockerManager::checkService(const Configuration& protocolConfiguration,
                                                      const std::optional<std::string>& address) {
    const auto credentials = credentialsBuilder_->getCredentials(protocolConfiguration);
    if (!credentials) return fail(noAccount);
    const auto endpoint = dnsProxyTunnelManager_->makeFilterEndpoint(*tunnelPreferences_, address);
    return nonVpnAdapter_->checkService(*credentials, endpoint.serverUrl, endpoint.serverName);
}

Result<> TellunWebContentBlockerManager::checkIsOn() const {
    // The switch is checked before the account, so a user who has neither is told to enable the
    // blocker first. Whether a filter is running isn't looked at.
    if (!tunnelPreferences_->isWebContentBlockerEnabled.get())
        return fail("web content isn't blocked; enable-blocker begins it");
    if (!credentialsBuilder_->getCredentials(packetTunnelInterface_->protocolConfiguration())) return fail(noAccount);
    return {};
}

// MARK: in the VPN

Result<> TellunWebContentBlockerManager::startVpnWebContentBlocker(const Configuration& protocolConfiguration,
                                                                   std::int64_t categories) {
    logTunnel("WCB startVpnWebContentBlocker called with categories: {}", categories);
    // Reset before anything can fail, so an old finding doesn't outlast a start that ends for want
    // of an account.
    tunnelPreferences_->isWebContentBlockerIpv6NetworkDetected.set(std::nullopt);
    const auto credentials = credentialsBuilder_->getCredentials(protocolConfiguration);
    if (!credentials) {
        logTunnelError("WCB credentials resolution failed — cannot start");
        return fail(noAccount);
    }
    logTunnel("WCB credentials resolved successfully");
    const auto endpoint = dnsProxyTunnelManager_->makeFilterEndpoint(*tunnelPreferences_);
    logTunnel("WCB using serverUrl: {}", textOf(endpoint));
    // The whole exchange is one block on the queue, so a queued stop or update can't fall between
    // the stop and the second start below. An empty result means the user switched the blocker
    // off, as distinct from status 0 for a started filter.
    const auto status = tellunAdapter_->engineQueue().sync([&]() -> std::optional<std::int32_t> {
        // The user may have changed both while this waited; later changes wait for their turn on the queue.
        if (!tunnelPreferences_->isWebContentBlockerEnabled.get()) return std::nullopt;
        // The stored choice wins over the argument: called with 5 while 9 is stored, the filter
        // starts with 9; with nothing stored it starts with 5.
        const auto current = tunnelPreferences_->webContentBlockerCategories.get().value_or(categories);
        const auto start = [&] {
            return tellunAdapter_->startWebContentBlocker(maskOf(current), *credentials, endpoint.serverUrl,
                                                          endpoint.serverName);
        };
        // One that is at work already has other categories, perhaps, or asks elsewhere.
        const auto started = start();
        // Restarts at most once. Statuses 3, then 0 from the stop, then 0 from the second start
        // give success; if the stop itself fails, the 3 is kept and reported as a failure.
        return started == notEnabled && tellunAdapter_->stopWebContentBlocker() == 0 ? start() : started;
    });
    // Counts as success, since a start fails only when the filter doesn't run though nobody ended
    // it.
    if (!status) {
        logTunnel("WCB not started: switched off meanwhile");
        return {};
    }
    if (*status != 0) {
        logTunnelError("WCB start failed with status code: {}", *status);
        return fail(*status == vpnNotRunning ? "web content isn't blocked until the VPN is connected"
                                             : "web content isn't blocked: its filter doesn't start");
    }
    logTunnel("WCB started successfully");
    return {};
}

void TellunWebContentBlockerManager::stopVpnWebContentBlocker(platform::Closure done) {
    logTunnel("Stop WCB");
    // The block holds the adapter rather than this manager, so it can still run after the manager
    // is gone.
    tellunAdapter_->engineQueue().async([adapter = tellunAdapter_, done = std::move(done)] {
        const auto status = adapter->stopWebContentBlocker();
        if (status == 0)
            logTunnel("WCB stopped successfully");
        else
            logTunnel("WCB stopped with failure status code: {}", status);
        // Runs whatever the status was, so a caller waiting for it isn't held up by a failed stop.
        done();
    });
}

bool TellunWebContentBlockerManager::updateVpnWebContentBlockerCategories(std::int64_t categories,
                                                                          platform::Closure done) {
    // Checked on the calling thread, so the caller learns at once that nothing was queued. True
    // means only that the change is queued, and unlike its counterpart without the VPN this method
    // doesn't store the categories.
    if (!tunnelPreferences_->isWebContentBlockerEnabled.get()) {
        logTunnel("WCB attempt to update categories when OFF");
        return false;
    }
    tellunAdapter_->engineQueue().async([adapter = tellunAdapter_, categories, done = std::move(done)] {
        adapter->updateCategories(maskOf(categories));
        // The cache is emptied after the new categories are set; the other way round, answers
        // judged by the old ones could fill it again.
        adapter->invalidateWebContentBlockerCache();
        logTunnel("WCB categories updated");
        done();
    });
    return true;
}

// MARK: without the VPN

Result<> TellunWebContentBlockerManager::startNonVpnWebContentBlocker(const Context& context, std::int64_t categories) {
    logTunnel("WCB startNonVpnWebContentBlocker called with categories: {}", categories);
    const auto credentials = credentialsBuilder_->getCredentials(packetTunnelInterface_->protocolConfiguration());
    if (!credentials) {
        logTunnelError("WCB credentials resolution failed — cannot start non-VPN");
        return fail(noAccount);
    }

    // Gives this start a handle of its own, which a stop or a later start cancels through
    // nonVpnStart_.
    const Context start = context.withCancel();
    {
        std::lock_guard guard(mutex_);
        // Checked under the lock, so a start that has already ended or is no longer wanted doesn't
        // cancel the one now registered.
        if (start.done() || !tunnelPreferences_->isWebContentBlockerEnabled.get()) return {}; // meanwhile
        // The newest start wins. If A is waiting for its settings when B arrives, B cancels A
        // here, and A finds itself ended at its next check and leaves the rest to B.
        if (nonVpnStart_) nonVpnStart_->cancel();
        nonVpnStart_ = start;
    }
    // Called without the lock, because the steps inside take it themselves and std::mutex can't be
    // locked twice by one thread.
    const auto started = startWithoutVpn(start, categories, *credentials);
    if (started) {
        logTunnel("WCB non-VPN started successfully");
        return {};
    }
    std::lock_guard guard(mutex_);
    // Checked before any rollback: by now the settings may belong to a newer start, and taking
    // them back would undo its work.
    if (start.done()) return {}; // whoever ended it sees to the rest
    if (started.error().is(DNSProxyError::ipv6NetworkNotSupported))
        logTunnel("WCB ipv6 only network detected");
    else
        logTunnelError("WCB not started on pause. {}", started.error().text());
    // Takes back only what is there without a working filter. A start that failed at the resolver
    // has requested no settings, so there may be nothing to undo, and a filter still running from
    // an earlier start is left alone.
    if (hasSettings_ && !isFiltering_) {
        nonVpnAdapter_->stopWebContentBlocker();
        clearSettings([](const Result<>& cleared) {
            if (!cleared)
                logTunnelError("WCB rollback setTunnelNetworkSettings(nil) failed: {}", cleared.error().text());
        });
    }
    // These two errors are replaced by one plain text about the network; others reach the user
    // with their own.
    const bool isOutOfReach = started.error().is(DNSProxyError::ipv6NetworkNotSupported) ||
                              started.error().is(DNSProxyError::systemDNSAddressNotFound);
    return fail("it is enabled, but web content isn't blocked yet",
                isOutOfReach ? platform::Error("the network doesn't lead to the filter's service") : started.error());
}

Result<> TellunWebContentBlockerManager::startWithoutVpn(const Context& start, std::int64_t categories,
                                                         const std::string& credentials) {
    // Comes first, so a network without a usable resolver fails before the network settings are
    // touched.
    const auto resolver = dnsProxyTunnelManager_->getSupportedSystemDNSAddress(start, *tunnelPreferences_);
    if (!resolver) return fail(resolver.error());
    if (auto applied = applySettings(start); !applied) return applied;

    const auto endpoint = dnsProxyTunnelManager_->makeFilterEndpoint(*tunnelPreferences_);
    // Held from the check to the end of the filter's start: a stop either cancels before the
    // check, or waits and then stops the filter that has just begun.
    std::lock_guard guard(mutex_);
    if (auto ended = start.error()) return fail(*ended);
    logTunnel("WCB non-VPN using serverUrl: {}", textOf(endpoint));
    // The latest, which the user may have chosen since the start began.
    const auto current = tunnelPreferences_->webContentBlockerCategories.get().value_or(categories);
    const auto status = nonVpnAdapter_->startWebContentBlocker(*resolver, maskOf(current), credentials,
                                                               endpoint.serverUrl, endpoint.serverName);
    // Set from this attempt's status alone, so a failure also clears the flag left by an earlier
    // start and lets the caller roll back.
    isFiltering_ = status == 0;
    if (isFiltering_) return {};
    logTunnelError("WCB non-VPN tunnel settings applied but enabling failed with status code: {}", status);
    return fail(DNSProxyError::filterStartFailed(status));
}

Result<> TellunWebContentBlockerManager::applySettings(const Context& start) {
    // The completion gets its own copy, which settles the same promise that is waited for below.
    platform::Promise<> applied;
    {
        std::lock_guard guard(mutex_);
        if (auto ended = start.error()) return fail(*ended);
        const bool isPaused = whilePaused([&] {
            packetTunnelInterface_->setTunnelNetworkSettings(
                dnsProxyTunnelManager_->makeTunnelNetworkSettings(),
                [applied](const Result<>& result) { applied.settle(result); });
            // Set once the settings are requested, not once they are applied, so a request that
            // fails is taken back as well.
            hasSettings_ = true;
        });
        // The action hasn't run, so no settings were requested. Cancelling makes the caller treat
        // this start as ended by someone else: no rollback and no error for the user.
        if (!isPaused) {
            start.cancel();
            return fail(platform::ErrCanceled);
        }
    }
    // Waits after the lock is released, so a stop or a newer start can get in meanwhile; the
    // caller checks afterwards whether this start is still wanted.
    return applied.wait();
}

void TellunWebContentBlockerManager::clearSettings(const platform::tunnel::Completion& completion) {
    // When the VPN is no longer paused, the network settings are left as they are and the
    // completion isn't called.
    whilePaused([&] { packetTunnelInterface_->setTunnelNetworkSettings(std::nullopt, completion); });
    // Cleared in either case, without waiting for the completion, since this mode no longer has a
    // claim on the settings.
    hasSettings_ = isFiltering_ = false;
    tunnelPreferences_->isWebContentBlockerIpv6NetworkDetected.set(std::nullopt);
}

void TellunWebContentBlockerManager::stopNonVpnWebContentBlocker() {
    logTunnel("Stop non-VPN WCB");
    std::lock_guard guard(mutex_);
    // Cancelled under the lock, so a start still on its way can't bring the filter up after this
    // stop.
    if (nonVpnStart_) nonVpnStart_->cancel();
    const auto status = nonVpnAdapter_->stopWebContentBlocker();
    // Done whatever status the adapter gave, so the settings don't stay behind when its stop
    // fails.
    clearSettings([](const Result<>&) {});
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
    // Stored before the lock is taken, so a start that reads the choice after this uses the new
    // one, and a start that read the old one has its filter corrected below.
    tunnelPreferences_->webContentBlockerCategories.set(categories);
    std::lock_guard guard(mutex_); // a start under way takes the new ones, or has its filter by now
    nonVpnAdapter_->updateCategories(maskOf(categories));
    nonVpnAdapter_->invalidateWebContentBlockerCache();
    logTunnel("WCB categories updated on pause with {}", categories);
    // Says that the choice was stored and passed on; it is also the answer when no filter is
    // running yet.
    return true;
}

} // namespace kestovane
