#include "engine/http-client/HTTP3Transport.h"

namespace engine::http_client {

platform::Result<std::unique_ptr<platform::http::RoundTripper>> newHTTP3Transport(platform::http::TlsSettings,
                                                                                  platform::http::SocketControl) {
    return platform::fail("http3: this build has no QUIC");
}

} // namespace engine::http_client
