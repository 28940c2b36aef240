/*
 * Runs OpenSSL's handshake on the peer's messages and hands its messages, secrets and events to a
 * Handler. Start and HandleMessage go through advance(), which calls the library; the library
 * calls back into Callbacks, which lends it pieces from received_ and passes results on through
 * attempt(). Callbacks report success to the library even when the handler failed: attempt() keeps
 * the first error in error_ and skips later steps, and failure() turns that error, or else the
 * library's alert, into what the caller gets. newClientSsl and newServerSsl prepare the SSL object
 * that the engine takes over.
 */
#include "engine/quic/crypto/TlsEngine.h"

#include "platform/Dial.h"

#include <fmt/format.h>
#include <openssl/core_dispatch.h>
#include <openssl/err.h>
#include <openssl/x509v3.h>

namespace engine::quic {

namespace {

// TLS alert numbers for failures that are found here and not by the library.
constexpr std::uint8_t alertUnexpectedMessage = 10;
constexpr std::uint8_t alertMissingExtension = 109;
constexpr std::uint8_t alertNoApplicationProtocol = 120;

/// The text of the library's last error; "" when there is none. Clears what it has left.
std::string libraryError() {
    std::string text;
    if (unsigned long code = ERR_peek_last_error()) {
        const char* reason = ERR_reason_error_string(code);
        // Some codes, such as those of system errors, have no text in the library; their number
        // stands in.
        text = reason ? reason : fmt::format("TLS error {:#x}", code);
    }
    ERR_clear_error();
    return text;
}

platform::Error alertError(std::uint8_t alert, std::string_view reason = "") {
    const TransportErrorCode code = cryptoError(alert);
    std::string text = Message(code);
    if (!reason.empty()) text += fmt::format(": {}", reason);
    return asError(TransportError{.ErrorCode = code, .Cause = platform::Error(text)});
}

// Writes the list as TLS wants it, each name after one byte with its length: "h3" becomes 2, 'h',
// '3'. That byte is why a name must have 1 to 255 bytes. An empty list passes and offers no
// protocol, so finish() will later find none agreed.
bool setProtocols(SSL* ssl, const std::vector<std::string>& protocols) {
    Bytes list;
    for (const std::string& protocol : protocols) {
        if (protocol.empty() || protocol.size() > 255) return false;
        list.push_back(static_cast<std::uint8_t>(protocol.size()));
        list.insert(list.end(), protocol.begin(), protocol.end());
    }
    return SSL_set_alpn_protos(ssl, list.data(), static_cast<unsigned>(list.size())) == 0; // 0 is success
}

struct SessionDeleter {
    void operator()(SSL_SESSION* session) const { SSL_SESSION_free(session); }
};
using SessionPointer = std::unique_ptr<SSL_SESSION, SessionDeleter>;

} // namespace

// TLS protects nothing at the Initial level, hence NONE; the Initial keys are not TLS's concern.
std::uint32_t ToTLSEncryptionLevel(EncryptionLevel level) {
    switch (level) {
    case EncryptionLevel::Initial: return OSSL_RECORD_PROTECTION_LEVEL_NONE;
    case EncryptionLevel::ZeroRTT: return OSSL_RECORD_PROTECTION_LEVEL_EARLY;
    case EncryptionLevel::Handshake: return OSSL_RECORD_PROTECTION_LEVEL_HANDSHAKE;
    case EncryptionLevel::OneRTT: return OSSL_RECORD_PROTECTION_LEVEL_APPLICATION;
    }
    bug("unexpected encryption level: " + String(level));
}

EncryptionLevel FromTLSEncryptionLevel(std::uint32_t level) {
    switch (level) {
    case OSSL_RECORD_PROTECTION_LEVEL_NONE: return EncryptionLevel::Initial;
    case OSSL_RECORD_PROTECTION_LEVEL_EARLY: return EncryptionLevel::ZeroRTT;
    case OSSL_RECORD_PROTECTION_LEVEL_HANDSHAKE: return EncryptionLevel::Handshake;
    case OSSL_RECORD_PROTECTION_LEVEL_APPLICATION: return EncryptionLevel::OneRTT;
    default: bug(fmt::format("unexpect encryption level: {}", level));
    }
}

Result<SslPointer> newClientSsl(const platform::http::TlsSettings& settings, ByteView session) {
    // The error queue belongs to the thread, so what an earlier call left there would otherwise
    // show up in the messages below.
    ERR_clear_error();
    // SSL_new takes its own reference, so the context lives on with the connection after this one
    // is released. Each client connection has its own context, which lets the constructor of
    // TlsEngine set a session callback on it.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
    if (!context) return fail("TLS settings: " + libraryError());
    if (SSL_CTX_load_verify_file(context.get(), platform::http::trustedRootsFile().c_str()) != 1)
        return fail("trusted roots: " + libraryError());
    SslPointer ssl(SSL_new(context.get()));
    if (!ssl) return fail("TLS settings: " + libraryError());
    SSL_set_connect_state(ssl.get());
    SSL_set_verify(ssl.get(), SSL_VERIFY_PEER, nullptr);

    std::string groups;
    // The library takes the groups as one string with colons between them: "A" and "B" become
    // "A:B". With no groups set, its defaults stay.
    for (const std::string& group : settings.groups) groups += (groups.empty() ? "" : ":") + group;
    const std::string& name = settings.serverName;
    // A colon cannot occur in a host name, so it marks an IPv6 address. The server name extension
    // carries host names only.
    const bool isAddress = name.contains(':') || platform::parseIPv4(name); // checked, but not sent
    if (SSL_set1_host(ssl.get(), name.c_str()) != 1 ||
        (!isAddress && SSL_set_tlsext_host_name(ssl.get(), name.c_str()) != 1) ||
        (!groups.empty() && SSL_set1_groups_list(ssl.get(), groups.c_str()) != 1) ||
        !setProtocols(ssl.get(), settings.applicationProtocols))
        return fail("TLS settings: " + libraryError());
    if (!session.empty()) {
        // d2i_SSL_SESSION moves the pointer it is given, hence the copy. SSL_set_session takes a
        // reference of its own, so `stored` can let go at the end of the block.
        const std::uint8_t* start = session.data();
        const SessionPointer stored(d2i_SSL_SESSION(nullptr, &start, static_cast<long>(session.size())));
        // Without it, the handshake is a full one.
        if (!stored || SSL_set_session(ssl.get(), stored.get()) != 1) ERR_clear_error();
    }
    return ssl;
}

Result<SslPointer> newServerSsl(SSL_CTX& context) {
    ERR_clear_error();
    SslPointer ssl(SSL_new(&context));
    if (!ssl || SSL_set_num_tickets(ssl.get(), 0) != 1) // only those that are asked for
        return fail("TLS settings: " + libraryError());
    SSL_set_accept_state(ssl.get());
    return ssl;
}

/// What the library calls. No exception may pass through it, and a failing callback would make it send an alert
/// of its own choice: so errors are kept until the library returns.
struct TlsEngine::Callbacks {
    // `argument` is the engine's own address, registered in the constructor; the engine must
    // therefore stay where it is.
    static TlsEngine& self(void* argument) { return *static_cast<TlsEngine*>(argument); }

