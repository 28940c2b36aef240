#pragma once

#include "platform/http/Transport.h"

namespace engine::http_client {

/// Requests over HTTP/3 on QUIC, which offers "h3" alone; each connection has a UDP socket of its own, shown to
/// `control` before it binds.
std::unique_ptr<platform::http::RoundTripper> newHTTP3Transport(platform::http::TlsSettings tls,
                                                                platform::http::SocketControl control);

} // namespace engine::http_client
