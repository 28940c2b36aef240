#pragma once
// What HTTP/3 asks of the QUIC connection beneath it. Everything here is called under the connection's lock, and
// nothing waits.

#include "engine/quic/streams/StreamsMap.h"
#include "platform/http/Tls.h"

namespace engine::http3 {

class QuicConnection {
public:
    virtual ~QuicConnection() = default;

    virtual quic::StreamsMap& Streams() = 0;
    virtual bool HandshakeComplete() const = 0;
    virtual platform::http::TlsState TLS() const = 0;
    /// Why the connection has ended; nothing while it lives.
    virtual std::optional<platform::Error> Error() const = 0;
    /// Marks the connection for closing; the first reason counts.
    virtual void CloseWithError(quic::ApplicationErrorCode code, const std::string& reason) = 0;
};

} // namespace engine::http3
