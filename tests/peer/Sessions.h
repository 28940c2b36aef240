#pragma once
// The server's record of its clients: who is connected, and under which key.

#include "engine/vpn-engine/crypto/AEAD.h"
#include "engine/vpn-engine/crypto/Exchange.h"
#include "engine/vpn-models/Messages.h"
#include "peer/Adjustable.h"
#include "peer/Faults.h"

#include <functional>
#include <map>

namespace peer {

/// What new sessions are told.
struct SessionSettings {
    std::map<std::string, std::string> accounts{{"user", "password"}};
    std::string exitIP = "203.0.113.7";
    std::vector<std::uint32_t> ports; // the data plane's, when empty
    std::optional<std::int64_t> tunnelMTU{}; // the client's own wish, when absent
    std::int64_t rekeyIntervalSeconds = 3600;
    std::int64_t rekeyGracePeriod = 0;
    CODING_RECORD(SessionSettings, accounts, exitIP, ports, tunnelMTU, rekeyIntervalSeconds, rekeyGracePeriod)
};

struct Session {
    std::string id;
    std::string username;
    std::string address; // the client's, inside the tunnel
    std::int64_t tunnelMTU = 0;
    engine::crypto::Algorithm algorithm{};
    engine::crypto::SecretBytes key;
};

enum class SessionChange { opened, rekeyed, updated, closed };
/// Told of each change with the session as it is then; on the thread of the request, before it is answered.
using SessionHook = std::function<void(const Session&, SessionChange)>;

/// Safe from any thread. Failures are HTTP status codes.
class Sessions {
public:
    template <class T = void>
    using Answer = std::expected<T, int>;

    Sessions(const Adjustable<SessionSettings>& settings, const Adjustable<Faults>& faults, SessionHook hook)
        : settings_(settings), faults_(faults), hook_(std::move(hook)) {}

    Answer<engine::vpn_models::SessionServerMessage> open(const engine::vpn_models::ConnectClientMessage&);
    /// The session goes on under a new identifier and a new key.
    Answer<engine::vpn_models::SessionServerMessage> rekey(const engine::vpn_models::RekeyClientMessage&);
    Answer<> update(const engine::vpn_models::UpdateClientMessage&);
    Answer<> close(const engine::vpn_models::DisconnectClientMessage&);

    std::vector<Session> all() const;
    /// As after a restart of the server.
    void forgetAll();

private:
    bool knows(const std::string& username, const std::string& password) const;
    Answer<engine::vpn_models::SessionServerMessage> answer(Session&, const engine::crypto::ExchangeKeys&);
    Answer<Session*> find(const std::string& id, const std::string& username, const std::string& password);

    const Adjustable<SessionSettings>& settings_;
    const Adjustable<Faults>& faults_;
    const SessionHook hook_;
    mutable std::mutex mutex_;
    std::map<std::string, Session> sessions_;
    unsigned opened_ = 0;
};

} // namespace peer
