#include "engine/http-client/HTTP3Transport.h"

#include "engine/quic/http3/Transport.h"
#include "engine/quic/net/Conn.h"
#include "platform/Dial.h"

namespace engine::http_client {

using platform::fail;
using platform::Result;

std::unique_ptr<platform::http::RoundTripper> newHTTP3Transport(platform::http::TlsSettings tls,
                                                                platform::http::SocketControl control) {
    auto dial =
        [control = std::move(control)](const platform::Context& context, const std::string& authority,
                                       const platform::http::TlsSettings& dialled,
                                       const quic::Config& config) -> Result<std::shared_ptr<quic::SharedConnection>> {
        auto remote = platform::resolve(authority, context);
        if (!remote) return fail("resolve " + authority, remote.error());
        auto socket = platform::listenUdp(
            {.control = [&](int descriptor) { return control ? control("udp4", ":0", descriptor) : Result<>(); }});
        if (!socket) return fail("listen udp", socket.error());
        return quic::DialEarly(context, std::move(*socket), *remote, dialled, config);
    };
    return std::make_unique<http3::Transport>(http3::Transport::Settings{
        .TLSClientConfig = std::move(tls), .QUICConfig = quic::Config{}, .Dial = std::move(dial)});
}

} // namespace engine::http_client
