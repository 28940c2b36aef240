/*
 * Assembles the tunnel's services around a scripted engine, a fake system and a virtual clock.
 * Tests act through start, tell and moveTo. traffic() then lets the work come to rest, compares
 * what the manager, the system and the engine each hold, and puts it into a few words, or into
 * WRONG with a reason when they contradict each other. Fakes that share a flag or the clock hold
 * references to the fixture's members, so a test can change conditions after everything has been
 * built.
 */
#include "TunnelFixture.h"

#include "KRModels/connection/VpnSettingsKey.h"
#include "platform/store/Keychain.h"

#include <iostream>

namespace kestovane {

using platform::Bytes;
using platform::Context;
using platform::Result;
using platform::tunnel::Completion;
using platform::tunnel::NetworkSettings;

namespace {

struct FakeCredentials final : WebContentBlockerCredentialsBuilderProtocol {
    explicit FakeCredentials(const std::atomic<bool>& areKnown) : areKnown(areKnown) {}
    std::optional<std::string> getCredentials(const std::optional<platform::tunnel::ProviderProtocol>&) const override {
        return areKnown ? std::optional<std::string>("user:password") : std::nullopt;
    }
    // A reference, so that a test can take the account away from a blocker that is already built.
    // The flag has to outlive this object.
    const std::atomic<bool>& areKnown;
};

/// Finds the machine's resolver within 2 seconds.
struct FakeDnsProxy final : DNSProxyPacketTunnelManager {
    explicit FakeDnsProxy(platform::Clock& clock) : clock(clock) {}
    Result<std::string> getSupportedSystemDNSAddress(const Context& context,
                                                     const TunnelPreferencesProtocol&) const override {
        // false means that the token ended the sleep early; only then is there a context error to
        // pass on.
        if (!clock.sleepFor(2s, context.token())) return platform::fail(*context.error());
        return "192.0.2.53:53";
    }
    platform::Clock& clock;
};

/// Without a TUN device.
struct DnsOnlyAdapter final : TellunNonVPNWCBAdapterProtocol {
    std::int32_t startWebContentBlocker(const std::string&, std::uint64_t categories, const std::string&,
                                        const std::string&, const std::optional<std::string>&) override {
        // Zeroed, so that the fields left out are null or 0. The scripted DNSTunOn reads the
        // categories alone, and its success shows as isDnsOnly, which traffic() checks.
        DNSFilterOptions options{};
        options.categories = categories;
        return DNSTunOn(0, nullptr, &options);
    }
    std::int32_t stopWebContentBlocker() override { return DNSTunOff(); }
    void updateCategories(std::uint64_t categories) override { DNSFilterSetCategories(categories); }
    void invalidateWebContentBlockerCache() override {}
    Result<> checkService(const std::string&, const std::string&, const std::optional<std::string>&) override {
        return DNSFilterCheck(nullptr) == 0 ? Result<>() : platform::fail("the filter doesn't answer");
    }
};

// Its promises are never settled, so the SDN manager's requests stay open and no reroute succeeds
// or fails during a test.
struct NoService final : DAREServiceProtocol {
    void connect(const std::optional<std::string>&) override {}
    void close() override {}
    platform::Promise<> rerouteToSDNUnit(const std::optional<DARESdnUnit>&) override { return platform::Promise<>(); }
    platform::Promise<SDNStatus> getSDNStatus() override { return platform::Promise<SDNStatus>(); }
};

} // namespace

FakeSystem::FakeSystem(platform::Clock& clock) : queue_("system", clock) {
    const std::string password = "password";
    configuration.username = "user";
    configuration.passwordReference = platform::store::Keychain::standard()
                                          ->save("test", "", "user", Bytes(password.begin(), password.end()))
                                          .value();
    // The server address given here is the one that traffic() looks for in the settings to tell
    // whether they lead to the VPN.
    configuration.providerConfiguration = {{VpnSettingsKey::serverHostname, "vpn.tellun.example"},
                                           {VpnSettingsKey::serverIP, "192.0.2.1"},
                                           {VpnSettingsKey::serverTimeout, 10},
                                           {VpnSettingsKey::workerCount, 1}};
}

// Answers 100 ms later from the system's own queue, so callers go through a time in which the
// earlier settings still hold.
void FakeSystem::setTunnelNetworkSettings(std::optional<NetworkSettings> settings, Completion completion) {
    queue_.after(100ms, [this, settings = std::move(settings), completion = std::move(completion)] {
        const bool isRefused = failures > 0 && failures-- > 0;
        // Refused new settings leave the earlier ones in place. A refused removal takes them away
        // and is reported as refused all the same.
        if (!isRefused || !settings) { // a failed removal leaves no whole settings either
            std::lock_guard guard(mutex_);
            settings_ = settings;
        }
        // After the lock is released, since a completion may lead back to settings(), which takes
        // the same mutex.
        completion(isRefused ? platform::fail("refused") : Result<>());
    });
}

void FakeSystem::flushDnsCache(Completion completion) {
    ++flushes;
    queue_.async([completion = std::move(completion)] { completion({}); });
}

void FakeSystem::stateDidChange(const platform::tunnel::TunnelState& state) {
    kind = state.kind;
    std::lock_guard guard(mutex_);
    // Strung together instead of replaced, so a test also sees an obstacle that was there only for
    // a moment. obstacles() hands them over and empties the text.
    obstacles_ += state.obstacle;
}

std::string FakeSystem::obstacles() {
    std::lock_guard guard(mutex_);
    return std::exchange(obstacles_, "");
}

// Ends the whole process on the spot, without destructors, and with the status that the test
// chose. A test that expects this has to let it happen in a child process; the line on standard
// error tells which end it was and after how many connects.
void FakeSystem::endProcess(const Result<>& end) {
    std::cerr << (end ? "ended" : "lost: " + end.error().text()) << " after "
              << ScriptedEngine::current().calls("connect") << " connects" << std::endl;
    std::_Exit(exitStatus);
}

std::optional<NetworkSettings> FakeSystem::settings() {
    std::lock_guard guard(mutex_);
    return settings_;
}

NetworkFingerprint TunnelFixture::networkOf(const std::string& address) {
    return {{"eth0", {address}}, {address.substr(0, address.rfind('.')) + ".1", {}}};
}

void TunnelFixture::moveTo(std::optional<NetworkFingerprint> to) {
    const bool isThere = to.has_value();
    bool wasThere = false;
    {
        // Released before the manager is told, because the manager reads the network through
        // networkFingerprint, which takes this mutex.
        std::lock_guard guard(mutex);
        wasThere = std::exchange(network, std::move(to)).has_value();
    }
    // A path update is reported for any move, a loss or a return only when the network goes or
    // comes. From one network straight to another, neither of the two is called.
    manager->handleNetworkPathUpdate();
    if (wasThere && !isThere) manager->handleNetworkLost();
    if (!wasThere && isThere) manager->handleNetworkRestored();
}

TunnelFixture::TunnelFixture() : network(networkOf("192.168.1.20")) {
    // The store outlasts a test, so its contents are reset before the services that use it are
    // built.
    preferences->clear();
    preferences->isWebContentBlockerEnabled.set(false);
    preferences->lastUsedTellunControlTransport.set(std::nullopt);
    sessionInfo = std::make_shared<TunnelVpnSessionInfoManager>(clock);
    sdnManager = std::make_shared<FakeSdnManager>(std::make_shared<NoService>(), sessionInfo, clock);
    eventHandler = std::make_shared<TellunVPNEventHandler>(sessionInfo, clock);
    client = std::make_shared<TellunVPNClient>(eventHandler, [](const auto&, auto) {}, clock);
    reconnectionHandler = std::make_shared<TellunReconnectionHandler>(client, clock);
    pauseManager = std::make_shared<TunnelPauseVpnManager>(clock);
    pauseManager->cancelTimerOnly();
    blocker = std::make_shared<TellunWebContentBlockerManager>(
        client, std::make_shared<DnsOnlyAdapter>(), system, preferences,
        std::make_shared<FakeCredentials>(hasFilterAccount), std::make_shared<FakeDnsProxy>(clock));

    TunnelSurroundings surroundings{.clock = clock};
    // No device is opened. Number and name are only handed on, and the scripted connect uses
    // neither.
    surroundings.acquireTunnel = [] { return TunnelFileDescriptorInfo{7, "tun7"}; };
    // An address passes through as it is, so only real names depend on what lookUpServer answers.
    surroundings.resolveHostname = [this](const std::string& host) {
        return isIPAddressLiteral(host) ? host : lookUpServer();
    };
    surroundings.defaultGateway = [] { return std::optional<std::string>("192.168.1.1"); };
    surroundings.networkFingerprint = [this](const auto*) {
        std::lock_guard guard(mutex);
        return network;
    };
    surroundings.isOnlineWithoutIPv4 = [] { return false; };
    // Reports the path once, and from a queue, because the manager is still busy starting the
    // monitor during this call. There is no handle to return; later changes come through moveTo.
    surroundings.startNetworkMonitor = [this](const auto&) {
        networkMonitor.async([this] { manager->handleNetworkPathUpdate(); });
        return nullptr;
    };
    // Gives out the fixture's one pinger each time, so that traffic() can see whether a check is
    // running.
    surroundings.makePinger = [this](const auto&) { return pinger; };
    surroundings.startIpRotationListener = [] {};
    manager = std::make_shared<TellunTunnelManager>(TellunTunnelManager::Services{system, sessionInfo, sdnManager,
                                                                                  client, reconnectionHandler,
                                                                                  pauseManager, blocker, preferences},
                                                    surroundings);
    // The manager is built from these services and they report back to it, so the way back can
    // only be joined once it exists. It must be done before a test starts the tunnel, or their
    // reports reach nobody.
    reconnectionHandler->delegate = manager;
    eventHandler->delegate = manager;
    pauseManager->delegate = manager;
    blocker->whilePaused = [this](const auto& action) { return manager->whilePaused(action); };
    messageHandler =
        std::make_shared<TellunMessageHandler>(manager, manager, sessionInfo, sdnManager, blocker, system, preferences);
}

// Queued work refers to this fixture, so what is due has to run while the members still exist.
TunnelFixture::~TunnelFixture() { clock.settle(); }

std::string TunnelFixture::start(const platform::tunnel::StartOptions& options) {
    // Copied into the completion, so that an answer after NO ANSWER still finds a live promise.
    platform::Promise<> started(clock);
    manager->startTunnel(options, [started](const Result<>& result) { started.settle(result); });
    if (!clock.advanceUntil([&] { return started.isSettled(); })) return "NO ANSWER";
    const auto result = started.wait();
    return result ? "" : result.error().text();
}

void TunnelFixture::tell(const std::string& command) {
    // Counted before sending, as the reply may come before the call returns. traffic() waits until
    // the count is back at 0.
    ++unanswered;
    messageHandler->handleAppMessage(platform::Bytes(command.begin(), command.end()),
                                     [this](const auto&) { --unanswered; });
}

std::string TunnelFixture::traffic() {
    platform::Queue::main().sync([] {}); // the engine's events go through it, and it has a clock of its own
    clock.advanceUntil([this] { return unanswered == 0; });
    clock.advance(30s);
    // A check under way is answered with success, so that the tunnel isn't judged in the middle of
    // it.
    if (pinger->isRunning) manager->noNetCheckSuccessful();
    clock.settle();
    const auto settings = system->settings();
    const bool leadsToVpn = settings && settings->remoteAddress == "192.0.2.1";
    // Paused has to mean that neither the settings lead to the VPN nor the engine is connected.
    // Settings for the VPN with a disconnected engine pass here if the manager isn't paused, and
    // are caught further down.
    if (manager->isPaused() != (!leadsToVpn && !engine.isConnected))
        return std::string("WRONG: ") + (manager->isPaused() ? "paused" : "not paused") +
               (engine.isConnected ? ", connected, " : ", not connected, ") +
               (settings ? settings->remoteAddress : "no settings");
    // After the 30 s above only these two states are accepted, so a tunnel that is still shown as
    // connecting counts as wrong.
    if (system->kind != (leadsToVpn ? FakeSystem::Kind::connected : FakeSystem::Kind::paused))
        return "WRONG: the user is told something else";
    if (leadsToVpn) return engine.isConnected && !engine.isDnsOnly ? "vpn" : "WRONG: nobody carries the traffic";
    // Outside the VPN, settings and the name filter must come and go together: settings alone
    // would send names to nobody, and a filter alone would get none.
    if (settings.has_value() != engine.isDnsOnly) return "WRONG: nobody answers names";
    return settings ? "direct, names filtered" : "direct";
}

} // namespace kestovane
