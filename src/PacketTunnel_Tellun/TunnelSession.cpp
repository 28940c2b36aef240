#include "PacketTunnel_Tellun/TunnelSession.h"

#include "PacketTunnel_Tellun/TunnelManagerLog.h"
#include "PacketTunnel_Tellun/TunnelNetworkSettings.h"

namespace kestovane {

using platform::fail;
using platform::Result;

TunnelSession::TunnelSession(std::shared_ptr<TellunVPNClient> client, std::shared_ptr<PacketTunnelInterfacing> provider,
                             std::shared_ptr<TunnelVpnSessionInfoManager> record,
                             std::shared_ptr<platform::Queue> ownersQueue)
    : client_(std::move(client)), provider_(std::move(provider)), record_(std::move(record)),
      ownersQueue_(std::move(ownersQueue)),
      queue_("com.kestovane.tellun.tunnel-manager.connection", ownersQueue_->clock()) {}

void TunnelSession::onConnectionQueue(platform::Closure body) {
    queue_.async([weak = weak_from_this(), body = std::move(body)] {
        if (auto self = weak.lock()) body();
    });
}

TunnelSession::Completion TunnelSession::answer(Completion completion) const {
    return [weak = weak_from_this(), begun = epoch_, completion = std::move(completion)](const Result<>& result) {
        auto self = weak.lock();
        if (!self) return;
        self->ownersQueue_->async([weak, begun, completion, result] {
            if (auto self = weak.lock()) completion(self->epoch_ == begun ? result : fail(platform::ErrCanceled));
        });
    };
}

// MARK: what it is opened with

void TunnelSession::prepare(TellunConnectionContext context) {
    context_ = std::move(context);
    isLinkMTUSettled_ = false;
}

void TunnelSession::useServer(const std::string& hostname, const std::string& address) {
    if (!context_) return;
    context_->serverIP = address;
    auto& options = context_->vpnOptions.dynamicOptions;
    if (address != hostname) options.serverHostname = hostname;
    options.serverAddress = address;
}

void TunnelSession::useLinkMTU(std::int32_t mtu) {
    if (context_) context_->vpnOptions.dynamicOptions.linkMTU = mtu;
    isLinkMTUSettled_ = true;
}

// MARK: the engine

void TunnelSession::open(const TunnelFileDescriptorInfo& tunnel, Completion completion) {
    context_->vpnOptions.tunName = tunnel.interfaceName;
    onConnectionQueue([this, fd = tunnel.fd, context = *context_, isLinkMTUSettled = isLinkMTUSettled_, begun = epoch_,
                       completion = answer(std::move(completion))]() mutable {
        std::int32_t& linkMTU = context.vpnOptions.dynamicOptions.linkMTU;
        if (!isLinkMTUSettled) linkMTU = settleLinkMTU(context);
        const auto connected = connect(fd, context.vpnOptions);
        ownersQueue_->async([=, this, weak = weak_from_this()] {
            auto self = weak.lock();
            if (!self) return;
            // Asked for on the queue that pauses run on: a pause can't come between the question and the request.
            if (!connected || epoch_ != begun)
                return completion(fail(providerError(connectFailed, "Failed to connect")));
            record_->setUsedTellunControlTransport(connected->usedTransport);
            apply(makeNetworkSettings(connected->routingData, context.serverIP, context.dnsServers, linkMTU),
                  completion);
        });
    });
}

std::int32_t TunnelSession::settleLinkMTU(const TellunConnectionContext& context) {
    const auto& cached = context.cachedLinkMTU;
    std::optional<std::int32_t> known;
    if (cached && *cached >= smallestLinkMTU) {
        known = std::min(*cached, largestLinkMTU);
        logTunnel("Cached link MTU {}, using {}", *cached, *known);
    } else {
        if (cached)
            logTunnelWarning("Ignoring cached link MTU {} below minimum {}, probing again", *cached, smallestLinkMTU);
        if (context.serverIP)
            known = client_->discoverLinkMTU(*context.serverIP);
        else
            logTunnelWarning("No server IP to probe, using default link MTU {}", largestLinkMTU);
    }
    const std::int32_t mtu = known.value_or(context.serverIP ? smallestLinkMTU : largestLinkMTU);
    ownersQueue_->async([weak = weak_from_this(), known, mtu] {
        auto self = weak.lock();
        if (!self) return;
        self->useLinkMTU(mtu);
        if (known) self->record_->setDiscoveredLinkMTU(mtu);
    });
    return mtu;
}

std::optional<TellunVPNClient::ConnectResult> TunnelSession::connect(std::int32_t tunFd,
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

bool TunnelSession::disconnect() { return std::exchange(isConnected_, false) && client_->disconnect(); }

void TunnelSession::close(Completion completion) {
    onConnectionQueue([this, completion = answer(std::move(completion))] {
        completion(disconnect() ? Result<>() : fail("not connected"));
    });
}

void TunnelSession::check(Completion completion) {
    onConnectionQueue([this, completion = answer(std::move(completion))] {
        using enum TellunVPNClient::NetworkAvailability;
        switch (client_->isNetworkAvailable()) {
        case available: break;
        case unavailable:
            logTunnelWarning("Network is unavailable");
            return completion(fail(providerError(4, "Network is unavailable")));
        case failed:
            logTunnelWarning("Network availability undetermined");
            return completion(fail(providerError(5, "Network availability undetermined")));
        case indeterminate: logTunnelWarning("Network availability indeterminate — proceeding"); break;
        }
        completion({});
    });
}

// MARK: the traffic

void TunnelSession::apply(const Settings& settings, Completion completion) {
    provider_->setTunnelNetworkSettings(
        settings, [completion = std::move(completion), keep = answer([this, settings](const Result<>& applied) {
                                                           if (!applied) return;
                                                           settings_ = settings;
                                                           isTrafficIn_ = true;
                                                       })](const Result<>& applied) {
            if (!applied) logTunnelError("Failed to update network settings: {}", applied.error().text());
            keep(applied);
            completion(applied);
        });
}

void TunnelSession::keepTrafficIn(Completion completion) {
    if (isTrafficIn_) return completion({});
    provider_->setTunnelNetworkSettings(settings_.value_or(Settings::nothingLeaves()),
                                        answer([this, completion = std::move(completion)](const Result<>& applied) {
                                            if (applied) isTrafficIn_ = true;
                                            completion(applied);
                                        }));
}

void TunnelSession::letTrafficOut(Completion completion) {
    isTrafficIn_ = false;
    provider_->setTunnelNetworkSettings(std::nullopt, answer(std::move(completion)));
}

} // namespace kestovane
