#pragma once
// The server's end of a TLS handshake, for TlsEngine.

#include "engine/quic/crypto/TlsEngine.h"
#include "peer/ServerIdentity.h"

namespace engine::quic {

inline constexpr const char* testHostname = "vpn.tellun.example";

struct ServerSslOptions {
    std::string groups = "X25519MLKEM768";
    std::string applicationProtocol = "h3"; // "" selects none
};

struct SslContextDeleter {
    void operator()(SSL_CTX* context) const { SSL_CTX_free(context); }
};
using SslContextPointer = std::unique_ptr<SSL_CTX, SslContextDeleter>;

/// A server that proves to be `testHostname`, with the certificates for signed responses behind its own.
SslContextPointer newServerContext(const SSL_METHOD* method, const ServerSslOptions& options = {});
SslPointer newServerSsl(const ServerSslOptions& options = {});

/// What a client needs to accept it.
platform::http::TlsSettings clientTlsSettings();

} // namespace engine::quic
