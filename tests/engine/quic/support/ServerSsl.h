#pragma once
// The TLS settings of a test's server, and of a client that accepts it.

#include "peer/ServerIdentity.h"
#include "peer/quic/QuicServer.h"
#include "platform/http/Tls.h"

namespace engine::quic {

inline constexpr const char* testHostname = "vpn.tellun.example";

struct ServerSslOptions {
    std::string groups = "X25519MLKEM768";
    std::string applicationProtocol = "h3"; // "" selects none
};

/// A server that proves to be `testHostname`, with the certificates for signed responses behind its own.
peer::SslContextPointer newServerContext(const SSL_METHOD* method, const ServerSslOptions& options = {});

/// What a client needs to accept it.
platform::http::TlsSettings clientTlsSettings();

} // namespace engine::quic
