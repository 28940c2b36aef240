#pragma once
// The server's end of a TLS handshake, for TlsEngine.

#include "engine/quic/crypto/TlsEngine.h"
#include "peer/ServerIdentity.h"
#include "peer/quic/QuicServer.h"

namespace engine::quic {

inline constexpr const char* testHostname = "vpn.tellun.example";

struct ServerSslOptions {
    std::string groups = "X25519MLKEM768";
    std::string applicationProtocol = "h3"; // "" selects none
    bool earlyData = false;                 // lets clients come back with data; all such servers are one
};

/// A server that proves to be `testHostname`, with the certificates for signed responses behind its own.
peer::SslContextPointer newServerContext(const SSL_METHOD* method, const ServerSslOptions& options = {});
SslPointer newServerSsl(const ServerSslOptions& options = {});

/// What a client needs to accept it.
platform::http::TlsSettings clientTlsSettings();

} // namespace engine::quic