    static int send(SSL*, const unsigned char* bytes, std::size_t size, std::size_t* consumed, void* argument) {
        TlsEngine& engine = self(argument);
        // The message counts as consumed even if the handler fails or is skipped after an earlier
        // error; advance() notices error_ once the library returns.
        engine.attempt([&] { return engine.handler_.writeMessage({bytes, size}); });
        *consumed = size;
        return 1;
    }

    static int receive(SSL*, const unsigned char** bytes, std::size_t* size, void* argument) {
        TlsEngine& engine = self(argument);
        *bytes = nullptr;
        *size = 0;
        // Success with no bytes makes the library stop with SSL_ERROR_WANT_READ, which advance()
        // takes as waiting for more. After an error it gets nothing further to work on.
        if (engine.received_.empty() || engine.error_) return 1;
        // The library reads straight from the deque's first element, which must stay untouched
        // until release().
        engine.firstIsLent_ = true;
        *bytes = engine.received_.front().data();
        *size = engine.received_.front().size();
        return 1;
    }

    // Drops the whole lent piece, whatever size is named. The flag keeps a call without a loan
    // from popping a piece that was not read, or an empty deque.
    static int release(SSL*, std::size_t, void* argument) {
        TlsEngine& engine = self(argument);
        if (engine.firstIsLent_) engine.received_.pop_front();
        engine.firstIsLent_ = false;
        return 1;
    }

