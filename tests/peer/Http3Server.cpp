#include "peer/Http3Server.h"

#include "peer/quic/Http3Service.h"

#include <openssl/quic.h>
#include <stdexcept>

namespace peer {

namespace {

int chooseHttp3(SSL*, const unsigned char** chosen, unsigned char* length, const unsigned char* offered,
                unsigned offeredLength, void*) {
    static constexpr unsigned char protocol[] = {2, 'h', '3'};
    return SSL_select_next_proto(const_cast<unsigned char**>(chosen), length, protocol, sizeof protocol, offered,
                                 offeredLength) == OPENSSL_NPN_NEGOTIATED
               ? SSL_TLSEXT_ERR_OK
               : SSL_TLSEXT_ERR_ALERT_FATAL;
}

} // namespace

platform::Result<std::unique_ptr<QuicServer>> startHttp3Server(HttpServer::Settings settings) {
    const Faults faults = settings.faults.get();
    auto identity = settings.identities.get(faults.certificates);
    if (!identity) return platform::fail(identity.error());
    SslContextPointer tls(SSL_CTX_new(OSSL_QUIC_server_method()));
    SSL_CTX_set1_groups_list(tls.get(), faults.classicalOnly ? "X25519:P-256" : "X25519MLKEM768:X25519");
    SSL_CTX_set_alpn_select_cb(tls.get(), chooseHttp3, nullptr);
    identity->useIn(tls.get());

    const QuicServer::Settings address{.address = settings.address, .port = settings.port};
    auto answer = [settings,
                   signer = identity->signer](const QuicConnection& connection,
                                              const http::Request& request) -> std::optional<Http3Service::Answer> {
        const ReceivedRequest received{settings.name, "HTTP/3", connection.serverName(), {"h3"}, request};
        const Faults now = settings.faults.get();
        if (now.silent) {
            settings.log.add(received);
            return std::nullopt;
        }
        const Responder responder{settings.faults, settings.log, settings.service};
        auto response = responder.answer(received, signer, platform::Context());
        if (!response) return std::nullopt;
        Http3Service::Answer answer(std::move(*response));
        answer.cut = now.cutBody;
        return answer;
    };
    try {
        return std::make_unique<QuicServer>(std::make_shared<Http3Service>(std::move(answer)), std::move(tls), address);
    } catch (const std::runtime_error& error) {
        return platform::fail(error.what());
    }
}

} // namespace peer
