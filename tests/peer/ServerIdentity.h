#pragma once
// Who a test server is: its certificates, good ones and spoiled ones.

#include "peer/Faults.h"
#include "peer/authority/Authority.h"

#include <map>
#include <mutex>
#include <openssl/ssl.h>

namespace peer {

struct ServerIdentity {
    Identity tls;                        // what the handshake proves
    std::vector<Identity> furtherCertificates; // sent behind it, in this order
    Identity signer;                     // what signs the responses

    /// False when the context doesn't take it.
    bool useIn(SSL_CTX* context) const;
};

/// Makes each kind of identity on first use.
class ServerIdentities {
public:
    /// `addresses` may stand in URLs in place of the host name.
    ServerIdentities(Authority authority, std::string hostname, std::vector<std::string> addresses = {});

    platform::Result<ServerIdentity> get(CertificateFault fault);

private:
    platform::Result<ServerIdentity> make(CertificateFault fault) const;

    const Authority authority_;
    const std::string hostname_;
    const std::vector<std::string> addresses_;
    std::mutex mutex_;
    std::map<CertificateFault, ServerIdentity> made_;
};

} // namespace peer
