#pragma once
// Carries out the application's commands and answers them.

#include "KRVPNTellunShared/TellunTunnelMessage.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"

namespace kestovane {

/// Works on the thread that delivers a message. Most answers come before it returns; those to a resume and about the
/// content blocker come when these are done, on another thread.
class TellunMessageHandler {
public:
    using Reply = std::optional<platform::Bytes>;
    using ReplyHandler = std::function<void(Reply)>;

    TellunMessageHandler(std::weak_ptr<TellunTunnelPauseHandling> tunnelProvider,
                         std::weak_ptr<TellunTunnelInfoProviding> tunnelInfoProvider,
                         std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager,
                         std::shared_ptr<TunnelSDNManager> sdnManager,
                         std::shared_ptr<TellunWebContentBlockerManagerProtocol> webContentBlockerManager,
                         std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface,
                         std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences);

    /// The handler is absent when nobody waits for an answer.
    void handleAppMessage(const platform::Bytes& message, ReplyHandler completionHandler);

private:
    bool isPaused() const;
    void refreshNames(std::function<void()> completion = {}) const;
    Reply savePasswordRef(const std::string& password) const;
    Reply saveWebContentBlockerCredentials(const WebContentBlockerAccountRefRequest& request) const;
    platform::Result<> enableWebContentBlocker(const command::EnableWebContentBlocker& command, int changesBefore,
                                               const platform::Context& context);
    /// Keeps all of it, or nothing; nothing either once there have been other changes than `changesBefore`.
    platform::Result<> keepBlocker(const platform::store::Preferences::Values& values,
                                   std::optional<int> changesBefore = std::nullopt);

    std::weak_ptr<TellunTunnelPauseHandling> tunnelProvider_;
    std::weak_ptr<TellunTunnelInfoProviding> tunnelInfoProvider_;
    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager_;
    std::shared_ptr<TunnelSDNManager> sdnManager_;
    std::shared_ptr<TellunWebContentBlockerManagerProtocol> webContentBlockerManager_;
    std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface_;
    std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences_;

    std::mutex blockerMutex_;
    std::atomic<int> blockerChanges_ = 0; // that were kept
};

} // namespace kestovane