    static int secret(SSL* ssl, std::uint32_t tlsLevel, int isWrite, const unsigned char* bytes, std::size_t size,
                      void* argument) {
        TlsEngine& engine = self(argument);
        // On a resumed session the handler's clientReturns comes before this secret, even if the
        // client sends no early data.
        if (SSL_is_server(ssl) && SSL_session_reused(ssl)) engine.welcomesEarlyData();
        engine.attempt([&]() -> Result<> {
            const EncryptionLevel level = FromTLSEncryptionLevel(tlsLevel);
            const CipherSuite* suite = findCipherSuite(SSL_CIPHER_get_protocol_id(SSL_get_current_cipher(ssl)));
            if (!suite) return fail("unexpected cipher suite");
            if (isWrite) return engine.handler_.writeSecret(level, *suite, {bytes, size});
            // The library would take whatever still waits for bytes of the new level.
            if (!engine.received_.empty())
                return fail(transportError(TransportErrorCode::PROTOCOL_VIOLATION,
                                           "encryption level changed, but crypto stream has more data to read"));
            // From now on HandleMessage takes only this level: once the Handshake read secret is
            // here, a further Initial piece is refused.
            engine.readLevel_ = level;
            return engine.handler_.readSecret(level, *suite, {bytes, size});
        });
        return 1;
    }

    static int parameters(SSL*, const unsigned char* bytes, std::size_t size, void* argument) {
        TlsEngine& engine = self(argument);
        // Lets finish() tell a peer that sent no parameters at all, which TLS itself would not
        // mind.
        engine.gotTransportParameters_ = true;
        engine.attempt([&] { return engine.handler_.peerTransportParameters({bytes, size}); });
        return 1;
    }

    /// Takes its bytes; the session itself stays the library's.
    static int session(SSL* ssl, SSL_SESSION* session) {
        TlsEngine& engine = self(SSL_get_app_data(ssl));
        engine.attempt([&] {
            // The first call only measures, and a negative result counts as 0 bytes; the second
            // writes and moves `end`, not the buffer.
            Bytes bytes(static_cast<std::size_t>(std::max(i2d_SSL_SESSION(session, nullptr), 0)));
            std::uint8_t* end = bytes.data();
            i2d_SSL_SESSION(session, &end);
            return engine.handler_.newSession(bytes, SSL_SESSION_get_max_early_data(session) > 0);
        });
        return 0;
    }

    // Gives the same answer as the one kept by the secret callback, whichever of them asks first.
    static int allowEarlyData(SSL*, void* argument) { return self(argument).welcomesEarlyData(); }

    static int alert(SSL*, unsigned char number, void* argument) {
        TlsEngine& engine = self(argument);
        // The first alert is kept, as it is the one that names the cause in failure().
        if (!engine.alert_) engine.alert_ = number;
        return 1;
    }

