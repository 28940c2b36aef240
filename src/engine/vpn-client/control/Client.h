#pragma once
// Speaks the control plane with one server over one transport. The session manager has one for its session; the
// transport probe makes one for each transport. Any thread may call it; every call blocks.

#include "engine/http-client/HTTPClient.h"
#include "engine/vpn-engine/crypto/AEAD.h"
#include "engine/vpn-models/Messages.h"
#include "engine/vpn-models/TransportType.h"

#include <atomic>

namespace engine::control {

using platform::ByteView;
using platform::Context;
using platform::Result;
using vpn_models::SessionServerMessage;
using vpn_models::TransportType;

/// The host's hook: sees every socket before it connects or binds. Its answer does not matter here.
using ServerConnCallback = std::function<bool(int descriptor)>;

/// A detail of the error when the server answers with another status than 200.
struct Refusal {
    int status = 0;
};

class Client {
public:
    /// "new client: construct: %w"
    static Result<std::shared_ptr<Client>> NewClient(TransportType, const std::string& serverHostname,
                                                     const std::string& serverAddress, std::int64_t timeoutSeconds,
                                                     ServerConnCallback);

    /// Opens a session. Sets the rekey times by the context's clock.
    Result<SessionServerMessage> Connect(const Context&, const std::string& username, const std::string& password,
                                         std::int64_t workerCount, std::int64_t linkMTU, ByteView curveKey,
                                         ByteView kemKey, crypto::Algorithm);
    /// The server's half of a new key. Sets the rekey times.
    Result<SessionServerMessage> Rekey(const Context&, const std::string& username, const std::string& password,
                                       const std::string& sessionID, ByteView curveKey, ByteView kemKey);
    /// Tells the server that the client comes from another address now.
    Result<> Reconnect(const Context&, const std::string& sessionID, const std::string& username,
                       const std::string& password);
    /// Closes the session. Without a context nothing but the time-out ends it.
    Result<> Disconnect(const std::string& sessionID, const std::string& username, const std::string& password,
                        const Context& context = Context());
    /// Whether the server answers over this transport.
    Result<> Check(const Context& context = Context());

    /// Unix seconds; 0 before the first answer.
    std::int64_t NextRekeyTime() const { return nextRekeyTime_; }
    std::int64_t RekeyDeadline() const { return rekeyDeadline_; }
    /// Moves both to `now`.
    void MarkExpired(platform::Date now);

private:
    Client() = default;
    Result<> newHTTPClient(TransportType, const std::string& serverHostname, const std::string& serverAddress,
                           std::int64_t timeoutSeconds, ServerConnCallback);
    Result<platform::http::Response> send(const Context&, const std::string& method, const std::string& path,
                                          std::string_view body) const;
    template <class Message>
    Result<platform::http::Response> post(const Context&, const std::string& path, const Message&) const;
    Result<SessionServerMessage> handleSessionServerMessageResponse(const Context&, const platform::http::Response&);

    http_client::HTTPClient client_;
    http_client::Options options_;
    std::atomic<std::int64_t> nextRekeyTime_ = 0;
    std::atomic<std::int64_t> rekeyDeadline_ = 0;
};

} // namespace engine::control
