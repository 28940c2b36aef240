/*
 * Makes the peer's QUIC server usable in tests with just a service. The constructor builds a TLS
 * context for OpenSSL's QUIC server method from the given options and passes it on with the retry,
 * address and port settings; the base class does the rest.
 */
#pragma once
// OpenSSL's QUIC server as `testHostname`, for tests of the client.

#include "engine/quic/support/ServerSsl.h"
#include "peer/quic/QuicServer.h"

namespace engine::quic {

class QuicServer : public peer::QuicServer {
public:
    struct Settings {
        bool retry = false;
        ServerSslOptions tls{};
        std::string address = "127.0.0.1";
        std::uint16_t port = 0; // any free one
    };
    explicit QuicServer(std::shared_ptr<peer::QuicService> service) : QuicServer(std::move(service), Settings{}) {}
    QuicServer(std::shared_ptr<peer::QuicService> service, const Settings& settings)
        : peer::QuicServer(std::move(service), newServerContext(OSSL_QUIC_server_method(), settings.tls),
                           {.retry = settings.retry, .address = settings.address, .port = settings.port}) {}
};
using Echo = peer::QuicEcho;

} // namespace engine::quic
