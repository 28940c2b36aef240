#pragma once
// Runs a tunnel extension: gives it a device, starts it, hands it messages, sleep and wake, applies its network
// settings, and stops it.

#include "platform/Published.h"
#include "platform/host/MachineSettings.h"
#include "platform/host/TunnelRecord.h"
#include "platform/network/PathMonitor.h"
#include "platform/tunnel/PacketTunnelProvider.h"

#include <atomic>
#include <csignal>
#include <functional>
#include <memory>

namespace platform::host {

class ControlServer;
class SleepSignal;
struct ControlRequest;
struct ControlReply;

/// What the extension gets from its profile.
struct TunnelProfile {
    std::string name; // for people
    tunnel::ProviderProtocol protocol;
    std::optional<tunnel::StartOptions> startOptions;
};

/// What a program runs as its tunnel.
struct TunnelExtension {
    /// Whether another process goes on when the VPN is lost.
    bool isOnDemand = false;
    std::function<Result<TunnelProfile>()> profile;
    std::function<std::shared_ptr<tunnel::PacketTunnelProvider>(tunnel::ProviderHost&)> makeProvider;
    /// Runs last, to save what is still in memory.
    Closure beforeEnd = [] {};
};

/// The tunnel's process. One object in it, made by the supervisor.
class TunnelHost final : public tunnel::ProviderHost {
public:
    /// Ends the tunnel, for the reason that comes with it. All others are for the supervisor.
    static constexpr int stopSignal = SIGUSR1;

    /// `device` is a TUN device that stays open as long as the supervisor wants; the filter is the supervisor's too.
    /// `lastLoss`: why there was another process before this one.
    TunnelHost(const Places& places, int device, PacketFilter& filter, TunnelRecord& record, std::string lastLoss);
    ~TunnelHost() override;

    [[noreturn]] void run(const TunnelExtension& extension);

    std::optional<tunnel::ProviderProtocol> protocolConfiguration() const override { return profile_.protocol; }
    tunnel::KnownServers& knownServers() override { return record_.servers; }
    void setTunnelNetworkSettings(std::optional<tunnel::NetworkSettings> settings,
                                  tunnel::Completion completion) override;
    void flushDnsCache(tunnel::Completion completion) override;
    std::shared_ptr<tunnel::UdpSession> createUDPSessionThroughTunnel(const std::string& host,
                                                                      const std::string& port) override;
    void cancelTunnelWithError(const std::optional<Error>& error) override;
    void stateDidChange(const tunnel::TunnelState& state) override;
    [[noreturn]] void endProcess(const Result<>& end) override;

private:
    enum class Phase { waiting, connecting, connected, stopping };

    Result<> open(const TunnelExtension& extension);
    /// In the process after one that was lost: until it has connected nothing leaves, except in a pause. The wait for
    /// the next attempt ends early when another network comes, or the user wants to connect.
    void startAgain();
    void start();
    /// A start in a pause succeeds before there is one.
    void noteConnection();
    /// Sets a flag of the record and has the supervisor look at it.
    void tell(std::atomic<bool>& fact);
    void answer(const ControlRequest& request, std::function<void(ControlReply)> answer);
    void sleep(Closure done);
    std::string status();
    /// Once started: connected, or what it is instead.
    std::string state() const;

    const Places places_;
    const int device_;
    const std::string deviceName_;
    PacketFilter& filter_;
    TunnelRecord& record_;
    const std::string lastLoss_;
    TunnelProfile profile_;
    Closure beforeEnd_;
    std::atomic<Phase> phase_ = Phase::waiting;
    Published<const tunnel::TunnelState> state_{std::make_shared<tunnel::TunnelState>()}; // once it has started

    Queue answers_{"network settings applied"};
    std::unique_ptr<MachineSettings> settings_;
    std::shared_ptr<tunnel::PacketTunnelProvider> provider_;
    Queue calls_{"tunnel provider"}; // the provider gets one call after the other
    std::unique_ptr<PathMonitor> paths_; // while waiting
    std::unique_ptr<SleepSignal> sleepSignal_;
    std::unique_ptr<ControlServer> control_;
};

} // namespace platform::host
