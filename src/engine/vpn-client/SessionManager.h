#pragma once
// Opens a session with a VPN server over the first control transport that works, and runs the requests that act on
// it. The client owns one for its whole life; the rekey worker and the API layer read from it.

#include "engine/vpn-client/Options.h"
#include "engine/vpn-client/control/Client.h"
#include "engine/vpn-engine/crypto/Exchange.h"

namespace engine::vpn_client {

using crypto::SecretBytes;
using platform::ByteView;
using platform::Context;
using platform::Result;

struct Session {
    std::string Username;
    std::string Password;
    std::string CurrentSessionID;
    int WorkerCount = 1;
    vpn_client::TunData TunData;
};

/// Safe from any thread. The requests block without a lock, so that the accessors never wait for the network. A
/// failed `Open` leaves the previous session in place, and nothing ever empties the manager.
class sessionManager {
public:
    /// The data-plane key of a new session. When every transport failed, the error has a line for each of them.
    Result<SecretBytes> Open(const Context&, const Options&);
    /// Sends "/disconnect" in the background; the session stays here.
    void Disconnect() const;
    /// Sends "/update": the client has a new address.
    Result<> Reconnect(const Context&) const;
    /// Agrees on a new key. The server uses it from its answer on, so a failure after that ends the session.
    Result<SecretBytes> Rekey(const Context&);

    std::optional<Session> Current() const;
    bool Started() const;
    struct SessionCredentials {
        std::string sessionID, username, password;
    };
    std::optional<SessionCredentials> Credentials() const;
    std::string InternalAddress() const;
    TransportType AvailableTransport() const;

    /// Unix seconds; 0 without a session.
    std::int64_t NextRekeyTime() const;
    std::int64_t RekeyDeadline() const;
    /// Whether only a new session helps: from 15 seconds before the deadline on.
    bool Expired(platform::Date now) const;
    /// Moves due time and deadline to now: for when the server has a new key and this side could not take it.
    void MarkExpired(platform::Date now) const;

private:
    struct State {
        std::shared_ptr<control::Client> controlClient;
        TransportType availableTransport = TransportType::any;
        std::optional<Session> sessionData;
    };
    struct Opened {
        Session session;
        SecretBytes key;
    };
    static Result<Opened> startEncryptedSession(const Context&, control::Client&, const Options&);
    Result<vpn_models::SessionServerMessage> sendRekeyMessage(const Context&, const crypto::ExchangeKeys&);
    std::shared_ptr<control::Client> client() const;
    State state() const;

    mutable std::mutex mux_;
    State state_;
};

/// The largest packet that fits into a datagram on a link, as the server is told.
int tunnelCapacity(int linkMTU, crypto::Algorithm);

} // namespace engine::vpn_client
