#pragma once
// Runs a tunnel extension as the system would: gives it a device, starts it, hands it messages, sleep and wake, applies
// its network settings, and stops it.

#include "platform/host/Guard.h"
#include "platform/host/MachineSettings.h"
#include "platform/tunnel/PacketTunnelProvider.h"

#include <atomic>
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

/// One in a process.
class TunnelHost final : public tunnel::ProviderHost {
public:
    using MakeProvider = std::function<std::shared_ptr<tunnel::PacketTunnelProvider>(tunnel::ProviderHost&)>;

    /// Must come before the process starts a thread. Fails when a tunnel is up already.
    static Result<std::unique_ptr<TunnelHost>> prepare(const Places&);
    ~TunnelHost() override;

    /// `beforeEnd` runs last, to save what is still in memory. Progress goes to standard error.
    [[noreturn]] void run(TunnelProfile profile, const MakeProvider& makeProvider, Closure beforeEnd = [] {});

    std::optional<tunnel::ProviderProtocol> protocolConfiguration() const override { return profile_.protocol; }
    void setTunnelNetworkSettings(std::optional<tunnel::NetworkSettings> settings,
                                  tunnel::Completion completion) override;
    void flushDnsCache(tunnel::Completion completion) override;
    std::shared_ptr<tunnel::UdpSession> createUDPSessionThroughTunnel(const std::string& host,
                                                                      const std::string& port) override;
    void cancelTunnelWithError(const std::optional<Error>& error) override;
    [[noreturn]] void endProcess(int status) override;

private:
    enum class Phase { connecting, connected, stopping };

    TunnelHost(const Places& places, Guard guard);
    Result<> open(const MakeProvider& makeProvider);
    void start();
    void stop(int reason);
    void answer(const ControlRequest& request, std::function<void(ControlReply)> answer);
    void sleep(Closure done);
    std::string status();

    const Places places_;
    Guard guard_;
    TunnelProfile profile_;
    Closure beforeEnd_;
    Descriptor device_;
    std::string deviceName_;
    std::atomic<Phase> phase_ = Phase::connecting;
    std::atomic<bool> isLost_ = false; // ended by a failure, not by a wish

    Queue answers_{"network settings applied"};
    std::unique_ptr<MachineSettings> settings_;
    std::shared_ptr<tunnel::PacketTunnelProvider> provider_;
    Queue calls_{"tunnel provider"}; // the provider gets one call after the other
    std::unique_ptr<SleepSignal> sleepSignal_;
    std::unique_ptr<ControlServer> control_;
};

} // namespace platform::host
