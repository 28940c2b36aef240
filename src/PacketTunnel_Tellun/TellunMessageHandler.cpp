/*
 * Carries out the commands that the application sends to the tunnel as JSON, and answers them in
 * JSON or with an empty reply. handleAppMessage decodes a message and picks the branch for its
 * command; the work is done by the tunnel, the session info, the SDN manager or the web content
 * blocker. Some branches reply at once, others when a callback arrives, and enabling the blocker
 * runs in the background as it has to wait. Changes to the blocker are stored through keepBlocker,
 * whose counter lets a slow enabling notice that a later command has overtaken it.
 */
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

// Limits how long enabling the blocker waits for the names to be refreshed.
constexpr auto longestNameFlush = 2s;
constexpr auto longestFilterChange = 1s; // for the user; the engine may be busy with a silent server
constexpr auto settingsDelay = 3s; // the application may still be changing its mind

template <class T>
Reply encoded(const T& reply) {
    const std::string json = coding::toJson(reply);
    return Bytes(json.begin(), json.end());
}

// Success is an empty reply; only a failure has a body, with the error's text.
Reply outcome(const platform::Result<>& result) {
    return result ? std::nullopt : encoded(TellunTunnelMessageError(CommandFailure{result.error().text()}));
}

Reply status(bool isPaused) { return encoded(TellunTunnelVPNStatusResponse{isPaused}); }

/// Keeps a secret under the extension's own name, and returns the reference to it.
platform::Result<Bytes> saveSecret(const std::string& account, const std::string& secret) {
    return platform::store::Keychain::standard()->save(platform::Bundle::main().identifier.value_or(""), "", account,
                                                       Bytes(secret.begin(), secret.end()));
}

} // namespace

