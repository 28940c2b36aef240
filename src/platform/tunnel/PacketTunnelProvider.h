#pragma once
// The interface between a tunnel extension and the system that runs it. The host process makes one provider,
// drives it through the callbacks, and serves its requests.

#include "platform/tunnel/KnownServers.h"
#include "platform/tunnel/NetworkSettings.h"
#include "platform/tunnel/ProviderProtocol.h"
#include "platform/tunnel/UdpSession.h"

namespace platform::tunnel {

/// Keys to Booleans, numbers and texts.
using StartOptions = PropertyMap;
/// For how many seconds the tunnel begins paused, where an earlier process of it was.
inline constexpr const char* pauseOption = "pause";
using Completion = std::function<void(const Result<>&)>;

/// The system's numbers for why a tunnel stops. They leave the process in statistics, and may grow.
struct StopReason {
    enum : int {
        none,
        userInitiated,
        providerFailed,
        noNetworkAvailable,
        unrecoverableNetworkChange,
        providerDisabled,
        authenticationCanceled,
        configurationFailed,
        idleTimeout,
        configurationDisabled,
        configurationRemoved,
        superceded,
        userLogout,
        userSwitch,
        connectionFailed,
        sleep,
        appUpdate,
        internalError,
    };
};

/// What becomes of the user's traffic, once the tunnel has started.
struct TunnelState {
    enum class Kind { connected, connecting, paused }; // in a pause alone it leaves outside the VPN
    Kind kind = Kind::connected;
    std::string obstacle{}; // to what was to come, for the user to read; empty when it isn't known
    Date pausedUntil{};
    friend bool operator==(const TunnelState&, const TunnelState&) = default;
};

/// A detail of the provider's errors: what the user is told in place of the text, in a sentence without its full stop.
struct Explanation {
    std::string text;
};
inline std::string explanationOf(const Error& error) {
    const auto* given = error.as<Explanation>();
    return given ? given->text : error.text();
}

/// What the host does for its provider. Safe from any thread.
class ProviderHost {
public:
    virtual ~ProviderHost() = default;

    virtual std::optional<ProviderProtocol> protocolConfiguration() const = 0;
    /// The same as in the process before this one. For one thread at a time.
    virtual KnownServers& knownServers() = 0;
    /// Applies the settings, or takes them all back when there are none: one request after the other, in the order
    /// of the calls. The completion runs on a thread of the host's.
    virtual void setTunnelNetworkSettings(std::optional<NetworkSettings> settings, Completion completion) = 0;
    /// Empties the memory of the system's resolver. Routes and settings stay as they are.
    virtual void flushDnsCache(Completion completion) = 0;
    virtual std::shared_ptr<UdpSession> createUDPSessionThroughTunnel(const std::string& host,
                                                                      const std::string& port) = 0;
    /// The tunnel is lost: the host stops it.
    virtual void cancelTunnelWithError(const std::optional<Error>& error) = 0;
    virtual void stateDidChange(const TunnelState& state) = 0;
    /// Ends the process. A success was wished for, and the host takes the tunnel's settings back. A failure says why
    /// the tunnel is lost; the host then decides whether another process goes on with it.
    [[noreturn]] virtual void endProcess(const Result<>& end) = 0;
};

class PacketTunnelProvider {
public:
    explicit PacketTunnelProvider(ProviderHost& host) : host_(host) {}
    virtual ~PacketTunnelProvider() = default;

    /// Once in a process; the completion says whether the tunnel is up.
    virtual void startTunnel(const std::optional<StartOptions>& options, Completion completionHandler) = 0;
    /// Ends the process after the completion. `reason` is a `StopReason`.
    virtual void stopTunnel(int reason, std::function<void()> completionHandler) = 0;
    /// The handler is absent when nobody waits for an answer.
    virtual void handleAppMessage(const Bytes& message,
                                  std::function<void(std::optional<Bytes>)> completionHandler) = 0;
    virtual void sleep(std::function<void()> completionHandler) = 0;
    virtual void wake() {}
    virtual void cancelTunnelWithError(const std::optional<Error>& error) { host_.cancelTunnelWithError(error); }

protected:
    ProviderHost& host_;
};

} // namespace platform::tunnel
