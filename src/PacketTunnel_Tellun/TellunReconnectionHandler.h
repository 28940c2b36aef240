#pragma once
// Runs the reconnects of the engine's session, one at a time, and measures the link MTU around them.

#include "KRVPNTellunShared/TellunLinkMTUReprober.h"
#include "PacketTunnel_Tellun/TellunVPNClient.h"
#include "platform/tunnel/PacketTunnelProvider.h"

#include <atomic>
#include <mutex>

namespace kestovane {

/// Called on the handler's queue.
class TellunReconnectionHandlerDelegate {
public:
    virtual ~TellunReconnectionHandlerDelegate() = default;
    /// Something has answered through the tunnel since.
    virtual void reconnectDidSucceed(ControlTransportPreference usedTransport) = 0;
    virtual void reconnectDidFail() = 0;
    /// To be used for the session from now on.
    virtual void linkMTUDidChange(std::int32_t mtu) = 0;
    virtual void applyNetworkSettings(const platform::tunnel::NetworkSettings& settings,
                                      platform::tunnel::Completion completion) = 0;
};

/// Requests may come from any thread. Must be owned by a shared pointer.
class TellunReconnectionHandler : public std::enable_shared_from_this<TellunReconnectionHandler> {
public:
    struct Parameters {
        TellunVPNClient::DynamicOptions dynamicOptions;
        std::optional<std::string> serverIP;
        std::optional<std::string> physicalGateway;
        std::vector<std::string> dnsServers;
        bool reprobeLinkMTU = false; // measure before the reconnect: the network may be another one
    };

    explicit TellunReconnectionHandler(std::shared_ptr<TellunVPNClient> vpnClient,
                                       platform::Clock& clock = platform::Clock::system());
    virtual ~TellunReconnectionHandler() = default;

    std::weak_ptr<TellunReconnectionHandlerDelegate> delegate;

    /// In one second. Each request takes the place of those before it that haven't begun.
    virtual void scheduleReconnect(const Parameters& with);
    /// As soon as the queue is free.
    virtual void performReconnect(const Parameters& with);
    /// No earlier request begins any more.
    virtual void cancelPendingWork() { finished_ = ++latest_; }
    /// Whether a reconnect is still to come: then the outcome of the one before says nothing.
    bool isBusy() const { return finished_ != latest_; }
    /// Forgets a measured link MTU that waits for its confirmation.
    virtual void resetLinkMTUCandidate(const std::string& reason);

private:
    platform::Closure request(const Parameters& with);
    void reconnect(const Parameters& with, unsigned request);
    void apply(const TellunVPNClient::ReconnectResult& result, const Parameters& parameters, std::int32_t linkMTU,
               unsigned request);
    /// Tells whether it has helped: something must answer. Without a transport it has failed already.
    void finish(std::optional<ControlTransportPreference> usedTransport, unsigned request);
    void handleLinkMTUProbe(const TellunLinkMTUReprober::Outcome& outcome);
    TellunLinkMTUReprober& reprober();
    template <class F>
    void tellDelegate(const F& what) const {
        if (auto manager = delegate.lock()) what(*manager);
    }

    std::shared_ptr<TellunVPNClient> vpnClient_;
    std::atomic<unsigned> latest_ = 0, finished_ = 0; // requests
    std::mutex mutex_; // of the next one
    std::shared_ptr<TellunLinkMTUReprober> linkMTUReprober_;
    platform::Closure whenHelped_; // of the reconnect under way; touched on the next queue alone
    platform::Queue workQueue_; // last: its thread ends first
};

} // namespace kestovane
