#pragma once

#include "DNSProxyShared/DNSProxyPacketTunnelManager.h"
#include "DNSProxyShared/WebContentBlockerCredentialsBuilder.h"
#include "PacketTunnel_Tellun/PacketTunnelInterfacing.h"
#include "PacketTunnel_Tellun/TellunNonVPNWCBAdapter.h"
#include "PacketTunnel_Tellun/TellunVPNClient.h"
#include "PacketTunnel_Tellun/TellunWebContentBlockerManagerProtocol.h"

namespace kestovane {

/// Filters names in the VPN, or without it. A start without the VPN takes seconds; whatever stops this mode meanwhile
/// ends that start, and nothing of this mode touches the network settings once the VPN is no longer paused.
class TellunWebContentBlockerManager final : public TellunWebContentBlockerManagerProtocol {
public:
    TellunWebContentBlockerManager(std::shared_ptr<TellunWebContentBlockerAdapterProtocol> tellunAdapter,
                                   std::shared_ptr<TellunNonVPNWCBAdapterProtocol> nonVpnAdapter,
                                   std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface,
                                   std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences,
                                   std::shared_ptr<WebContentBlockerCredentialsBuilderProtocol> credentialsBuilder,
                                   std::shared_ptr<DNSProxyPacketTunnelManagerProtocol> dnsProxyTunnelManager);

    /// Runs an action that doesn't wait, if the VPN is paused, and says whether it is. It stays paused meanwhile.
    std::function<bool(const std::function<void()>& action)> whilePaused = [](const auto& action) {
        action();
        return true;
    };

    platform::Result<> checkIsOn() const override;
    platform::Result<> checkService(const Configuration& protocolConfiguration,
                                    const std::optional<std::string>& address) override;
    platform::Result<> startVpnWebContentBlocker(const Configuration& protocolConfiguration,
                                                 std::int64_t categories) override;
    void stopVpnWebContentBlocker(platform::Closure done) override;
    bool updateVpnWebContentBlockerCategories(std::int64_t categories, platform::Closure done) override;
    platform::Result<> startNonVpnWebContentBlocker(const platform::Context& context, std::int64_t categories) override;
    void stopNonVpnWebContentBlocker() override;
    bool updateNonVpnWebContentBlockerCategories(std::int64_t categories) override;

private:
    platform::Result<> startWithoutVpn(const platform::Context& start, std::int64_t categories,
                                       const std::string& credentials);
    /// The settings take effect only if the start is still wanted.
    platform::Result<> applySettings(const platform::Context& start);
    /// With the lock held: takes the settings of this mode back.
    void clearSettings(const platform::tunnel::Completion& completion);

    std::shared_ptr<TellunWebContentBlockerAdapterProtocol> tellunAdapter_;
    std::shared_ptr<TellunNonVPNWCBAdapterProtocol> nonVpnAdapter_;
    std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface_;
    std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences_;
    std::shared_ptr<WebContentBlockerCredentialsBuilderProtocol> credentialsBuilder_;
    std::shared_ptr<DNSProxyPacketTunnelManagerProtocol> dnsProxyTunnelManager_;

    std::mutex mutex_;
    std::optional<platform::Context> nonVpnStart_; // of the latest start
    bool hasSettings_ = false;                     // those of the mode without the VPN
    bool isFiltering_ = false;                     // in that mode
};

} // namespace kestovane
