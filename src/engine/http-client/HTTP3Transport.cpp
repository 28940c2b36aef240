#include "engine/http-client/HTTP3Transport.h"

#include "engine/quic/http3/Transport.h"
#include "engine/quic/net/Conn.h"
#include "platform/Dial.h"

namespace engine::http_client {

using platform::fail;
using platform::Result;

std::unique_ptr<platform::http::RoundTripper> newHTTP3Transport(platform::http::TransportOptions options) {
    const platform::http::TlsSettings tls = options.tls;
    auto dial =
        [options = std::move(options)](const platform::Context& context, const std::string& authority,
                                       const platform::http::TlsSettings& dialled,
                                       const quic::Config& config) -> Result<std::shared_ptr<quic::SharedConnection>> {
        auto remote = platform::resolve(authority, context);
        if (!remote) return fail("resolve " + authority, remote.error());
        auto socket = platform::listenUdp({.control = [&](int descriptor) {
            return options.control ? options.control("udp4", ":0", descriptor) : Result<>();
        }});
        if (!socket) return fail("listen udp", socket.error());
        auto connection = quic::Dial(context, std::move(*socket), *remote, dialled, config);
        if (!connection) return fail(connection.error());
        if (options.acceptServer)
            if (auto accepted = options.acceptServer((*connection)->ConnectionState().TLS); !accepted)
                return fail(accepted.error());
        return *connection;
    };
    // The way may carry no larger packets; where it does, they follow.
    return std::make_unique<http3::Transport>(
        http3::Transport::Settings{.TLSClientConfig = tls,
                                   .QUICConfig = quic::Config{.InitialPacketSize = quic::minMaxUDPPayloadSize},
                                   .Dial = std::move(dial)});
}

} // namespace engine::http_client
