#pragma once
// OpenSSL's TLS 1.3 handshake without TLS's records: QUIC carries the messages and takes the secrets. Used
// under the connection's lock, by CryptoSetup.

#include "engine/quic/crypto/CipherSuite.h"
#include "platform/http/Tls.h"

#include <deque>
#include <memory>
#include <openssl/ssl.h>

namespace engine::quic {

/// The level as the TLS library counts it, and back.
std::uint32_t ToTLSEncryptionLevel(EncryptionLevel);
EncryptionLevel FromTLSEncryptionLevel(std::uint32_t);

struct SslDeleter {
    void operator()(SSL* ssl) const {
        // Without TLS's goodbye, which QUIC does not have, a server would not know the client again.
        SSL_set_shutdown(ssl, SSL_SENT_SHUTDOWN);
        SSL_free(ssl);
    }
};
using SslPointer = std::unique_ptr<SSL, SslDeleter>;

/// The client's end of a connection: TLS 1.3 only, with the server's certificates checked. `session`, if there is one,
/// is what an earlier engine's handler was given.
Result<SslPointer> newClientSsl(const platform::http::TlsSettings&, ByteView session = {});

/// The server's end. `context` holds what its connections share: certificates, protocols, and what is needed to know a
/// client again.
Result<SslPointer> newServerSsl(SSL_CTX& context);

class TlsEngine {
public:
    /// Called during Start and HandleMessage, in the order of the handshake. A failure ends the handshake.
    class Handler {
    public:
        virtual ~Handler() = default;
        /// The level of a write secret is also that of the messages written from then on.
        virtual Result<> readSecret(EncryptionLevel, const CipherSuite&, ByteView secret) = 0;
        virtual Result<> writeSecret(EncryptionLevel, const CipherSuite&, ByteView secret) = 0;
        virtual Result<> writeMessage(ByteView) = 0;
        virtual Result<> peerTransportParameters(ByteView) = 0;
        virtual Result<> handshakeDone() = 0;
        /// For a client: the server lets it come back to this session.
        virtual Result<> newSession(ByteView session, bool allowsEarlyData) = 0;
        /// For a server: a client comes back; `ticketData` is what SendSessionTicket was given. Is its early data
        /// welcome?
        virtual bool clientReturns(ByteView ticketData) = 0;
    };

    /// `handler` must outlive the engine.
    TlsEngine(SslPointer ssl, Bytes transportParameters, Handler& handler);
    TlsEngine(const TlsEngine&) = delete;
    TlsEngine& operator=(const TlsEngine&) = delete;

    /// Before Start: what State() shows when the server takes up the client's session again.
    void SetSessionCertificates(std::vector<Bytes> certificates) { sessionCertificates_ = std::move(certificates); }
    /// Before Start. A client's session must allow it.
    void EnableEarlyData();
    /// Known to the client with the server's transport parameters.
    bool EarlyDataAccepted() const { return SSL_get_early_data_status(ssl_.get()) == SSL_EARLY_DATA_ACCEPTED; }

    Result<> Start();
    /// `message` is the next piece of the peer's messages at `level`; it may be cut anywhere. Every failure, here
    /// and in Start, is a transport error.
    Result<> HandleMessage(ByteView message, EncryptionLevel level);
    /// For a server whose handshake is done: writes a message that lets the client come back, unless the context has
    /// tickets switched off.
    Result<> SendSessionTicket(ByteView ticketData);
    /// Gives up everything but State(). Nothing else may be called afterwards.
    void Close() { ssl_.reset(); }

    bool HandshakeDone() const { return done_; }
    /// Complete once the handshake is done.
    const platform::http::TlsState& State() const { return state_; }

private:
    struct Callbacks;
    Result<> advance();
    Result<> finish();
    Result<> failure();
    bool welcomesEarlyData();
    void attempt(const std::function<Result<>()>& step);

    // What the library reads and writes during its destruction too, so `ssl_` comes last.
    Handler& handler_;
    Bytes transportParameters_;
    std::deque<Bytes> received_; // the library holds on to the first one until it releases it
    bool firstIsLent_ = false;
    EncryptionLevel readLevel_ = EncryptionLevel::Initial;
    std::optional<std::uint8_t> alert_;
    std::optional<platform::Error> error_; // ours: the library only knows that a callback failed
    std::optional<bool> welcomesEarlyData_; // of a client that has come back
    bool gotTransportParameters_ = false;
    bool done_ = false;
    std::vector<Bytes> sessionCertificates_;
    platform::http::TlsState state_;
    SslPointer ssl_;
};

} // namespace engine::quic