    // The library casts each pointer back to the type that belongs to its id. The compiler cannot
    // check this, so a function's signature must match its id exactly.
    template <class F>
    static OSSL_DISPATCH entry(int id, F* function) {
        return {id, reinterpret_cast<void (*)(void)>(function)};
    }
    static const OSSL_DISPATCH* table() {
        static const OSSL_DISPATCH entries[] = {
            entry(OSSL_FUNC_SSL_QUIC_TLS_CRYPTO_SEND, send),
            entry(OSSL_FUNC_SSL_QUIC_TLS_CRYPTO_RECV_RCD, receive),
            entry(OSSL_FUNC_SSL_QUIC_TLS_CRYPTO_RELEASE_RCD, release),
            entry(OSSL_FUNC_SSL_QUIC_TLS_YIELD_SECRET, secret),
            entry(OSSL_FUNC_SSL_QUIC_TLS_GOT_TRANSPORT_PARAMS, parameters),
            entry(OSSL_FUNC_SSL_QUIC_TLS_ALERT, alert),
            {0, nullptr},
        };
        return entries;
    }
};

// The library keeps pointers to transportParameters_ and to the engine, not copies, so both must
// last as long as the SSL object.
TlsEngine::TlsEngine(SslPointer ssl, Bytes transportParameters, Handler& handler)
    : handler_(handler), transportParameters_(std::move(transportParameters)), ssl_(std::move(ssl)) {
    if (SSL_set_quic_tls_cbs(ssl_.get(), Callbacks::table(), this) != 1 ||
        SSL_set_quic_tls_transport_params(ssl_.get(), transportParameters_.data(), transportParameters_.size()) != 1)
        bug("TLS engine: " + libraryError());
    // The session callback has no argument of its own and finds the engine through this.
    SSL_set_app_data(ssl_.get(), this);
    SSL_CTX* context = SSL_get_SSL_CTX(ssl_.get());
    // A server's context is shared by its connections, so nothing of a single engine may be set on
    // it.
    if (SSL_is_server(ssl_.get())) return;
    // The library reports new sessions to the callback only with the client cache on; NO_INTERNAL
    // stops it from storing them itself.
    SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_CLIENT | SSL_SESS_CACHE_NO_INTERNAL);
    SSL_CTX_sess_set_new_cb(context, Callbacks::session);
}

void TlsEngine::EnableEarlyData() {
    SSL_set_quic_tls_early_data_enabled(ssl_.get(), 1);
    if (!SSL_is_server(ssl_.get())) return;
    SSL_set_max_early_data(ssl_.get(), 0xffffffff); // QUIC has limits of its own
    SSL_set_allow_early_data_cb(ssl_.get(), Callbacks::allowEarlyData, this);
}

/// Asks once, with or without early data.
bool TlsEngine::welcomesEarlyData() {
    // Both the secret and the early data callback come here, and the handler must hear of the
    // returning client only once.
    if (welcomesEarlyData_) return *welcomesEarlyData_;
    void* data = nullptr;
    std::size_t size = 0;
    SSL_SESSION_get0_ticket_appdata(SSL_get_session(ssl_.get()), &data, &size);
    attempt([&]() -> Result<> {
        welcomesEarlyData_ = handler_.clientReturns({static_cast<const std::uint8_t*>(data), size});
        return {};
    });
    // No answer, because an earlier error skipped the question or this one failed, means no early
    // data.
    return welcomesEarlyData_.value_or(false);
}

// Runs a step of the handler unless an error is already kept, so the first error is the one
// reported and the handler sees no further steps after it.
void TlsEngine::attempt(const std::function<Result<>()>& step) {
    if (error_) return;
    try {
        if (auto done = step(); !done) error_ = done.error();
    } catch (const InternalFault& fault) {
        error_ = platform::Error(fault.what());
    }
    ERR_clear_error(); // the library would take what a failed step left for its own failure
}

// With nothing received yet, a client writes its first message, while a server just finds that it
// has to wait.
Result<> TlsEngine::Start() { return advance(); }

Result<> TlsEngine::HandleMessage(ByteView message, EncryptionLevel level) {
    if (level != readLevel_)
        return fail(alertError(alertUnexpectedMessage, "handshake data at encryption level " + String(level)));
    // Copied, since the library may hold on to the piece after this call. An empty piece is left
    // out because receive() would hand it over as "nothing there".
    if (!message.empty()) received_.emplace_back(message.begin(), message.end());
    return advance();
}

