#include "engine/http-client/HTTP3Transport.h"

#include "engine/quic/http3/Transport.h"
#include "engine/quic/net/Conn.h"
#include "platform/Dial.h"

namespace engine::http_client {

using platform::fail;
using platform::Result;

namespace {

Result<std::shared_ptr<http3::QuicSession>> dial(const platform::Context& context, const std::string& authority,
                                                 const platform::http::TlsSettings& tls, const quic::Config& config,
                                                 const platform::http::SocketControl& control) {
    Result<sockaddr_in> remote = platform::resolve(authority);
    if (!remote) return fail("resolve " + authority, remote.error());
    auto socket = platform::listenUdp(
        {.control = [&](int descriptor) { return control ? control("udp4", ":0", descriptor) : Result<>(); }});
    if (!socket) return fail("listen udp", socket.error());
    auto conn = quic::Dial(context, std::move(*socket), *remote, tls, config);
    if (!conn) return fail(conn.error());
    return http3::sessionOver(std::move(*conn));
}

} // namespace

std::unique_ptr<platform::http::RoundTripper> newHTTP3Transport(platform::http::TlsSettings tls,
                                                                platform::http::SocketControl control) {
    return std::make_unique<http3::Transport>(http3::Transport::Settings{
        .TLSClientConfig = std::move(tls),
        .QUICConfig = quic::Config{},
        .Dial = [control = std::move(control)](const platform::Context& context, const std::string& authority,
                                               const platform::http::TlsSettings& dialled, const quic::Config& config) {
            return dial(context, authority, dialled, config, control);
        }});
}

} // namespace engine::http_client
