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

/// Proves to be `testHostname`, with the certificates for signed responses behind its own.
SslPointer newServerSsl(const ServerSslOptions& options = {});

/// What a client needs to accept it.
platform::http::TlsSettings clientTlsSettings();

} // namespace engine::quic