// The data goes into the session that the ticket stands for, and comes back through clientReturns.
// SSL_new_session_ticket only schedules the ticket; SSL_do_handshake writes it, by way of the send
// callback.
Result<> TlsEngine::SendSessionTicket(ByteView ticketData) {
    SSL* ssl = ssl_.get();
    if (SSL_get_options(ssl) & SSL_OP_NO_TICKET) return {};
    const bool sent =
        SSL_SESSION_set1_ticket_appdata(SSL_get_session(ssl), ticketData.data(), ticketData.size()) == 1 &&
        SSL_new_session_ticket(ssl) == 1 && SSL_do_handshake(ssl) == 1;
    // The library can report success although the handler refused the message, so error_ counts
    // too.
    return sent && !error_ ? Result<>() : failure();
}

Result<> TlsEngine::advance() {
    // After the handshake, a read of zero bytes makes the library process messages that still
    // arrive, such as session tickets.
    const int result = done_ ? SSL_read(ssl_.get(), nullptr, 0) : SSL_do_handshake(ssl_.get());
    // Must directly follow the call it explains, since it also looks at the thread's error queue.
    const int reason = SSL_get_error(ssl_.get(), result);
    if (error_ || (result <= 0 && reason != SSL_ERROR_WANT_READ)) return failure();
    // A server that may take early data also stops on its way, to let it be read.
    if (done_ || result <= 0 || !SSL_is_init_finished(ssl_.get())) return {};
    // Set before finish(), so that the handler already sees HandshakeDone() as true in
    // handshakeDone, and finish() runs once.
    done_ = true;
    return finish();
}

Result<> TlsEngine::finish() {
    if (!gotTransportParameters_) return fail(alertError(alertMissingExtension, "no transport parameters"));
    const unsigned char* protocol = nullptr;
    unsigned size = 0;
    SSL_get0_alpn_selected(ssl_.get(), &protocol, &size);
    if (size == 0) return fail(alertError(alertNoApplicationProtocol));

    state_.applicationProtocol.assign(protocol, protocol + size);
    if (const char* name = SSL_get_servername(ssl_.get(), TLSEXT_NAMETYPE_host_name)) state_.serverName = name;
    // A resumed handshake carries no certificates, so those stored with the session stand in.
    if (SSL_session_reused(ssl_.get())) state_.peerCertificates = std::move(sessionCertificates_);
    STACK_OF(X509)* certificates = SSL_get_peer_cert_chain(ssl_.get());
    // sk_X509_num gives -1 for a null chain, so without certificates the loop does not run.
    for (int i = 0; i < sk_X509_num(certificates); ++i) {
        X509* certificate = sk_X509_value(certificates, i);
        Bytes der(static_cast<std::size_t>(std::max(i2d_X509(certificate, nullptr), 0)));
        std::uint8_t* end = der.data();
        i2d_X509(certificate, &end);
        state_.peerCertificates.push_back(std::move(der));
    }
    auto done = handler_.handshakeDone();
    // The handler's error is wrapped whatever its kind, keeping only its text.
    return done ? done : fail(transportError(TransportErrorCode::INTERNAL_ERROR, done.error().text()));
}

Result<> TlsEngine::failure() {
    // Taken first, as it also empties the queue for every way out below.
    const std::string text = libraryError();
    // Our own error goes before the library's alert. A transport error keeps its code; anything
    // else becomes INTERNAL_ERROR with its text.
    if (error_) {
        if (error_->as<TransportError>()) return fail(*error_);
        return fail(transportError(TransportErrorCode::INTERNAL_ERROR, error_->text()));
    }
    if (!alert_) return fail(transportError(TransportErrorCode::INTERNAL_ERROR, text));
    // Tells a rejected certificate from other alerts: only then is the error marked
    // UntrustedServer, with the transport error kept inside it.
    const long verified = SSL_get_verify_result(ssl_.get());
    if (verified == X509_V_OK) return fail(alertError(*alert_));
    const auto refusal = alertError(*alert_, X509_verify_cert_error_string(verified));
    return fail(platform::Error::with(platform::http::UntrustedServer{}, refusal.text(), {refusal}));
}

} // namespace engine::quic
