#pragma once
// The same as HttpServer over HTTP/3 on QUIC. The certificates are those that the faults ask for when it starts.

#include "peer/HttpServer.h"
#include "peer/quic/QuicServer.h"

namespace peer {

/// Its thread answers one request after the other, and does nothing else while a fault delays an answer.
platform::Result<std::unique_ptr<QuicServer>> startHttp3Server(HttpServer::Settings settings);

} // namespace peer
