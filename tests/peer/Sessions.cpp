/*
 * Opens, rekeys, updates and closes client sessions, each request checked against the accounts and
 * answered with a message or an HTTP status. One mutex guards the map and the address counter, and
 * it stays locked while the hook runs, so the hook must not call back in here. The hook hears of a
 * new key before the client gets its answer, so the data plane can be ready for the first packet.
 */
#include "peer/Sessions.h"

#include "coding/Text.h"
#include "peer/tunnel/KeyExchange.h"
#include "platform/Random.h"

namespace peer {

using namespace engine::vpn_models;

namespace {

std::string newIdentifier() {
    std::array<std::uint8_t, 16> bytes{};
    (void)platform::fillRandom(bytes);
    return coding::hex(bytes);
}

} // namespace

// Reads the accounts anew each time, so a changed password counts for open sessions too. It
// doesn't touch what the mutex guards, which lets open call it before locking.
bool Sessions::knows(const std::string& username, const std::string& password) const {
    const auto accounts = settings_.get().accounts;
    auto account = accounts.find(username);
    return account != accounts.end() && account->second == password;
}

Sessions::Answer<Session*> Sessions::find(const std::string& id, const std::string& username,
                                          const std::string& password) {
    // Call with the mutex held; the pointer returned is good until the entry is erased. Another
    // user's session gives the same 404 as one that doesn't exist.
    if (!knows(username, password)) return std::unexpected(401);
    auto found = sessions_.find(id);
    if (found == sessions_.end() || found->second.username != username) return std::unexpected(404);
    return &found->second;
}

/// Gives the session a new identifier and key, and tells the client.
Sessions::Answer<SessionServerMessage> Sessions::answer(Session& session, const engine::crypto::ExchangeKeys& offer) {
    // A refused offer returns before the session is touched.
    auto exchange = answerExchange(offer);
    if (!exchange) return std::unexpected(400);
    session.id = newIdentifier();
    session.key = std::move(exchange->key);

    const SessionSettings settings = settings_.get();
    const Faults faults = faults_.get();
    // These shorten only what the client receives; the session already has its full key.
    if (faults.shortCurveKey) exchange->curveKey.pop_back();
    if (faults.shortCipherText) exchange->ciphertext.pop_back();
    SessionServerMessage message;
    message.exitIP = settings.exitIP;
    message.ports = settings.ports;
    message.internalAddress = session.address + "/16";
    message.peerAddress = "10.8.0.1/32";
    message.sessionID = session.id;
    message.curveKey = exchange->curveKey;
    message.cipherText = exchange->ciphertext;
    message.tunnelMTU = session.tunnelMTU;
    message.rekeyIntervalSeconds = settings.rekeyIntervalSeconds;
    message.rekeyGracePeriod = settings.rekeyGracePeriod;
    return message;
}

Sessions::Answer<SessionServerMessage> Sessions::open(const ConnectClientMessage& request) {
    if (!knows(request.username, request.password)) return std::unexpected(401);
    const auto algorithm = static_cast<engine::crypto::Algorithm>(request.encryptionAlgorithm);
    if (algorithm != engine::crypto::Algorithm::aegis256X2 && algorithm != engine::crypto::Algorithm::chaCha20Poly1305)
        return std::unexpected(400);
    std::lock_guard guard(mutex_);
    unsigned number = 2 + opened_++ % 60'000;
    Session session{
        .id = {},
        .username = request.username,
        .address = "10.8." + std::to_string(number / 256) + "." + std::to_string(number % 256),
        .tunnelMTU = settings_.get().tunnelMTU.value_or(request.linkMTU),
        .algorithm = algorithm,
        .key = {},
    };
    // Fills in the identifier and key, which the hook and the map need below.
    auto message = answer(session, {request.curveKey, request.kemKey});
    if (!message) return message;
    if (hook_) hook_(session, SessionChange::opened);
    sessions_.emplace(session.id, session);
    return message;
}

Sessions::Answer<SessionServerMessage> Sessions::rekey(const RekeyClientMessage& request) {
    std::lock_guard guard(mutex_);
    auto found = find(request.sessionID, request.username, request.password);
    if (!found) return std::unexpected(found.error());
    // Works on a copy, so that a failed exchange leaves the old session in force. Address and
    // algorithm carry over; the entry has to move, because the map is keyed by the identifier.
    Session session = **found;
    auto message = answer(session, {request.curveKey, request.kemKey});
    if (!message) return message;
    sessions_.erase(request.sessionID);
    if (hook_) hook_(session, SessionChange::rekeyed);
    sessions_.emplace(session.id, session);
    return message;
}

Sessions::Answer<> Sessions::update(const UpdateClientMessage& request) {
    std::lock_guard guard(mutex_);
    auto found = find(request.sessionID, request.username, request.password);
    if (!found) return std::unexpected(found.error());
    // The record itself doesn't change; the request is only checked and passed on.
    if (hook_) hook_(**found, SessionChange::updated);
    return {};
}

Sessions::Answer<> Sessions::close(const DisconnectClientMessage& request) {
    std::lock_guard guard(mutex_);
    auto found = find(request.sessionID, request.username, request.password);
    if (!found) return std::unexpected(found.error());
    // Before the erase, since the hook is given a reference into the map.
    if (hook_) hook_(**found, SessionChange::closed);
    sessions_.erase(request.sessionID);
    return {};
}

std::vector<Session> Sessions::all() const {
    std::lock_guard guard(mutex_);
    std::vector<Session> sessions;
    for (const auto& [id, session] : sessions_) sessions.push_back(session);
    return sessions;
}

void Sessions::forgetAll() {
    std::lock_guard guard(mutex_);
    for (const auto& [id, session] : sessions_)
        if (hook_) hook_(session, SessionChange::closed);
    sessions_.clear();
    opened_ = 0;
}

} // namespace peer
