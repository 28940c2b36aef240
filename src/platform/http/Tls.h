#pragma once
// What every TLS client of the project is told, and what it tells of the other side.

#include "platform/Bytes.h"

#include <string>
#include <vector>

namespace platform::http {

/// How a client speaks TLS. The server's certificates must always lead to a trusted root and carry its name.
struct TlsSettings {
    std::string serverName; // also sent in the handshake; the URL's host when empty
    bool onlyTls13 = false;
    std::vector<std::string> groups; // key exchange, e.g. "X25519MLKEM768"; the library's own when empty
    std::vector<std::string> applicationProtocols; // an HTTP client on TCP offers "h2" and "http/1.1" before them
};

/// What TLS knows of the connection that carried a response.
struct TlsState {
    std::string serverName;
    std::string applicationProtocol; // "" when none was agreed on
    std::vector<Bytes> peerCertificates; // DER, all that the server sent, in its order
};

/// A detail of the error when a server couldn't prove who it is.
struct UntrustedServer {};

/// The PEM file of trusted roots: the environment's SSL_CERT_FILE, or the system's own. For every TLS client.
std::string trustedRootsFile();

} // namespace platform::http
