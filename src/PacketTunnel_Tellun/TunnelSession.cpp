/*
 * Takes a tunnel from the choice of a server to traffic that flows, and down again. Opening finds
 * the server, settles the link MTU, connects the client, has the provider apply the network
 * settings and at last checks the traffic. Slow work runs on the connection queue, while the
 * shared context and the settings belong to the owner's queue, so the steps hop between the two. A
 * step that arrives after epoch_ has changed ends as cancelled.
 */
#include "PacketTunnel_Tellun/TunnelSession.h"

#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"

namespace kestovane {

using platform::fail;
using platform::Result;

TunnelSession::TunnelSession(std::shared_ptr<TellunVPNClient> client, std::shared_ptr<PacketTunnelInterfacing> provider,
                             std::shared_ptr<TunnelVpnSessionInfoManager> record, ResolveHostname resolveHostname,
                             std::shared_ptr<platform::Queue> ownersQueue)
    : client_(std::move(client)), provider_(std::move(provider)), record_(std::move(record)),
      resolveHostname_(std::move(resolveHostname)), ownersQueue_(std::move(ownersQueue)),
      servers_(provider_->knownServers()),
      queue_("com.kestovane.tellun.tunnel-manager.connection", ownersQueue_->clock()) {}

// The body may use a plain this, since the session is held while it runs. If the session is gone,
// the body is dropped and a completion inside it is never called.
void TunnelSession::onConnectionQueue(platform::Closure body) {
    queue_.async([weak = weak_from_this(), body = std::move(body)] {
        if (auto self = weak.lock()) body();
    });
}

// Brings a completion to the owner's queue and remembers the epoch of this call. The comparison
// comes only on arrival, so even a success turns into a cancellation if the epoch changed while it
// was waiting.
TunnelSession::Completion TunnelSession::answer(Completion completion) const {
    const unsigned begun = epoch_;
    return [weak = weak_from_this(), begun, completion = std::move(completion)](const Result<>& result) {
        auto self = weak.lock();
        if (!self) return;
        self->ownersQueue_->async([weak, begun, completion, result] {
            if (auto self = weak.lock()) completion(self->epoch_ == begun ? result : fail(platform::ErrCanceled));
        });
    };
}

// MARK: what it is opened with

void TunnelSession::useServer(const std::string& hostname, const std::string& address) {
    if (!context_) return;
    auto& options = context_->vpnOptions.dynamicOptions;
    // If both are the same there is no name to learn, and the earlier serverHostname stays.
    if (address != hostname) options.serverHostname = hostname;
    options.serverAddress = address;
    // The list of servers is used on the connection queue, where an attempt may be reading it
    // right now.
    onConnectionQueue([this, address] { servers_.prefer(address); });
}

void TunnelSession::useLinkMTU(std::int32_t mtu, const std::optional<std::string>& server) {
    // Needs a context. The MTU is kept together with the server it was measured for, since another
    // path may have another limit.
    context_->cachedLinkMTU = context_->vpnOptions.dynamicOptions.linkMTU = mtu;
    context_->measuredServer = server;
}

// MARK: the engine

void TunnelSession::open(const TunnelFileDescriptorInfo& tunnel, Completion completion) {
    context_->vpnOptions.tunName = tunnel.interfaceName;
    // The attempt works on its own copy of the context, so the owner can change context_
    // meanwhile. The epoch is taken here, not when the body starts, so that a change while it
    // waits in the queue is noticed too.
    onConnectionQueue([this, fd = tunnel.fd, context = *context_, begun = epoch_.load(),
                       completion = answer(std::move(completion))]() mutable {
        auto& options = context.vpnOptions.dynamicOptions;
        findServer(context);
        if (epoch_ != begun) return completion(fail(platform::ErrCanceled)); // the next one may wait for its turn
        const std::int32_t linkMTU = settleLinkMTU(context);
        options.linkMTU = linkMTU;
        const auto connected = connect(fd, context.vpnOptions);
        ownersQueue_->async([=, this, weak = weak_from_this()] {
            auto self = weak.lock();
            if (!self) return;
            if (!connected) return completion(fail(providerError(3, "Failed to connect", connected.error().text())));
            // Asked for on the queue that pauses run on: a pause can't come between the question and the request.
            if (epoch_ != begun) return completion(fail(platform::ErrCanceled));
            // Stored only after a successful connect: a failed attempt leaves the owner's MTU as
            // it was.
            useLinkMTU(linkMTU, context.measuredServer);
            record_->setUsedTellunControlTransport(connected->usedTransport);
            // The engine may have found another server meanwhile.
            const auto& server = context_->vpnOptions.dynamicOptions.serverAddress;
            use(makeNetworkSettings(connected->routingData, server, context.dnsServers, linkMTU), completion);
        });
    });
}

// Traffic can be checked only after the settings have led it into the tunnel, so the check waits
// for the provider's answer and then moves to the connection queue.
void TunnelSession::use(const Settings& settings, Completion completion) {
    request(settings, answer([this, completion = std::move(completion)](const Result<>& applied) {
                // Returns ahead of the disconnect below, which could otherwise hit the connection
                // of a newer attempt.
                if (isPast(applied)) return completion(applied);
                onConnectionQueue([this, completion, applied] {
                    // Settings that failed skip the check but end the connection all the same.
                    const Result<> used = applied ? client_->checkTraffic() : applied;
                    if (used) {
                        servers_.didConnect();
                    } else {
                        logTunnelWarning("Disconnecting VPN client because of failure");
                        logTunnelWarning("Disconnect on failure result: Optional({})", disconnect());
                    }
                    completion(used);
                });
            }));
}

/// A name may lead elsewhere by now: the server has moved, or the user has signed in at a hotel that took all names.
void TunnelSession::findServer(TellunConnectionContext& context) {
    const auto named = resolveHostname_(context.server);
    // A failed lookup is only recorded. The list is still asked, with an empty result, and may
    // offer an address it knows; if it has none, the options stay as they are.
    if (!named) record_->dnsResolutionFailed(context.server, "Failed to resolve server hostname");
    auto& options = context.vpnOptions.dynamicOptions;
    if (const auto next = servers_.next(named); next && next != options.serverAddress) {
        options.serverAddress = next;
        options.serverHostname = context.identity; // the last one may have had another
        record_->serverFound(*next);
        // The options changed above are the attempt's copy. The owner's context gets the same
        // change here, queued ahead of the step that open adds after connecting, which reads the
        // address from there.
        ownersQueue_->async([weak = weak_from_this(), next] {
            auto self = weak.lock();
            if (!self) return;
            auto& options = self->context_->vpnOptions.dynamicOptions;
            options.serverAddress = next;
            options.serverHostname = self->context_->identity;
        });
    }
    using Source = TellunTunnelConfiguration::IPSource;
    // The source tells how the server was given, not which address was picked: app for a literal,
    // tunnel for a name.
    logTunnel("Server IP: {} (source: {})", options.serverAddress.value_or("nil"),
              coding::caseName(isIPAddressLiteral(context.server) ? Source::app : Source::tunnel));
}

// A cached MTU wins if it isn't below the minimum, and is capped at the maximum. Otherwise the
// server is probed, and a fallback is the last resort.
std::int32_t TunnelSession::settleLinkMTU(TellunConnectionContext& context) {
    const auto cached = context.knownLinkMTU();
    const auto& server = context.vpnOptions.dynamicOptions.serverAddress;
    std::optional<std::int32_t> known;
    if (cached && *cached >= smallestLinkMTU) {
        known = std::min(*cached, largestLinkMTU);
        logTunnel("Cached link MTU {}, using {}", *cached, *known);
    } else {
        if (cached)
            logTunnelWarning("Ignoring cached link MTU {} below minimum {}, probing again", *cached, smallestLinkMTU);
        // Only a probe gets here, so a cached MTU keeps the server it came with.
        context.measuredServer = server;
        if (server)
            known = client_->discoverLinkMTU(*server);
        else
            logTunnelWarning("No server IP to probe, using default link MTU {}", largestLinkMTU);
    }
    // After a failed probe the smallest MTU is the one most likely to pass. Without a server
    // nothing was probed, and the largest is assumed. Neither fallback is recorded as discovered.
    const std::int32_t mtu = known.value_or(server ? smallestLinkMTU : largestLinkMTU);
    if (known) record_->setDiscoveredLinkMTU(mtu);
    return mtu;
}

Result<TellunVPNClient::ConnectResult> TunnelSession::connect(std::int32_t tunFd,
                                                              const TellunVPNClient::Options& options) {
    disconnect(); // a resume can overtake the disconnect of the pause before it
    logTunnel("Connecting to VPN server");
    auto connected = client_->connect(tunFd, options);
    if (connected)
        logTunnel("Connected successfully with IP: {}/{}", connected->routingData.internalAddress,
                  connected->routingData.internalAddressMask);
    else
        logTunnelError("VPN client connection failed");
    isConnected_ = connected.has_value();
    return connected;
}

// Clears the flag before the client is asked, so a second call returns false without reaching it.
// Belongs on the connection queue, like connect.
bool TunnelSession::disconnect() { return std::exchange(isConnected_, false) && client_->disconnect(); }

void TunnelSession::close(Completion completion) {
    // Queued behind an attempt that is still connecting, so it closes what that attempt has
    // opened.
    onConnectionQueue([this, completion = answer(std::move(completion))] {
        completion(disconnect() ? Result<>() : fail("not connected"));
    });
}

// MARK: the traffic

void TunnelSession::keepTrafficIn(Completion completion) {
    // Already in: the completion is called at once, on the caller's thread and not through the
    // queue.
    if (isTrafficIn_) return completion({});
    // The last settings that were applied keep their routes while nothing is connected. Before
    // there are any, a set that lets nothing out takes their place.
    Settings settings = settings_.value_or(Settings::nothingLeaves());
    settings.isBestEffort = true;
    request(settings, answer(std::move(completion)));
}

void TunnelSession::request(const std::optional<Settings>& settings, Completion completion) {
    // Not known again until the provider has answered this request.
    isTrafficIn_ = false;
    provider_->setTunnelNetworkSettings(
        settings, [=, this, weak = weak_from_this(), number = ++requests_](const Result<>& applied) {
            if (!applied) logTunnelError("Failed to update network settings: {}", applied.error().text());
            if (auto self = weak.lock())
                ownersQueue_->async([=, this] {
                    auto self = weak.lock();
                    // After a failure, or when settings were taken away, settings_ keeps the last
                    // ones that worked, for keepTrafficIn.
                    if (!self || !applied || !settings) return;
                    settings_ = settings;
                    // Only the newest request counts. With 4 and 5 under way, the answer to 4
                    // stores its settings but leaves this false, since requests_ is 5; the answer
                    // to 5 sets it.
                    isTrafficIn_ = number == requests_;
                });
            // Comes after the update was queued, so a completion wrapped by answer runs behind it
            // and finds the new state.
            completion(applied);
        });
}

} // namespace kestovane
