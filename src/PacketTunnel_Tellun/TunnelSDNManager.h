#pragma once
// Keeps the user's traffic on the road that the application chose: asks the service in the VPN's network to reroute it,
// looks every minute whether it still does, and tells the rest of the process how rotation stands.

#include "KRAPI/dare/DAREService.h"
#include "PacketTunnel_Tellun/TunnelVpnSessionInfoManager.h"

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

    /// Applies the session's choice, after a delay, and watches over it. Started already, it only applies.
    virtual void start(const std::optional<std::string>& bindToInterface,
                       platform::Duration applyingSDNSettingsAfter = platform::Duration::zero());
    /// Starts when there is a choice to apply.
    virtual void wake(const std::optional<std::string>& bindToInterface);
    virtual void stop();

private:
    std::optional<DARESettings> dareSettings() const { return vpnSessionInfoManager_->currentDareSettings(); }
    std::optional<DARESdnUnit> expectedUnit() const;

    // On the queue.
    void applySDNSettings(platform::Duration delay = platform::Duration::zero());
    void reroute(int attemptsLeft, unsigned round);
    void checkStatus(int attemptsLeft);
    void handle(const SDNStatus& status);
    void stopNow();
    /// Calls `handler` on the queue with the outcome, unless the manager was stopped meanwhile.
    template <class T>
    void whenSettled(const platform::Promise<T>& promise, std::function<void(const platform::Result<T>&)> handler);
    void later(platform::Duration delay, std::function<void()> body);

    std::shared_ptr<DAREServiceProtocol> dareServiceClient_;
    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager_;
    // Touched on the queue alone.
    bool stopped_ = true;
    unsigned run_ = 0; // grows with every stop: what was under way belongs to the past
    unsigned applyRound_ = 0;
    bool isCheckingStatus_ = false; // a dead service may take minutes
    platform::Source statusTimer_;
    platform::Queue serial_; // last: its thread ends first
};

} // namespace kestovane
