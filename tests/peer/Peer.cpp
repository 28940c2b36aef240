/*
 * Joins a tunnel, a control plane on each transport and a self-healing service into one server
 * with one address, one set of faults and one request log. Session changes travel from a control
 * plane through `sessions` and its hook to the tunnel, which therefore has to exist before the
 * first listener opens. Text commands end in the same settings and calls that a test can use
 * directly.
 */
#include "peer/Peer.h"

#include <unistd.h>

namespace peer {

using engine::vpn_models::allTransports;
using platform::fail;
using platform::Result;

namespace {

/// Each process has a range of the loopback network of its own, so that fixed ports don't meet.
std::string freeLoopbackAddress() {
    static std::atomic<unsigned> last = 0;
    auto process = static_cast<unsigned>(::getpid());
    return "127." + std::to_string(1 + process / 250 % 250) + "." + std::to_string(process % 250) + "." +
           std::to_string(1 + last++ % 250);
}

PeerOptions completed(PeerOptions options) {
    if (options.address.empty()) options.address = freeLoopbackAddress();
    return options;
}

} // namespace

// The hook uses tunnel_, which is still null here; no session can open before start has made it.
// The servers are declared after tunnel_, so they are destroyed before it and no late request
// finds it gone.
Peer::Peer(PeerOptions options, const Authority& authority)
    : sessions(sessionSettings, faults,
               [this](const Session& session, SessionChange change) { sessionChanged(session, change); }),
      options_(completed(std::move(options))), identities_(authority, options_.hostname),
      selfHealingIdentities_(authority, options_.selfHealingHostname) {}

Result<std::unique_ptr<Peer>> Peer::start(PeerOptions options, const Authority& authority) {
    std::unique_ptr<Peer> peer(new Peer(std::move(options), authority));
    PeerOptions& own = peer->options_;
    peer->tunnel_ =
        std::make_unique<VpnTunnel>(own.tun ? std::move(own.tun) : peer->echo_.takeTun(), own.address, own.dataPorts);
    // Set before any transport listens, so that the first client is already told the tunnel's real
    // ports.
    SessionSettings settings;
    settings.ports = peer->tunnel_->ports();
    peer->sessionSettings.set(settings);

    // One transport that can't be opened fails the whole start; returning destroys the peer and
    // closes those opened so far.
    for (TransportType transport : allTransports)
        if (auto listening = peer->listen(transport, true); !listening) return fail(listening.error());
    auto selfHealing = peer->startServer("selfheal", peer->options_.selfHealingPort, peer->selfHealingIdentities_,
                                         selfHealingService(peer->selfHealingSettings));
    if (!selfHealing) return fail(selfHealing.error());
    peer->selfHealing_ = std::move(*selfHealing);
    return peer;
}

Result<std::unique_ptr<HttpServer>> Peer::startServer(const std::string& name, std::uint16_t port,
                                                      ServerIdentities& identities, Service service) {
    return HttpServer::start({name, address(), port, identities, faults, requests, std::move(service)});
}

// Runs while `sessions` holds its mutex, so calling back into `sessions` from here would deadlock.
// A rekeyed session opens its old address again with the new key; an update leaves the tunnel as
// it is.
void Peer::sessionChanged(const Session& session, SessionChange change) {
    if (change == SessionChange::opened || change == SessionChange::rekeyed)
        tunnel_->open(session.address, session.algorithm, session.key);
    else if (change == SessionChange::closed)
        tunnel_->close(session.address);
}

// The old server goes first, because it holds the port that the new one binds. Opening an open
// transport thus restarts it and breaks its connections, and a failed start leaves it closed.
Result<> Peer::listen(TransportType transport, bool on) {
    if (transport == TransportType::quic443) {
        quicControlPlane_.reset();
        if (!on) return {};
        auto server = startHttp3Server({std::string(String(transport)), address(), portOf(transport), identities_,
                                        faults, requests, controlPlane(sessions)});
        if (!server) return fail(server.error());
        quicControlPlane_ = std::move(*server);
        return {};
    }
    controlPlane_.erase(transport);
    if (!on) return {};
    auto server = startServer(std::string(String(transport)), portOf(transport), identities_, controlPlane(sessions));
    if (!server) return fail(server.error());
    controlPlane_[transport] = std::move(*server);
    return {};
}

std::string Peer::command(std::string_view line) {
    std::string verb(line.substr(0, line.find(' ')));
    // The minimum keeps substr in range when there is no argument: for "help" it is min(4, 5) = 4,
    // and the rest is empty. Later spaces stay in the rest, so a transport's name may contain
    // them.
    std::string_view rest = line.substr(std::min(line.size(), verb.size() + 1));
    // Begins as success, which commands that can't fail leave alone.
    Result<> done;
    if (verb == "faults") {
        done = faults.change(rest);
    } else if (verb == "sessions") {
        done = sessionSettings.change(rest);
    } else if (verb == "selfheal") {
        done = selfHealingSettings.change(rest);
    } else if (verb == "datagrams") {
        tunnel_->faultsPerThousand = std::atoi(std::string(rest).c_str());
    } else if (verb == "forget") {
        sessions.forgetAll();
    } else if (verb == "open" || verb == "close") {
        // This error stands unless a transport's name matches exactly; then the result of listen
        // replaces it.
        done = fail("no transport is called \"" + std::string(rest) + "\"");
        for (TransportType transport : allTransports)
            if (String(transport) == rest) done = listen(transport, verb == "open");
    } else if (verb == "requests") {
        std::string paths;
        for (const auto& received : requests.all()) paths += " " + received.request.url.path;
        return "ok" + paths;
    } else if (verb == "help") {
        return "ok faults {…} | sessions {…} | selfheal {…} | open TRANSPORT | close TRANSPORT | datagrams "
               "FAULTS-PER-THOUSAND | forget | requests";
    } else {
        done = fail("unknown command; try help");
    }
    return done ? "ok" : "error " + done.error().text();
}

} // namespace peer
