#pragma once
// A connection and the protocol on top of it, as each sees the other. Everything here is called under the
// connection's lock, and nothing waits.

#include "engine/quic/streams/StreamsMap.h"
#include "engine/quic/wire/Trace.h"
#include "platform/http/Tls.h"

namespace engine::quic {

class StreamConnection {
public:
    virtual ~StreamConnection() = default;

    virtual StreamsMap& Streams() = 0;
    virtual bool HandshakeComplete() const = 0;
    /// Complete with the handshake.
    virtual const platform::http::TlsState& TLS() const = 0;
    /// Why the connection has ended; nothing while it lives.
    virtual const std::optional<platform::Error>& Error() const = 0;
    /// Marks the connection for closing with an application's code; the first reason counts.
    virtual void CloseWithError(ApplicationErrorCode code, const std::string& reason) = 0;
    /// Null unless somebody listens.
    virtual Trace* EventTrace() const { return nullptr; }

    /// Does the peer take unreliable datagrams? Known with the handshake.
    virtual bool PeerTakesDatagrams() const = 0;
    /// Fails when datagrams are switched off, here or there, and when this one can't be sent now.
    virtual Result<> SendDatagram(ByteView payload) = 0;
    /// The oldest that has arrived; nothing when none waits.
    virtual Result<std::optional<Bytes>> ReceiveDatagram() = 0;
};

class Application {
public:
    virtual ~Application() = default;
    /// Takes what has arrived and queues answers. Called on the connection's thread after every turn, and a last
    /// time when the connection has ended.
    virtual void Process() = 0;
    /// When it wants to be called at the latest, turn or no turn.
    virtual Time NextDeadline() const { return platform::never; }
};

} // namespace engine::quic
