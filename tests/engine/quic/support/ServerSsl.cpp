/*
 * Builds the TLS context for a test's server and the settings a client needs to connect to it;
 * both name the same host and by default the same key exchange group and protocol, so their
 * handshake can agree.
 */
#include "engine/quic/support/ServerSsl.h"

#include "peer/BuildAuthority.h"

#include <stdexcept>

namespace engine::quic {

namespace {

const peer::ServerIdentity& identity() {
    static const peer::ServerIdentity made = [] {
        peer::ServerIdentities identities(peer::buildAuthority(), testHostname);
        auto identity = identities.get(peer::CertificateFault());
        if (!identity) throw std::runtime_error(identity.error().text());
        return *identity;
    }();
    return made;
}

int selectProtocol(SSL*, const unsigned char** chosen, unsigned char* length, const unsigned char*, unsigned,
                   void* protocol) {
    const auto& name = *static_cast<const std::string*>(protocol);
    *chosen = reinterpret_cast<const unsigned char*>(name.data());
    *length = static_cast<unsigned char>(name.size());
    return name.empty() ? SSL_TLSEXT_ERR_NOACK : SSL_TLSEXT_ERR_OK;
}

} // namespace

peer::SslContextPointer newServerContext(const SSL_METHOD* method, const ServerSslOptions& options) {
    // The callback set below gets only a pointer into this array and runs after this function has
    // returned, so the names are static. The comparison yields index 0 or 1: anything but "h3"
    // takes the first entry.
    static const std::string protocols[] = {"", "h3"};
    peer::SslContextPointer context(SSL_CTX_new(method));
    SSL_CTX_set1_groups_list(context.get(), options.groups.c_str());
    identity().useIn(context.get());
    const std::string& protocol = protocols[options.applicationProtocol == "h3"];
    SSL_CTX_set_alpn_select_cb(context.get(), selectProtocol, const_cast<std::string*>(&protocol));
    return context;
}

platform::http::TlsSettings clientTlsSettings() {
    return {.serverName = testHostname, .groups = {"X25519MLKEM768"}, .applicationProtocols = {"h3"}};
}

} // namespace engine::quic
