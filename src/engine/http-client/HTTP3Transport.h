#pragma once

#include "platform/http/Transport.h"

namespace engine::http_client {

/// Requests over HTTP/3 on QUIC, which offers "h3" alone; each connection has a UDP socket of its own, shown to
/// `control` before it binds. Of the options, those that are about connections over TCP have no meaning here.
std::unique_ptr<platform::http::RoundTripper> newHTTP3Transport(platform::http::TransportOptions options);

} // namespace engine::http_client
