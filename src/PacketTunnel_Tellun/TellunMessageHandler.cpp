#include "PacketTunnel_Tellun/TellunMessageHandler.h"

#include "KRModels/AppFoundation/Constants.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "PacketTunnel_Tellun/TunnelSDNManager.h"
#include "coding/Json.h"
#include "platform/Background.h"
#include "platform/Bundle.h"
#include "platform/Overloaded.h"
#include "platform/store/Keychain.h"

namespace kestovane {

using namespace std::chrono_literals;
using platform::Bytes;
using Reply = TellunMessageHandler::Reply;

namespace {

constexpr auto longestNameFlush = 2s;
constexpr auto settingsDelay = 3s; // the application may still be changing its mind

template <class T>
Reply encoded(const T& reply) {
    const std::string json = coding::toJson(reply);
    return Bytes(json.begin(), json.end());
}

Reply status(bool isPaused) { return encoded(TellunTunnelVPNStatusResponse{isPaused}); }

/// Keeps a secret under the extension's own name, and returns the reference to it.
platform::Result<Bytes> saveSecret(const std::string& account, const std::string& secret) {
    return platform::store::Keychain::standard()->save(platform::Bundle::main().identifier.value_or(""), "", account,
                                                       Bytes(secret.begin(), secret.end()));
}

} // namespace

TellunMessageHandler::TellunMessageHandler(
    std::weak_ptr<TellunTunnelPauseHandling> tunnelProvider,
    std::weak_ptr<TellunTunnelInfoProviding> tunnelInfoProvider,
    std::shared_ptr<TunnelVpnSessionInfoManager> vpnSessionInfoManager, std::shared_ptr<TunnelSDNManager> sdnManager,
    std::shared_ptr<TellunWebContentBlockerManagerProtocol> webContentBlockerManager,
    std::shared_ptr<PacketTunnelInterfacing> packetTunnelInterface,
    std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences)
    : tunnelProvider_(std::move(tunnelProvider)), tunnelInfoProvider_(std::move(tunnelInfoProvider)),
      vpnSessionInfoManager_(std::move(vpnSessionInfoManager)), sdnManager_(std::move(sdnManager)),
      webContentBlockerManager_(std::move(webContentBlockerManager)),
      packetTunnelInterface_(std::move(packetTunnelInterface)), tunnelPreferences_(std::move(tunnelPreferences)) {}

void TellunMessageHandler::handleAppMessage(const Bytes& message, ReplyHandler completionHandler) {
    logTunnel("Received app message");
    auto reply = [&](const Reply& answer) {
        if (completionHandler) completionHandler(answer);
    };
    auto received = coding::fromJson<TellunTunnelMessage>(platform::textOf(message));
    if (!received) {
        logTunnelError("Failed to decode app message: {}", received.error().text());
        return reply(encoded(TellunTunnelMessageError(MessageDecodingError{received.error().text()})));
    }
    logTunnel("Received {} command", description(*received));
    const auto tunnel = tunnelProvider_.lock();
    const auto changed = [this, completionHandler] { // the names that are blocked in the VPN
        refreshNames();
        if (completionHandler) completionHandler({});
    };
    std::visit(
        platform::Overloaded{
            [&](const command::Pause& pause) {
                if (tunnel) tunnel->pauseVPN(pause.seconds);
                reply(status(true));
            },
            [&](const command::Resume&) {
                if (!tunnel) return reply(status(false));
                tunnel->resumeVPN([this, completionHandler] {
                    if (completionHandler) completionHandler(status(isPaused()));
                });
            },
            [&](const command::GetStatus&) { reply(status(isPaused())); },
            [&](const command::Reconnect&) {
                if (tunnel) tunnel->reconnectTunnel();
                reply(status(isPaused()));
            },
            [&](command::SetVpnSessionInfo& set) {
                vpnSessionInfoManager_->setVpnSessionInfo(std::make_shared<VpnSessionInfo>(std::move(set.session)),
                                                          std::source_location::current());
                reply({});
            },
            // Without anybody to receive them, the session and the reference would be lost.
            [&](const command::GetVpnSessionInfo&) {
                if (completionHandler) reply(vpnSessionInfoManager_->encodedVpnSessionInfo());
            },
            [&](const command::CompleteVpnSessionInfo&) {
                if (completionHandler) reply(vpnSessionInfoManager_->encodeAndCompleteVpnSessionInfo());
            },
            [&](const command::SetDareSettings& dare) {
                if (!vpnSessionInfoManager_->currentDareSettings())
                    return reply(encoded(TellunTunnelMessageError(
                        CommandFailure{"nothing is rerouted: that takes an application's session (set-session)"})));
                vpnSessionInfoManager_->updateDareSettings(dare.settings);
                const auto info = tunnelInfoProvider_.lock();
                sdnManager_->start(info ? info->tunnelInterfaceName() : std::nullopt, settingsDelay);
                reply({});
            },
            [&](const command::SavePasswordRef& save) { reply(savePasswordRef(save.password)); },
            [&](const command::EnableWebContentBlocker& enable) { enableWebContentBlocker(enable, completionHandler); },
            [&](const command::DisableWebContentBlocker&) {
                // Before or after the change: a pause or resume may begin meanwhile.
                const bool wasPaused = isPaused();
                tunnelPreferences_->isWebContentBlockerEnabled.set(false);
                if (!wasPaused && !isPaused()) return webContentBlockerManager_->stopVpnWebContentBlocker(changed);
                webContentBlockerManager_->stopNonVpnWebContentBlocker();
                reply({});
            },
            [&](const command::UpdateWebContentBlockerCategories& update) {
                tunnelPreferences_->webContentBlockerCategories.set(update.categories);
                if (isPaused())
                    webContentBlockerManager_->updateNonVpnWebContentBlockerCategories(update.categories);
                else if (webContentBlockerManager_->updateVpnWebContentBlockerCategories(update.categories, changed))
                    return;
                reply({});
            },
            [&](const command::SaveWebContentBlockerCredentials& save) {
                if (completionHandler) reply(saveWebContentBlockerCredentials(save.account));
            },
        },
        *received);
}

bool TellunMessageHandler::isPaused() const {
    const auto tunnel = tunnelProvider_.lock();
    return tunnel && tunnel->isPaused();
}

void TellunMessageHandler::refreshNames(std::function<void()> completion) const {
    if (const auto tunnel = tunnelProvider_.lock())
        tunnel->refreshTunnelNetworkSettingsForWebContentBlocker(std::move(completion));
    else if (completion)
        completion();
}

Reply TellunMessageHandler::savePasswordRef(const std::string& password) const {
    using namespace Constants::VPN;
    auto reference = saveSecret(name(Manager::tellun, KRVPNTransportLayer::udp), password);
    if (reference) return encoded(PasswordRefResponse{*reference});
    logTunnelError("Failed to save password ref to keychain: {}", reference.error().text());
    return std::nullopt;
}

Reply TellunMessageHandler::saveWebContentBlockerCredentials(const WebContentBlockerAccountRefRequest& request) const {
    auto reference = saveSecret(request.username, request.password);
    if (reference) return encoded(WebContentBlockerAccountRefResponse{*reference});
    logTunnelError("Failed to save WCB credentials ref: {}", reference.error().text());
    return std::nullopt;
}

void TellunMessageHandler::enableWebContentBlocker(const command::EnableWebContentBlocker& command,
                                                   ReplyHandler completionHandler) {
    tunnelPreferences_->isWebContentBlockerEnabled.set(true);
    tunnelPreferences_->webContentBlockerCategories.set(command.categories);
    if (command.filterApiAddress) tunnelPreferences_->webContentBlockerFilterApiIps.set({*command.filterApiAddress});
    if (!tunnelPreferences_->isWebContentBlockerEnabled.get()) { // the disk is full
        if (completionHandler)
            completionHandler(encoded(TellunTunnelMessageError(
                CommandFailure{"web content isn't blocked: this can't be kept; the log tells why"})));
        return;
    }

    // The handler lives as long as the process.
    platform::runInBackground("blocker start", platform::AtExit::abandon, [=, this](const platform::Context& context) {
        platform::Result<> started;
        const auto tunnel = tunnelProvider_.lock();
        if (tunnel && tunnel->isPaused()) {
            const platform::Promise<> tried;
            tunnel->startNonVpnWebContentBlocker(false, [tried](const auto& first) { tried.settle(first); });
            started = tried.wait(context);
        } else {
            started = webContentBlockerManager_->startVpnWebContentBlocker(
                packetTunnelInterface_->protocolConfiguration(), command.categories);
            platform::Promise<> refreshed;
            refreshNames([refreshed] { refreshed.resolve(); });
            refreshed.wait(context.withTimeout(longestNameFlush));
        }
        if (completionHandler)
            completionHandler(started ? std::nullopt
                                      : encoded(TellunTunnelMessageError(CommandFailure{started.error().text()})));
    });
}

} // namespace kestovane
