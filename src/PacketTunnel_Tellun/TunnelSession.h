#pragma once
// How traffic gets into the tunnel, and out of it again: the engine's session, and the network settings that belong to
// it. When that is to happen is for the tunnel manager to say.

#include "PacketTunnel_Tellun/PacketTunnelInterfacing.h"
#include "PacketTunnel_Tellun/TellunTunnelConfiguration.h"
#include "PacketTunnel_Tellun/TunnelInterface.h"
#include "PacketTunnel_Tellun/TunnelVpnSessionInfoManager.h"

namespace kestovane {

/// Called on its owner's queue, where every completion comes back. Whatever waits for the engine runs on a queue of its
/// own, in the order of the calls.
class TunnelSession : public std::enable_shared_from_this<TunnelSession> {
public:
    using Settings = platform::tunnel::NetworkSettings;
    using Completion = platform::tunnel::Completion;
    using ResolveHostname = std::function<std::optional<std::string>(const std::string& host)>; // may take its time

    TunnelSession(std::shared_ptr<TellunVPNClient> client, std::shared_ptr<PacketTunnelInterfacing> provider,
                  std::shared_ptr<TunnelVpnSessionInfoManager> record, ResolveHostname resolveHostname,
                  std::shared_ptr<platform::Queue> ownersQueue);

    /// All that is under way belongs to the past: nothing of it is applied any more, and it completes with an error
    /// that `isPast` knows.
    void abandon() { ++epoch_; }
    static bool isPast(const platform::Result<>& result) { return !result && result.error().is(platform::ErrCanceled); }

    // What it is opened with; nothing until it is prepared.
    const std::optional<TellunConnectionContext>& context() const { return context_; }
    void prepare(TellunConnectionContext context) { context_ = std::move(context); }
    void useServer(const std::string& hostname, const std::string& address);
    /// The last attempt says nothing about its server.
    void repeatServer() {
        onConnectionQueue([this] { servers_.repeat(); });
    }
    /// A session has been accepted with it. `server`: whom it was measured to; none when the profile gives it.
    void useLinkMTU(std::int32_t mtu, const std::optional<std::string>& server);
    /// There is a reason to measure it again: another network, or a failure.
    void forgetLinkMTU() { context_->cachedLinkMTU.reset(); }

    /// Finds the server, connects the engine to it, in place of an earlier session, puts the new one's settings into
    /// force, and makes sure that something answers through it. After a failure nothing is connected.
    void open(const TunnelFileDescriptorInfo& tunnel, Completion completion);
    /// Disconnects the engine, if it is connected; fails when it wasn't. The settings stay.
    void close(Completion completion = [](const auto&) {});

    /// Until a session brings settings of its own, the last ones take all traffic.
    void keepTrafficIn(Completion completion);
    /// Takes the settings back.
    void letTrafficOut(Completion completion) { request(std::nullopt, answer(std::move(completion))); }
    /// Other settings for the same session. Completes at once, on any thread.
    void apply(const Settings& settings, Completion completion) { request(settings, std::move(completion)); }
    bool hasSettings() const { return settings_.has_value(); }

    /// Runs something else that waits for the engine, in its turn.
    void onConnectionQueue(platform::Closure body);

private:
    /// Where this attempt goes, in place of where the last one went.
    void findServer(TellunConnectionContext& context);
    std::int32_t settleLinkMTU(TellunConnectionContext& context);
    platform::Result<TellunVPNClient::ConnectResult> connect(std::int32_t tunFd,
                                                             const TellunVPNClient::Options& options);
    bool disconnect();
    /// The second half of `open`.
    void use(const Settings& settings, Completion completion);
    void request(const std::optional<Settings>& settings, Completion completion);
    /// Brings a result back to the owner, unless it belongs to the past.
    Completion answer(Completion completion) const;

    const std::shared_ptr<TellunVPNClient> client_;
    const std::shared_ptr<PacketTunnelInterfacing> provider_;
    const std::shared_ptr<TunnelVpnSessionInfoManager> record_;
    const ResolveHostname resolveHostname_;
    const std::shared_ptr<platform::Queue> ownersQueue_;

    std::atomic<unsigned> epoch_ = 0;
    std::optional<TellunConnectionContext> context_;
    std::optional<Settings> settings_; // of the last session
    bool isTrafficIn_ = false; // for certain
    unsigned requests_ = 0; // for settings; the last one decides

    // Touched on the next queue alone.
    platform::tunnel::KnownServers& servers_;
    bool isConnected_ = false;
    platform::Queue queue_; // last: its thread ends first
};

} // namespace kestovane
