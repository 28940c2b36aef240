#pragma once
// Carries out the application's commands and answers them.

#include "KRVPNTellunShared/TellunTunnelMessage.h"
#include "PacketTunnel_Tellun/TellunTunnelManager.h"

namespace kestovane {

/// Works on the thread that delivers a message. Most answers come before it returns; those to a resume and to the start
/// of the content blocker come when these are done, on another thread.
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
    void enableWebContentBlocker(const command::EnableWebContentBlocker& command, ReplyHandler completionHandler);

    std::weak_ptr<TellunTunnelPauseHandling> tunnelProvider_;
    std::weak_ptr<TellunTunnelInfoProviding> tunnelInfoProvider_;
    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager_;
    std::shared_ptr<TunnelSDNManager> sdnManager_;
    std::shared_ptr<TellunWebContentBlockerManagerProtocol> webContentBlockerManager_;
    std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface_;
    std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences_;
};

} // namespace kestovane
