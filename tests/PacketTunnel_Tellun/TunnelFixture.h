#pragma once
// The whole of tunnel control over a scripted engine, on a clock that the test moves.

#include "PacketTunnel_Tellun/TellunMessageHandler.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"
#include "PacketTunnel_Tellun/TellunWebContentBlockerManager.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"
#include "ScriptedEngine.h"
#include "clock/VirtualClock.h"

#include <csignal>
#include <gmock/gmock.h>
#include <sys/resource.h>

namespace kestovane {

using namespace std::chrono_literals;

/// The system's side: applies network settings after a moment, in order.
class FakeSystem final : public PacketTunnelInterfacing {
public:
    explicit FakeSystem(platform::Clock& clock);

    std::optional<platform::tunnel::ProviderProtocol> protocolConfiguration() const override { return configuration; }
    platform::tunnel::KnownServers& knownServers() override { return servers; }
    void setTunnelNetworkSettings(std::optional<platform::tunnel::NetworkSettings> settings,
                                  platform::tunnel::Completion completion) override;
    void flushDnsCache(platform::tunnel::Completion completion) override;
    std::shared_ptr<platform::tunnel::UdpSession> createUDPSessionThroughTunnel(const std::string&,
                                                                                const std::string&) override {
        return nullptr;
    }
    static constexpr int exitStatus = 9; // a test that did not ask for the end must fail
    void stateDidChange(const platform::tunnel::TunnelState& state) override;
    [[noreturn]] void endProcess(const platform::Result<>& end) override;

    std::optional<platform::tunnel::NetworkSettings> settings();
    /// The next so many requests fail.
    std::atomic<int> failures = 0;
    std::atomic<int> flushes = 0;
    platform::tunnel::ProviderProtocol configuration;
    platform::tunnel::KnownServers servers;
    /// What the user is told.
    using Kind = platform::tunnel::TunnelState::Kind;
    std::atomic<Kind> kind = Kind::connecting;
    std::string obstacles(); // since the last call

private:
    std::mutex mutex_;
    std::optional<platform::tunnel::NetworkSettings> settings_;
    std::string obstacles_;
    platform::Queue queue_;
};

struct FakePinger final : TunnelNoNetPinging {
    void _tunnelStarted(const std::optional<std::string>&) override { isRunning = true; }
    void _stop() override { isRunning = false; }
    void _resume() override { isRunning = true; }
    std::atomic<bool> isRunning = false;
};

struct FakeSdnManager final : TunnelSDNManager {
    using TunnelSDNManager::TunnelSDNManager;
    void start(const std::optional<std::string>& interface, platform::Duration) override {
        if (interface) starts += !isRunning.exchange(true);
    }
    void wake(const std::optional<std::string>& interface) override { start(interface, {}); }
    void stop() override { isRunning = false; }
    std::atomic<bool> isRunning = false;
    std::atomic<int> starts = 0; // each with a connection of its own
};

/// While there is one, no file of this process takes anything more.
class FullDisk {
public:
    FullDisk() {
        ::signal(SIGXFSZ, SIG_IGN);
        ::getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit nothing{0, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &nothing);
    }
    ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &before_); }

private:
    rlimit before_{};
};

struct TunnelFixture : testing::Test {
    TunnelFixture();
    ~TunnelFixture() override;

    /// Starts and waits; the error's text when it failed.
    std::string start(const platform::tunnel::StartOptions& options = {});
    /// Sends a command as the application does.
    void tell(const std::string& command);
    std::atomic<int> unanswered = 0;
    /// Where the traffic goes once everything has come to rest: "vpn", "direct", "direct, names filtered", or what is
    /// wrong.
    std::string traffic();

    platform::VirtualClock clock;
    ScriptedEngine engine;
    std::shared_ptr<FakeSystem> system = std::make_shared<FakeSystem>(clock);
    std::shared_ptr<FakePinger> pinger = std::make_shared<FakePinger>();
    std::shared_ptr<TunnelPreferences> preferences = std::make_shared<TunnelPreferences>();
    /// What the DNS says of the server's name, when the profile doesn't give its address.
    std::function<std::optional<std::string>()> lookUpServer = [] { return "192.0.2.1"; };
    std::mutex mutex; // of the next one
    std::optional<NetworkFingerprint> network;
    void moveTo(std::optional<NetworkFingerprint> to);
    static NetworkFingerprint networkOf(const std::string& address);

    std::shared_ptr<TunnelVpnSessionInfoManager> sessionInfo;
    std::shared_ptr<FakeSdnManager> sdnManager;
    std::shared_ptr<TellunVPNClient> client;
    std::shared_ptr<TellunVPNEventHandler> eventHandler;
    std::shared_ptr<TellunReconnectionHandler> reconnectionHandler;
    std::shared_ptr<TunnelPauseVpnManager> pauseManager;
    std::atomic<bool> hasFilterAccount = true;
    std::shared_ptr<TellunWebContentBlockerManager> blocker;
    std::shared_ptr<TellunTunnelManager> manager;
    std::shared_ptr<TellunMessageHandler> messageHandler;
    platform::Queue networkMonitor{"network monitor", clock}; // last: its thread ends first
};

} // namespace kestovane
