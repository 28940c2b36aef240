#include "engine/http-client/HTTP3Transport.h"

#include "engine/quic/http3/Transport.h"

namespace engine::http_client {

std::unique_ptr<platform::http::RoundTripper> newHTTP3Transport(platform::http::TlsSettings tls,
                                                                platform::http::SocketControl control) {
    return std::make_unique<http3::Transport>(http3::Transport::Settings{
        .TLSClientConfig = std::move(tls),
        .QUICConfig = quic::Config{},
        .Dial = [control = std::move(control)](auto& context, auto& authority, auto& dialled, auto& config) {
            return http3::dialQuic(context, authority, dialled, config, control);
        }});
}

} // namespace engine::http_client
