/*
 * Runs reconnects on one work queue and lets the newest request win by its number. A request
 * becomes a closure that does nothing if a newer number was given out before it begins. The
 * reconnect measures the link MTU if asked, calls the client, has changed routing applied through
 * the delegate, and ends in a check for traffic whose outcome the delegate hears. What remains to
 * be done about the link MTU waits in whenHelped_ until traffic has been seen.
 */
#include "PacketTunnel_Tellun/TellunReconnectionHandler.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"

#include <fmt/format.h>

namespace kestovane {

using namespace std::chrono_literals;
using ReconnectResult = TellunVPNClient::ReconnectResult;

namespace {

constexpr auto reconnectDelay = 1s;

} // namespace

TellunReconnectionHandler::TellunReconnectionHandler(std::shared_ptr<TellunVPNClient> vpnClient, platform::Clock& clock)
    : vpnClient_(std::move(vpnClient)), workQueue_("com.kestovane.tellun.reconnection", clock) {}

// The number is taken when the request is made, on the caller's thread. If request 4 waits out its
// second and request 5 comes meanwhile, 4 finds latest_ at 5 and does nothing. The weak pointer
// keeps a waiting closure from holding the handler alive.
platform::Closure TellunReconnectionHandler::request(const Parameters& with) {
    return [weak = weak_from_this(), with, request = ++latest_] {
        auto self = weak.lock();
        if (self && request == self->latest_) self->reconnect(with, request);
    };
}

void TellunReconnectionHandler::scheduleReconnect(const Parameters& with) {
    logTunnel("Scheduling reconnect");
    workQueue_.after(reconnectDelay, request(with));
}

void TellunReconnectionHandler::performReconnect(const Parameters& with) { workQueue_.async(request(with)); }

void TellunReconnectionHandler::reconnect(const Parameters& with, unsigned request) {
    logTunnel("Reconnecting with server: {}", with.dynamicOptions.serverHostname);
    std::optional<std::int32_t> measured;
    // Needs an address as well as the wish to measure. A probe without a result leaves the link
    // MTU of the parameters in force.
    if (with.reprobeLinkMTU && with.serverIP) measured = vpnClient_->discoverLinkMTU(*with.serverIP);
    TellunVPNClient::DynamicOptions options = with.dynamicOptions;
    options.linkMTU = measured.value_or(options.linkMTU);
    logTunnel("Reconnect link_mtu: {} ({})", options.linkMTU, measured ? "probed before reconnect" : "session");

    // Set before the reconnect, since finish may call it before this method returns. It holds a
    // bare `this`: a shared pointer in the handler's own member would keep the handler alive for
    // good.
    whenHelped_ = [this, measured, inForce = options.linkMTU, serverIP = with.serverIP,
                   hadToMeasure = with.reprobeLinkMTU] {
        // After a change of network the old candidate is dropped and a fresh measurement counts at
        // once. On the same network a probe starts only now, and is compared with the value in
        // force.
        if (hadToMeasure) {
            resetLinkMTUCandidate("network changed");
            if (measured) tellDelegate([&](auto& manager) { manager.linkMTUDidChange(*measured); });
        } else if (serverIP) {
            reprober().reprobe(*serverIP, inForce);
        }
    };

    const ReconnectResult result = vpnClient_->reconnect(options);
    if (result.kind == ReconnectResult::error) {
        logTunnelError("Reconnect failed");
        return finish(std::nullopt, request);
    }
    apply(result, with, options.linkMTU, request);
}

// Unchanged routing finishes at once. Changed routing finishes only when the system has taken the
// new settings, which carry the same link MTU as the engine's session.
void TellunReconnectionHandler::apply(const ReconnectResult& result, const Parameters& parameters, std::int32_t linkMTU,
                                      unsigned request) {
    const ControlTransportPreference transport = result.usedTransport;
    if (result.kind == ReconnectResult::success) {
        logTunnel("Reconnect succeeded");
        return finish(transport, request);
    }
    logTunnel("Reconnect succeeded - routing changed to: {}", result.routingData.description());
    const auto settings = makeNetworkSettings(result.routingData, parameters.serverIP, parameters.dnsServers, linkMTU);
    const auto whenApplied = [weak = weak_from_this(), transport, request](const platform::Result<>& applied) {
        if (applied)
            logTunnel("Network settings updated after reconnect");
        else
            logTunnelError("Failed to update network settings after reconnect: {}", applied.error().text());
        auto self = weak.lock();
        if (!self) return;
        // The completion may come on another thread, so the rest goes back to the work queue,
        // where whenHelped_ belongs. Settings that were refused make the whole reconnect a
        // failure, whatever the engine said.
        self->workQueue_.async([weak, used = applied ? std::optional(transport) : std::nullopt, request] {
            if (auto self = weak.lock()) self->finish(used, request);
        });
    };
    tellDelegate([&](auto& manager) { manager.applyNetworkSettings(settings, whenApplied); });
}

void TellunReconnectionHandler::finish(std::optional<ControlTransportPreference> usedTransport, unsigned request) {
    if (request != latest_) return; // the next one decides
    // Without a transport the traffic isn't checked at all.
    const bool hasHelped = usedTransport && vpnClient_->checkTraffic();
    // Compared again, as a request may have come during the check; isBusy then stays true. It is
    // set before the delegate is told, so that the delegate can ask isBusy about this very
    // outcome.
    if (request == latest_) finished_ = request;
    tellDelegate(
        [&](auto& manager) { hasHelped ? manager.reconnectDidSucceed(*usedTransport) : manager.reconnectDidFail(); });
    if (hasHelped) whenHelped_();
}

void TellunReconnectionHandler::resetLinkMTUCandidate(const std::string& reason) {
    logTunnel("Link MTU candidate reset: {}", reason);
    reprober().reset();
}

// Made on first use, because weak_from_this gives nothing in the constructor. The lock covers the
// making alone, not what callers do with the reference.
TellunLinkMTUReprober& TellunReconnectionHandler::reprober() {
    std::lock_guard guard(mutex_);
    if (!linkMTUReprober_)
        linkMTUReprober_ = std::make_shared<TellunLinkMTUReprober>(
            [client = vpnClient_](const std::string& serverIP) { return client->discoverLinkMTU(serverIP); },
            [this](std::function<void()> body) { workQueue_.async(std::move(body)); },
            [weak = weak_from_this()](const TellunLinkMTUReprober::Outcome& outcome) {
                // Weak, because the handler owns the reprober and its callbacks.
                if (auto self = weak.lock()) self->handleLinkMTUProbe(outcome);
            });
    return *linkMTUReprober_;
}

// Only a confirmed value reaches the delegate. A first differing probe is merely logged as a
// candidate, so a single odd measurement changes nothing.
void TellunReconnectionHandler::handleLinkMTUProbe(const TellunLinkMTUReprober::Outcome& outcome) {
    const std::string probed = fmt::format("Link MTU probe after reconnect: {}, ", outcome.mtu);
    switch (outcome.kind) {
    case TellunLinkMTUReprober::Outcome::matchesCurrent:
        logTunnel("{}same as the session, candidate cleared", probed);
        break;
    case TellunLinkMTUReprober::Outcome::candidate: logTunnel("{}new candidate", probed); break;
    case TellunLinkMTUReprober::Outcome::confirmed:
        logTunnel("{}confirmed by two matching probes, used from the next reconnect", probed);
        tellDelegate([&](auto& manager) { manager.linkMTUDidChange(outcome.mtu); });
        break;
    case TellunLinkMTUReprober::Outcome::failed:
        logTunnel("Link MTU probe after reconnect failed, candidate cleared");
        break;
    }
}

} // namespace kestovane
