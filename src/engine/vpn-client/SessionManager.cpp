/*
 * Tries the control transports in turn until one opens a session, then keeps control client,
 * transport and session together as one state. Open and Rekey each run a fresh key exchange: they
 * send this side's keys, finish with the server's answer, and hand the resulting key to the caller
 * without keeping it here. Requests work on a copy of the state, so the lock is held only to copy
 * or to store. The rekey times live in the control client, and the accessors read them from there.
 */
#include "engine/vpn-client/SessionManager.h"

#include "engine/log/Logger.h"
#include "engine/vpn-engine/crypto/Encryption.h"
#include "platform/Background.h"

#include <algorithm>
#include <fmt/ranges.h>

namespace engine::vpn_client {

using platform::fail;

namespace {

/// The wanted transport first, then the others in their usual order.
std::vector<TransportType> candidates(const DynamicOptions& options) {
    std::vector<TransportType> list(std::begin(vpn_models::allTransports), std::end(vpn_models::allTransports));
    // The wanted transport moves to the front: with A, B, C as the usual order and B wanted, the
    // list becomes B, A, C. Without the erase, B would be tried twice.
    if (options.Transport != TransportType::any) {
        std::erase(list, options.Transport);
        list.insert(list.begin(), options.Transport);
    }
    // Without fallback only the front one is tried: the wanted transport, or the first of the
    // usual order if any will do.
    if (!options.EnableControlTransportFallback) list.resize(1);
    return list;
}

} // namespace

int tunnelCapacity(int linkMTU, crypto::Algorithm algorithm) {
    constexpr int headers = 20 + 8; // IPv4 and UDP
    // On a link of 1500 bytes, 1500 - 28 = 1472 are left, less what the algorithm adds to each
    // datagram. A larger link MTU counts as 1500; a very small one is not caught here and can give
    // a result below zero.
    return std::min(linkMTU, largestLinkMTU) - static_cast<int>(crypto::datagramOverhead(algorithm)) - headers;
}

// MARK: opening

Result<SecretBytes> sessionManager::Open(const Context& context, const Options& options) {
    const DynamicOptions& dynamic = options.Dynamic;
    std::vector<platform::Error> failures;
    for (TransportType transport : candidates(dynamic)) {
        // Puts the transport's name before its error, so that the joined error tells which attempt
        // failed how.
        auto failed = [&](const platform::Error& error) { failures.push_back(wrap(String(transport), error)); };
        auto controlClient = control::Client::NewClient(transport, dynamic.ServerHostname, dynamic.ServerAddress,
                                                        dynamic.serverTimeout(), options.ServerConnCallback);
        if (!controlClient) {
            failed(controlClient.error());
            continue;
        }
        // A refusal by the server moves on to the next transport just as a network failure does.
        Result<Opened> opened = startEncryptedSession(context, **controlClient, options);
        if (!opened) {
            failed(opened.error());
            continue;
        }
        log::Info("Successfully started {} session; Ports: [{}]...", String(transport),
                  fmt::join(opened->session.TunData.PeerPorts, " "));
        // Taken only now, after the network requests, so readers were not held up by the attempts.
        std::lock_guard guard(mux_);
        // All three change in one step, so a reader can't see the new client with the old session.
        // A request still running on the old client keeps it alive through its own pointer.
        state_ = {std::move(*controlClient), transport, std::move(opened->session)};
        return std::move(opened->key);
    }
    return fail(join(failures));
}

Result<sessionManager::Opened> sessionManager::startEncryptedSession(const Context& context, control::Client& client,
                                                                     const Options& options) {
    auto data = crypto::newExchangeData();
    if (!data) return fail("new exchange", data.error());
    // The same sender must start and finish the exchange, so it lives here across the request.
    crypto::ExchangeSender exchange(std::move(*data));
    crypto::ExchangeKeys keys = exchange.StartExchange();
    const DynamicOptions& dynamic = options.Dynamic;
    // The server gets the room left for a tunnel packet, not the link MTU itself.
    auto answer = client.Connect(context, dynamic.Username, dynamic.Password, options.workerCount(),
                                 tunnelCapacity(dynamic.linkMTU(), options.EncryptionAlgorithm), keys.curveKey,
                                 keys.kemKey, options.EncryptionAlgorithm);
    if (!answer) return fail("connect", answer.error());
    auto key = exchange.FinishExchange(answer->curveKey, answer->cipherText);
    if (!key) return fail("finish exchange", key.error());
    // User name and password stay with the session because its later requests send them again.
    return Opened{{dynamic.Username,
                   dynamic.Password,
                   answer->sessionID,
                   options.workerCount(),
                   {answer->internalAddress, answer->peerAddress, answer->ports, answer->tunnelMTU}},
                  std::move(*key)};
}

// MARK: an open session

void sessionManager::Disconnect() const {
    State now = state();
    if (!now.controlClient || !now.sessionData) return;
    // The task owns a copy of the state. If Open stores another session in the meantime, the
    // request still goes out over the old client with the old session ID.
    platform::runInBackground("disconnect", platform::AtExit::wait, [now](const Context& context) {
        const Session& session = *now.sessionData;
        auto closed =
            now.controlClient->Disconnect(session.CurrentSessionID, session.Username, session.Password, context);
        if (!closed) log::Warn("disconnect: {}", closed.error().text());
    });
}

Result<> sessionManager::Reconnect(const Context& context) const {
    State now = state();
    if (!now.sessionData) return fail("no session credentials");
    if (!now.controlClient) return fail("no control client");
    const Session& session = *now.sessionData;
    return now.controlClient->Reconnect(context, session.CurrentSessionID, session.Username, session.Password);
}

Result<SecretBytes> sessionManager::Rekey(const Context& context) {
    auto data = crypto::newExchangeData();
    if (!data) return fail("new exchange", data.error());
    crypto::ExchangeSender exchange(std::move(*data));
    // A failure up to here doesn't mark the session as expired, so the worker can try again with a
    // fresh exchange.
    auto answer = sendRekeyMessage(context, exchange.StartExchange());
    if (!answer) return fail(answer.error());
    auto key = exchange.FinishExchange(answer->curveKey, answer->cipherText);
    if (!key) {
        // The server has answered and so uses the new key, which this side could not derive. With
        // the session marked, Expired is true at once and the next rekey step reports it.
        MarkExpired(context.clock().date());
        return fail("finish exchange", key.error());
    }
    return key;
}

Result<vpn_models::SessionServerMessage> sessionManager::sendRekeyMessage(const Context& context,
                                                                          const crypto::ExchangeKeys& keys) {
    State now = state();
    if (!now.sessionData) return fail("no session credentials");
    if (!now.controlClient) return fail("no control client");
    const Session& session = *now.sessionData;
    // Runs without the lock. On success the control client has also set the next rekey time and
    // deadline from the answer.
    auto answer = now.controlClient->Rekey(context, session.Username, session.Password, session.CurrentSessionID,
                                           keys.curveKey, keys.kemKey);
    if (!answer) return fail("rekey", answer.error());
    std::lock_guard guard(mux_);
    // The answer carries the session ID for later requests. It has to go into state_, since `now`
    // is only a copy.
    if (state_.sessionData) state_.sessionData->CurrentSessionID = answer->sessionID;
    return answer;
}

// MARK: what others read

sessionManager::State sessionManager::state() const {
    std::lock_guard guard(mux_);
    // The copy shares the control client but has its own session data, so a later change of the
    // session ID doesn't reach it.
    return state_;
}

std::shared_ptr<control::Client> sessionManager::client() const { return state().controlClient; }
std::optional<Session> sessionManager::Current() const { return state().sessionData; }
TransportType sessionManager::AvailableTransport() const { return state().availableTransport; }

bool sessionManager::Started() const {
    // One snapshot serves both tests; two separate reads could fall on either side of an Open.
    State now = state();
    return now.controlClient && now.sessionData;
}

std::optional<sessionManager::SessionCredentials> sessionManager::Credentials() const {
    std::optional<Session> session = Current();
    if (!session) return std::nullopt;
    return SessionCredentials{session->CurrentSessionID, session->Username, session->Password};
}

std::string sessionManager::InternalAddress() const {
    std::optional<Session> session = Current();
    return session ? session->TunData.InternalAddress : "";
}

std::int64_t sessionManager::NextRekeyTime() const {
    auto controlClient = client();
    return controlClient ? controlClient->NextRekeyTime() : 0;
}

std::int64_t sessionManager::RekeyDeadline() const {
    auto controlClient = client();
    return controlClient ? controlClient->RekeyDeadline() : 0;
}

bool sessionManager::Expired(platform::Date now) const {
    // With a deadline of 1000 this is true from 985 on. Without a control client the deadline is
    // 0, so the answer is true as well.
    return static_cast<std::int64_t>(now.secondsSince1970) >= RekeyDeadline() - 15;
}

void sessionManager::MarkExpired(platform::Date now) const {
    // Works from a const method because the times change in the control client, not in this
    // object.
    if (auto controlClient = client()) controlClient->MarkExpired(now);
}

} // namespace engine::vpn_client