// The tunnel is held weakly under both of its types, so each use has to lock it and cope with
// null. The other services are shared and live at least as long as this handler.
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
    // Captures by reference, so it may be used only until handleAppMessage returns. Callbacks that
    // run later copy completionHandler instead and test it themselves, as the sender may not want
    // an answer.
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
    // Calling this starts the clock; the function it returns is to be run once the filter has
    // changed. The application is answered at the change or after a second, whichever comes first,
    // and the reply is the same empty one. If the change takes 4 s, the answer leaves after about
    // 1 s and the names are still refreshed at 4 s.
    const auto whenChanged = [this, completionHandler] { // the names that are blocked in the VPN
        const platform::Promise<> changed;
        changed.timeout(platform::Queue::main(), longestFilterChange, platform::ErrDeadlineExceeded)
            .then([completionHandler](const auto&) {
                if (completionHandler) completionHandler({});
            });
        return [this, changed] {
            refreshNames();
            changed.resolve();
        };
    };
    // The interface's name is passed on only while the tunnel is connected; otherwise the SDN
    // manager is started without one. The test of info comes first, so it is not null where the
    // name is read.
    const auto reroute = [&](platform::Duration delay) {
        const auto info = tunnelInfoProvider_.lock();
        const bool isConnected = info && tunnel && tunnel->isConnected();
        sdnManager_->start(isConnected ? info->tunnelInterfaceName() : std::nullopt, delay);
    };
    // There is a branch for each type of command, and std::visit does not compile if one cannot be
    // handled. The branches get the message as non-const, which lets the session be moved out of
    // it.
    std::visit(
        platform::Overloaded{
            [&](const command::Pause& pause) {
                if (!tunnel) return reply(status(false));
                tunnel->pauseVPN(pause.seconds, [this, completionHandler](const auto& paused) {
                    // The state is asked for when the callback runs, so the reply tells how things
                    // stand then, not how they stood when the command came.
                    if (completionHandler) completionHandler(paused ? status(isPaused()) : outcome(paused));
                });
            },
            [&](const command::Resume&) {
                if (!tunnel) return reply(status(false));
                tunnel->resumeVPN([this, completionHandler] {
                    if (completionHandler) completionHandler(status(isPaused()));
                });
            },
            [&](const command::GetStatus&) { reply(status(isPaused())); },
            [&](const command::Reconnect&) {
                // The reply does not wait for the reconnection; it only tells whether the VPN is
                // paused. Without a tunnel the command does nothing and the answer is "not
                // paused".
                if (tunnel) tunnel->reconnectTunnel();
                reply(status(isPaused()));
            },
            [&](command::SetVpnSessionInfo& set) {
                vpnSessionInfoManager_->setVpnSessionInfo(std::make_shared<VpnSessionInfo>(std::move(set.session)),
                                                          std::source_location::current());
                reroute({}); // the connection may have come first, and found no choice to apply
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
                // Settings can only replace those of a current session. Without any, the
                // application gets an error, and neither the settings nor the routing change.
                if (!vpnSessionInfoManager_->currentDareSettings())
                    return reply(outcome(
                        platform::fail("nothing is rerouted: that takes an application's session (set-session)")));
                vpnSessionInfoManager_->updateDareSettings(dare.settings);
                // Unlike a new session, which is applied without delay, changed settings wait for
                // settingsDelay.
                reroute(settingsDelay);
                reply({});
            },
            [&](const command::SavePasswordRef& save) { reply(savePasswordRef(save.password)); },
            [&](const command::EnableWebContentBlocker& enable) {
                // The handler lives as long as the process.
                platform::runInBackground("blocker start", platform::AtExit::abandon,
                                          [=, this, changes = blockerChanges_.load()](const auto& context) {
                                              const auto enabled = enableWebContentBlocker(enable, changes, context);
                                              if (completionHandler) completionHandler(outcome(enabled));
                                          });
            },
            [&](const command::DisableWebContentBlocker&) {
                // Before or after the change: a pause or resume may begin meanwhile.
                const bool wasPaused = isPaused();
                // Stored before the filter is touched, so a failed write leaves the running
                // blocker as it was. No count is passed: disabling is not refused for an earlier
                // change, and its own change makes an enabling under way fail.
                const auto kept = keepBlocker({{tunnelPreferences_->isWebContentBlockerEnabled.key(), false}});
                if (!kept) return reply(outcome(kept));
                // The VPN's filter is stopped only if the tunnel was unpaused both before and
                // after the write. If either look finds a pause, the non-VPN blocker is stopped
                // and the reply leaves at once.
                if (!wasPaused && !isPaused())
                    return webContentBlockerManager_->stopVpnWebContentBlocker(whenChanged());
                webContentBlockerManager_->stopNonVpnWebContentBlocker();
                reply({});
            },
            [&](const command::UpdateWebContentBlockerCategories& update) {
                // Asked before the write, so that categories are not stored when this check fails.
                auto kept = webContentBlockerManager_->checkIsOn();
                if (kept)
                    kept = keepBlocker({{tunnelPreferences_->webContentBlockerCategories.key(), update.categories}});
                if (!kept) return reply(outcome(kept));
                // The direct result is dropped, since the reply comes from whenChanged, after the
                // change or its time limit.
                if (!isPaused())
                    return (void)webContentBlockerManager_->updateVpnWebContentBlockerCategories(update.categories,
                                                                                                 whenChanged());
                webContentBlockerManager_->updateNonVpnWebContentBlockerCategories(update.categories);
                reply({});
            },
            [&](const command::SaveWebContentBlockerCredentials& save) {
                if (completionHandler) reply(saveWebContentBlockerCredentials(save.account));
            },
        },
        *received);
}

// A tunnel that is gone counts as not paused, so callers need no case of their own for it.
bool TellunMessageHandler::isPaused() const {
    const auto tunnel = tunnelProvider_.lock();
    return tunnel && tunnel->isPaused();
}

// The completion is run even without a tunnel, as enableWebContentBlocker waits for it and would
// otherwise sit out its whole time limit. It may be left empty when nobody waits.
void TellunMessageHandler::refreshNames(std::function<void()> completion) const {
    if (const auto tunnel = tunnelProvider_.lock())
        tunnel->refreshTunnelNetworkSettingsForWebContentBlocker(std::move(completion));
    else if (completion)
        completion();
}

