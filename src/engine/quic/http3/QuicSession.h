#pragma once
// A QUIC connection at work, as the HTTP/3 transport uses it: quic::Conn, or a script in tests. Safe from any
// thread.

#include "engine/quic/conn/Config.h"
#include "engine/quic/streams/StreamConnection.h"
#include "platform/Context.h"
#include "platform/http/Transport.h"

namespace engine::http3 {

using platform::Result;

class QuicSession {
public:
    virtual ~QuicSession() = default;

    /// Runs `body` under the connection's lock; what came of it is sent at once.
    virtual void with(const std::function<void(quic::StreamConnection&)>& body) = 0;
    /// Waits until `ready`, which is asked under the lock after every turn, or the context or the connection ends.
    virtual void wait(const platform::Context& context, const std::function<bool()>& ready) = 0;
    /// The application is called for as long as somebody else holds it.
    virtual void setApplication(std::weak_ptr<quic::Application> application) = 0;
    /// Returns when the server has been told.
    virtual void CloseWithError(quic::ApplicationErrorCode code, const std::string& reason) = 0;
};

/// Connects to "host:port" over an IPv4 socket of its own, which `control` sees before it binds.
Result<std::shared_ptr<QuicSession>> dialQuic(const platform::Context& context, const std::string& authority,
                                              const platform::http::TlsSettings& tls, const quic::Config& config,
                                              const platform::http::SocketControl& control = {});

} // namespace engine::http3
