#include "engine/vpn-client/Client.h"

#include "engine/log/Logger.h"

namespace engine::vpn_client {

using platform::fail;

Client::Client(const Context& context) : ctx_(context.withCancel()), pathQueue_("engine path", ctx_.clock()) {}

// MARK: connect and disconnect

Result<TunData> Client::Connect(const Options& options) {
    std::lock_guard guard(operationMux_);
    if (auto ended = ctx_.error()) return fail(*ended);
    state_ = State::connecting;
    auto connected = connect(options);
    state_ = connected ? State::connected : State::idle;
    return connected;
}

Result<TunData> Client::connect(Options options) {
    if (auto valid = options.Valid(); !valid) return fail("opts", valid.error());
    opts_.store(std::make_shared<const Options>(options));
    auto key = openSession(options);
    if (!key) return fail("open session", key.error());
    const Session session = session_.Current().value();
    auto handle = GetTunnelHandle(options.Tunnel, session.TunData);
    Result<> started = handle ? device_.Start(options, session, *handle, *key) : fail(handle.error());
    if (!started) {
        session_.Disconnect();
        return fail(started.error());
    }
    startRekeying();
    enableSelfhealing();
    followPath();
    return session.TunData;
}

Result<> Client::Disconnect() {
    ctx_.cancel(); // before the lock: it ends the requests of whoever holds it
    std::lock_guard guard(operationMux_);
    pathMonitor_.reset();
    pathQueue_.stop();
    rekey_.reset();
    disableSelfhealing();
    device_.Stop();
    session_.Disconnect();
    state_ = State::idle;
    return {};
}

void Client::startRekeying() {
    const auto updateEncryption = [this](const SecretBytes& key) -> Result<> {
        auto updated = device_.UpdateEncryption(opts_.load()->EncryptionAlgorithm, key);
        if (updated) device_.Announce(session_.Current()->TunData);
        return updated;
    };
    rekey_.emplace(ctx_, RekeyTarget{session_, sessionUpdateMux_, state_, updateEncryption});
}

/// A host that notices another network reconnects after a while. A server that knows its clients by their keys needn't
/// wait for that: it answers to where it hears them.
void Client::followPath() {
    auto monitor = platform::PathMonitor::start(
        pathQueue_, [this, last = std::optional<platform::NetworkPath>()](const platform::NetworkPath& path) mutable {
            if (path.status != platform::NetworkPath::Status::satisfied) return;
            const bool isOther = last && last->availableInterfaces.front() != path.availableInterfaces.front();
            last = path;
            const auto session = session_.Current();
            if (!isOther || !session) return;
            if (device_.UpdateConn({}, {})) device_.Announce(session->TunData);
        });
    if (monitor)
        pathMonitor_ = std::move(*monitor);
    else
        log::Error("follow the network: {}", monitor.error().text());
}

// MARK: reconnect

Result<std::optional<TunData>> Client::Reconnect(const DynamicOptions& changes, bool full) {
    std::lock_guard guard(operationMux_);
    if (auto ended = ctx_.error()) return fail(*ended);
    if (!session_.Started()) return fail("control client and/or session data never started");
    const std::shared_ptr<const Options> inForce = opts_.load();
    full = full || needFullReconnect(*inForce, changes);
    const auto updated = std::make_shared<const Options>(inForce->Update(changes));
    if (auto valid = updated->Valid(); !valid) return fail("opts", valid.error());
    opts_.store(updated);

    disableSelfhealing();
    state_ = State::reconnecting;
    auto reconnected = reconnect(*updated, full);
    state_ = reconnected ? State::connected : State::idle;
    enableSelfhealing();
    return reconnected;
}

Result<std::optional<TunData>> Client::reconnect(const Options& options, bool full) {
    if (!full) {
        if (auto done = lightReconnect(); !done) return fail(done.error());
        return std::nullopt;
    }
    rekey_.reset();
    auto data = fullReconnect(options);
    if (!data) return fail(data.error());
    startRekeying();
    return *data;
}

bool Client::needFullReconnect(const Options& inForce, const DynamicOptions& wanted) const {
    if (session_.Expired(ctx_.clock().date())) {
        log::Debug("Full reconnect required; session has already expired");
        return true;
    }
    const DynamicOptions& current = inForce.Dynamic;
    const bool needed = (!wanted.ServerAddress.empty() && wanted.ServerAddress != current.ServerAddress) ||
                        (wanted.Transport != TransportType::any && wanted.Transport != current.Transport) ||
                        (wanted.LinkMTU != 0 && wanted.LinkMTU != current.linkMTU());
    if (needed) log::Debug("Full reconnect required");
    return needed;
}

Result<> Client::lightReconnect() {
    std::lock_guard guard(sessionUpdateMux_);
    if (auto updated = device_.UpdateConn({}, {}); !updated) return fail("reconnect peer", updated.error());
    auto updated = session_.Reconnect(ctx_);
    if (updated) device_.Announce(session_.Current()->TunData);
    return updated;
}

Result<TunData> Client::fullReconnect(Options options) {
    log::Debug("Disconnecting previous session...");
    session_.Disconnect();
    auto key = openSession(options);
    if (!key) return fail("open session", key.error());
    const Session session = session_.Current().value();
    if (auto used = useNewSession(options, session, *key); !used) {
        session_.Disconnect();
        return fail(used.error());
    }
    device_.Announce(session.TunData);
    return session.TunData;
}

Result<> Client::useNewSession(const Options& options, const Session& session, const SecretBytes& key) {
    if (options.Tunnel.recreateTunnel()) {
        device_.Stop();
        auto handle = NewTunnelHandle(options.Tunnel, session.TunData);
        if (!handle) return fail(handle.error());
        return device_.Start(options, session, *handle, key);
    }
    if (auto done = device_.UpdateEncryption(options.EncryptionAlgorithm, key); !done)
        return fail("update encryption", done.error());
    if (auto done = device_.UpdateConn(options.Dynamic.ServerAddress, session.TunData.PeerPorts); !done)
        return fail("update conn", done.error());
    return {};
}

// MARK: self-healing

/// When the server is gone, hangs or turns everybody away, the self-healing service may know another one by now. That
/// takes its place in the options, and the host hears of it.
Result<SecretBytes> Client::openSession(Options& options) {
    auto key = session_.Open(ctx_, options);
    DynamicOptions& dynamic = options.Dynamic;
    if (key || ctx_.done() || !dynamic.hasSelfHealing()) return key;
    const auto* refusal = key.error().as<control::Refusal>();
    if (refusal && (refusal->status == 401 || refusal->status == 403)) return key; // it is well, and knows the user

    const auto service = selfhealing::Client::NewClient(dynamic.SelfHealingAPIHostname, dynamic.SelfHealingAPIAddress,
                                                        dynamic.SelfhealingAPIPort, dynamic.selfHealingTimeout(),
                                                        options.ServerConnCallback);
    if (!service) return key;
    const auto address = (*service)->RequestNewTarget(dynamic.ServerHostname, ctx_);
    if (!address) log::Error("ask for another server: {}", address.error().text());
    if (!address || *address == dynamic.ServerAddress) return key;
    log::Info("{}; another server: {}", key.error().text(), *address);
    event::Notify(event::Code::selfhealingNeedReconnect, *address);
    dynamic.ServerAddress = *address;
    opts_.store(std::make_shared<const Options>(options));
    return session_.Open(ctx_, options);
}

void Client::enableSelfhealing() {
    if (auto started = startSelfhealing(); !started) log::Error("enable selfheal: {}", started.error().text());
}

Result<> Client::startSelfhealing() {
    const std::shared_ptr<const Options> options = opts_.load();
    const DynamicOptions& dynamic = options->Dynamic;
    if (!dynamic.hasSelfHealing()) return fail("invalid options");
    auto service = selfhealing::Service::NewSelfhealingInstance({.port = dynamic.SelfhealingAPIPort,
                                                                 .timeout = dynamic.selfHealingTimeout(),
                                                                 .sourceIP = session_.InternalAddress(),
                                                                 .networkInterfaceName = options->Tunnel.tunnelName(),
                                                                 .serviceHostname = dynamic.SelfHealingAPIHostname,
                                                                 .checkInterval = dynamic.SelfHealingCheckInterval,
                                                                 .serviceAddress = dynamic.SelfHealingAPIAddress,
                                                                 .currentAddress = dynamic.ServerAddress,
                                                                 .target = dynamic.ServerHostname,
                                                                 .connCB = options->ServerConnCallback,
                                                                 .transportType = session_.AvailableTransport()},
                                                                ctx_);
    if (!service) return fail(service.error());
    selfhealing_.store(std::move(*service));
    return {};
}

void Client::disableSelfhealing() {
    if (auto service = selfhealing_.exchange(nullptr)) service->Close();
}

Result<> Client::ForceSelfhealing(bool force) {
    auto service = selfhealing_.load();
    if (!service) return fail("selfhealing is not set up");
    return service->selfheal(force);
}

// MARK: questions

Client::AddressAndName Client::GetInternalAddressAndTunName() const {
    auto options = opts_.load();
    auto session = session_.Current();
    if (!options || !session) return {};
    return {session->TunData.InternalAddress, options->Tunnel.tunnelName()};
}

TransportAvailability CheckTransportAvailability(const std::string& serverHostname, const std::string& serverAddress,
                                                 const std::function<bool(int)>& hook) {
    constexpr int timeoutSeconds = 5;
    std::mutex mutex;
    std::vector<TransportType> available;
    std::vector<platform::Error> failures;
    const auto check = [&](TransportType transport, const Context& context) {
        auto client = control::Client::NewClient(transport, serverHostname, serverAddress, timeoutSeconds, hook);
        Result<> answered = client ? (*client)->Check(context) : fail(client.error());
        std::lock_guard guard(mutex);
        if (answered)
            available.push_back(transport);
        else
            failures.push_back(wrap(String(transport), answered.error()));
    };
    std::vector<platform::Task<>> checks;
    for (TransportType transport : vpn_models::allTransports)
        checks.emplace_back("transport check", [&, transport](const Context& context) { check(transport, context); });
    for (const auto& running : checks) running.wait();
    checks.clear();
    return {std::move(available), failures.empty() ? Result<>() : fail(join(failures))};
}

} // namespace engine::vpn_client
