#pragma once
// Keeps the user's traffic on the road that the application chose: asks the service in the VPN's network to reroute it,
// looks every minute whether it still does, and tells the rest of the process how rotation stands.

#include "KRAPI/dare/DAREService.h"
#include "PacketTunnel_Tellun/TunnelVpnSessionInfoManager.h"
#include "platform/Task.h"

namespace kestovane {

/// Safe from any thread. Must be owned by a shared pointer.
class TunnelSDNManager : public std::enable_shared_from_this<TunnelSDNManager> {
public:
    TunnelSDNManager(std::shared_ptr<DAREServiceProtocol> dareServiceClient,
                     std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                     platform::Clock& clock = platform::Clock::system());
    virtual ~TunnelSDNManager() = default;

    /// The experiment that may switch rotation off for this user.
    virtual bool isRotatorFeatureEnabled() const;
    /// Whether the session's server lies in a network that reroutes.
    virtual bool isSDNSupported() const;

    /// Applies the session's choice, after a delay, and watches over it. Started already, it only applies. Without an
    /// interface, the next `wake` does it.
    virtual void start(const std::optional<std::string>& bindToInterface,
                       platform::Duration applyingSDNSettingsAfter = platform::Duration::zero());
    /// Starts when there is a choice to apply, or one to take back that the service hasn't confirmed.
    virtual void wake(const std::optional<std::string>& bindToInterface);
    virtual void stop();

private:
    std::optional<DARESettings> dareSettings() const { return vpnSessionInfoManager_->currentDareSettings(); }
    std::optional<DARESdnUnit> expectedUnit() const;

    // On the queue.
    void applySDNSettings(platform::Duration delay = platform::Duration::zero());
    void checkStatus();
    void handle(const SDNStatus& status);
    void stopNow();
    /// Asks again until there is an answer, on a thread of its own. The handler gets the outcome on the queue, unless
    /// the task was released meanwhile.
    template <class T>
    platform::Task<> ask(const std::string& name, platform::Duration delay, platform::Duration cooldown,
                         std::function<platform::Promise<T>(TunnelSDNManager&)> question,
                         std::function<void(TunnelSDNManager&, const platform::Result<T>&)> handler);

    std::shared_ptr<DAREServiceProtocol> dareServiceClient_;
    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager_;
    std::atomic<bool> isUnconfirmed_ = false; // the last choice, by the service
    // Touched on the queue alone.
    bool stopped_ = true;
    platform::Source statusTimer_;
    platform::Task<> applying_, checking_;
    platform::Queue serial_; // last: its thread ends first
};

} // namespace kestovane