Reply TellunMessageHandler::savePasswordRef(const std::string& password) const {
    using namespace Constants::VPN;
    // The account name is built from constants, so it is the same for each password saved here.
    auto reference = saveSecret(name(Manager::tellun, KRVPNTransportLayer::udp), password);
    if (reference) return encoded(PasswordRefResponse{*reference});
    // The cause goes to the log only. Here an empty reply means failure, whereas for commands
    // answered through outcome it means success.
    logTunnelError("Failed to save password ref to keychain: {}", reference.error().text());
    return std::nullopt;
}

Reply TellunMessageHandler::saveWebContentBlockerCredentials(const WebContentBlockerAccountRefRequest& request) const {
    // Stored under the user name from the request, so different accounts get different entries.
    auto reference = saveSecret(request.username, request.password);
    if (reference) return encoded(WebContentBlockerAccountRefResponse{*reference});
    logTunnelError("Failed to save WCB credentials ref: {}", reference.error().text());
    return std::nullopt;
}

// MARK: the content blocker

platform::Result<> TellunMessageHandler::enableWebContentBlocker(const command::EnableWebContentBlocker& command,
                                                                 int changesBefore, const platform::Context& context) {
    // The shared pointer keeps the tunnel alive for the rest of this job, which runs in the
    // background and may wait several times.
    const auto tunnel = tunnelProvider_.lock();
    // Before that, the question would leave beside the tunnel, or not at all.
    if (!tunnel || !(tunnel->isPaused() || tunnel->isConnected()))
        return platform::fail("web content can be blocked once the VPN is connected");
    const auto profile = packetTunnelInterface_->protocolConfiguration();
    // Comes before the write, so a service that fails the check leaves the stored settings
    // untouched.
    if (auto answered = webContentBlockerManager_->checkService(profile, command.filterApiAddress); !answered)
        return answered;

    platform::store::Preferences::Values values = {
        {tunnelPreferences_->isWebContentBlockerEnabled.key(), true},
        {tunnelPreferences_->webContentBlockerCategories.key(), command.categories}};
    // Without an address in the command the stored one is not overwritten.
    if (command.filterApiAddress)
        values.emplace_back(tunnelPreferences_->webContentBlockerFilterApiIps.key(),
                            platform::PropertyList{*command.filterApiAddress});
    // This is where an overtaken command stops. If the user switched the blocker off during the
    // check, nothing is stored and nothing started.
    if (auto kept = keepBlocker(values, changesBefore); !kept) return kept;

    if (tunnel->isPaused()) {
        // Turns the callback into something this thread can wait for. The callback holds a copy of
        // the promise that settles the same wait, and the context can end the wait early.
        const platform::Promise<> tried;
        tunnel->startNonVpnWebContentBlocker(false, [tried](const auto& started) { tried.settle(started); });
        return tried.wait(context);
    }
    // The names are refreshed after the start, whether or not it succeeded. What the caller gets
    // is the result of the start: a refresh that runs past longestNameFlush does not turn it into
    // a failure.
    auto started = webContentBlockerManager_->startVpnWebContentBlocker(profile, command.categories);
    platform::Promise<> refreshed;
    refreshNames([refreshed] { refreshed.resolve(); });
    refreshed.wait(context.withTimeout(longestNameFlush));
    return started;
}

// The mutex makes comparing, writing and counting one step; otherwise two commands could both pass
// the comparison and the older one could write last. Example: enabling starts at count 4, a
// disabling is stored and raises it to 5, and the enabling then finds 4 against 5 and is refused.
platform::Result<> TellunMessageHandler::keepBlocker(const platform::store::Preferences::Values& values,
                                                     std::optional<int> changesBefore) {
    std::lock_guard guard(blockerMutex_);
    if (changesBefore && changesBefore != blockerChanges_)
        return platform::fail("a later command has changed the web content blocker");
    const auto& store = tunnelPreferences_->isWebContentBlockerEnabled.userDefaults();
    // A missing store is treated like a failed write, so the caller gets an error and does not go
    // on to change the filter.
    const auto kept = store ? store->set(values) : platform::fail("no settings can be kept");
    if (!kept) return platform::fail("the web content blocker stays as it was", kept.error());
    // Counted only after a successful write: a command that stored nothing must not make one under
    // way fail.
    ++blockerChanges_;
    return {};
}

} // namespace kestovane
