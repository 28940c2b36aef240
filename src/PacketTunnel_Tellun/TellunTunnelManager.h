#pragma once
// The tunnel's life: starts, stops, reconnects, heals, pauses and resumes the VPN. One instance for the process, driven
// by the provider's callbacks, the engine's events, the network monitor, the pinger and the application's commands.
//
// All state changes on the serial queue, which every entry moves to. How traffic gets into the tunnel and out of it is
// the session's business (TunnelSession.h); this class decides when, by its `State`.

#include "AsyncVanto/TaskBag.h"
#include "PacketTunnel_Tellun/PacketTunnelInterfacing.h"
#include "PacketTunnel_Tellun/TellunReconnectionHandler.h"
#include "PacketTunnel_Tellun/TellunVPNEventHandler.h"
#include "PacketTunnel_Tellun/TellunWebContentBlockerManagerProtocol.h"
#include "PacketTunnel_Tellun/TunnelPauseVpnManager.h"
#include "PacketTunnel_Tellun/TunnelSession.h"
#include "PacketTunnel_Tellun/TunnelSurroundings.h"
#include "PacketTunnel_Tellun/network/PhysicalNetwork.h"

namespace kestovane {

class TunnelSDNManager;

/// What the application's commands ask of the tunnel.
class TellunTunnelPauseHandling {
public:
    virtual ~TellunTunnelPauseHandling() = default;
    /// The completion comes once traffic leaves beside the VPN, or with the reason why it doesn't.
    virtual void pauseVPN(std::uint64_t seconds, platform::tunnel::Completion completion) = 0;
    /// The completion comes once no traffic leaves beside the VPN any more, though it may still be connecting; or the
    /// VPN is still paused then.
    virtual void resumeVPN(std::function<void()> completion) = 0;
    virtual void reconnectTunnel() = 0;
    virtual bool isPaused() const = 0;
    /// Also while nothing answers, or the session is being renewed.
    virtual bool isConnected() const = 0;
    virtual void refreshTunnelNetworkSettingsForWebContentBlocker(std::function<void()> completion) = 0;
    /// In a pause, with what is to be blocked now; `anew` when what runs is of no use. `tried` hears of the first
    /// attempt; others follow until the content blocker works.
    virtual void startNonVpnWebContentBlocker(bool anew, platform::tunnel::Completion tried) = 0;
};

class TellunTunnelInfoProviding {
public:
    virtual ~TellunTunnelInfoProviding() = default;
    virtual std::optional<std::string> tunnelInterfaceName() const = 0;
};

class TellunTunnelManager final : public TellunTunnelPauseHandling,
                                  public TellunTunnelInfoProviding,
                                  public TellunVPNEventHandlerDelegate,
                                  public TellunReconnectionHandlerDelegate,
                                  public TunnelPauseVpnManagerDelegate,
                                  public NetworkMonitorDelegate,
                                  public TunnelNoNetPingDelegate,
                                  public std::enable_shared_from_this<TellunTunnelManager> {
public:
    struct Services {
        std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface;
        std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager;
        std::shared_ptr<TunnelSDNManager> sdnManager;
        std::shared_ptr<TellunVPNClient> vpnClient;
        std::shared_ptr<TellunReconnectionHandler> reconnectionHandler;
        std::shared_ptr<TunnelPauseVpnManager> tunnelPauseVpnManager;
        std::shared_ptr<TellunWebContentBlockerManagerProtocol> webContentBlockerManager;
        std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences;
    };

    explicit TellunTunnelManager(Services services, TunnelSurroundings surroundings = TunnelSurroundings::real());
    ~TellunTunnelManager() override;

    // The provider's callbacks. A failed start is reported no sooner than 5 seconds after it began.
    void startTunnel(const std::optional<platform::tunnel::StartOptions>& options,
                     platform::tunnel::Completion completionHandler);
    /// The process ends right after the completion.
    void stopTunnel(int reason, std::function<void()> completionHandler);
    /// Without a wake the machine counts as awake again after 30 seconds in which it hasn't slept.
    void sleep(std::function<void()> completionHandler);
    void handleSystemWake();

    // The application's commands.
    void pauseVPN(std::uint64_t seconds, platform::tunnel::Completion completion = [](const auto&) {}) override;
    void resumeVPN(std::function<void()> completion = {}) override;
    void reconnectTunnel() override;
    bool isPaused() const override;
    bool isConnected() const override;
    void refreshTunnelNetworkSettingsForWebContentBlocker(std::function<void()> completion) override;
    void startNonVpnWebContentBlocker(bool anew, platform::tunnel::Completion tried = [](const auto&) {}) override;
    std::optional<std::string> tunnelInterfaceName() const override;

    /// Runs `action`, which must not wait, if the VPN is paused. No resume begins meanwhile.
    bool whilePaused(const std::function<void()>& action) const;

    // The engine's events.
    void selfhealingServerDidChange(const std::string& hostname, const std::optional<std::string>& resolvedIP) override;
    void handleSelfhealingReconnect() override;

    // The reconnection handler.
    void reconnectDidSucceed(ControlTransportPreference usedTransport) override;
    void reconnectDidFail() override;
    void linkMTUDidChange(std::int32_t mtu) override;
    void applyNetworkSettings(const platform::tunnel::NetworkSettings& settings,
                              platform::tunnel::Completion completion) override;

    void pauseDidEnd() override;

    // The physical network.
    void handleNetworkPathUpdate() override;
    void handleNetworkChange() override;
    void handleNetworkRestored() override;
    void handleNetworkLost() override;

    // The checks through the tunnel.
    void noNetDetected(const std::vector<platform::Error>& with) override;
    void noNetCheckSuccessful() override;

private:
    using Completion = platform::tunnel::Completion;

    /// What the tunnel is at, and what may follow. A pause or a stop may follow at any time.
    enum class State {
        /// The first session comes about: connected, unless the start fails; connectingAnew when an earlier process's
        /// pause is ended meanwhile.
        starting,
        /// Something has answered through the tunnel: doubtful when that ends; reconnecting with another network, on
        /// the engine's advice, or at the application's command.
        connected,
        /// Nothing answers any more, the network is gone, or the machine has slept: connected when something answers;
        /// reconnecting as above, and soon after the machine woke up.
        doubtful,
        /// The session follows the machine to its network, or is renewed: connected once something answers, else
        /// connectingAnew.
        reconnecting,
        /// There is no session: connected once something answers. After six failures in a row the process ends; those
        /// without a network don't count.
        connectingAnew,
        /// Traffic leaves outside the VPN: connectingAnew, or starting if it hasn't been started yet.
        paused,
        /// The process is about to end.
        stopped,
    };
    /// What the state before had under way or planned belongs to the past. The host hears of the change.
    void enter(State next, const platform::tunnel::TunnelState& details = {});
    void change(State next);
    void tellHost(platform::tunnel::TunnelState details);
    /// Whether there is a session and no reconnect under way.
    bool isAtRest() const { return state_ == State::connected || state_ == State::doubtful; }
    /// The host may wait with the start, after a loss. It hears that the user wants the VPN.
    void startNow();
    /// The next step in this state, in place of an earlier one.
    void after(platform::Duration delay, void (TellunTunnelManager::*what)());

    /// Runs `body` on the serial queue: inline when already there. Once the manager is gone, `whenGone` runs instead.
    void onSerialQueue(std::function<void()> body, std::function<void()> whenGone = {});
    /// `body`, which does nothing once the manager is gone.
    template <class F>
    auto whileAlive(F body) {
        return [weak = weak_from_this(), body = std::move(body)](const auto&... results) {
            if (auto self = weak.lock()) body(results...);
        };
    }

    // Start.
    void start(const std::optional<platform::tunnel::StartOptions>& options, Completion completionHandler);
    void applyWebContentBlockerPreferencesIfPresent(const std::optional<platform::tunnel::StartOptions>& in);
    std::optional<TellunTunnelConfiguration> makeTunnelConfiguration() const;
    TellunConnectionContext prepareTunnelConnection(const TellunTunnelConfiguration& config);
    void applyTransportFallback(TellunVPNClient::Options& to);
    Completion makeMinimumDurationHandler(Completion handler);
    void connectAndApplyRouting(const TunnelFileDescriptorInfo& tunnel, Completion completionHandler);
    void setTunnelInterfaceName(const std::string& name);

    // What runs beside a connected tunnel.
    void sessionDidOpen();
    void configureWebContentBlockerOnTunnelStart();
    void restartNetworkMonitoring();
    void startNoNetPinger();
    void resumePinger();
    void stopPinger();
    /// The pinger and the network monitor.
    void stopWatching();

    // Recovery.
    void scheduleReconnect();
    void performReconnect();
    /// The parameters when there is a session to reconnect. Otherwise what the state asks for is done.
    std::optional<TellunReconnectionHandler::Parameters> beginReconnect(const char* name);
    TellunReconnectionHandler::Parameters makeReconnectionParameters();
    void attemptSelfhealOrReconnect();
    void performFullClientRestart();
    void executeFullClientRestart();
    void connectFreshSession(const std::string& reason);
    void scheduleFullClientRestartRetry(const platform::Error& failure);
    std::optional<NetworkFingerprint> currentNetwork() const;
    /// Why there is none, for the user to read.
    const char* missingNetwork() const;
    /// Whether a reconnect comes by itself, soon after the machine woke up.
    bool isWaking() const { return state_ == State::doubtful && nextStep_; }
    void scheduleWakeReconnectFallback();
    void wakeReconnectFallbackFired();

    // Pause.
    void pauseWithoutSettings(std::uint64_t seconds);
    /// `obstacle` to the pause, for the user to read; empty when it ends as it should.
    void endPause(const std::string& obstacle, const std::function<void()>& completion);

    const Services s_;
    const TunnelSurroundings surroundings_;
    const std::shared_ptr<platform::Queue> serialQueue_;

    // Touched on the serial queue alone.
    const std::shared_ptr<TunnelSession> session_;
    PhysicalNetwork network_;
    std::optional<std::string> reconnectedServer_; // where the last reconnect began; the engine may have found another
    std::shared_ptr<NetworkMonitor> networkMonitor_;
    std::shared_ptr<TunnelNoNetPinging> tunnelNoNetPingManager_;
    std::optional<std::string> activationAttemptId_;
    bool isConnectionRecorded_ = false; // the first one since the start
    platform::WorkItem nextStep_; // in this state; see `after`
    platform::WorkItem missingWake_; // from a sleep to its wake
    int failures_ = 0; // to connect anew, in a row
    platform::Context nonVpnStart_; // of the content blocker, in a pause
    TaskBag nonVpnStartTask_; // may take a moment to notice its end

    mutable std::mutex stateLock_; // of the two below, which other threads read and the serial queue writes
    State state_ = State::starting;
    std::optional<std::string> tunnelInterfaceNameStorage_;
};

} // namespace kestovane
