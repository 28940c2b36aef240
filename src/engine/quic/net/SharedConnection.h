#pragma once
// A connection at work, as the streams and protocols on top of it use it from any thread: net/Conn.h, or a script in
// tests.

#include "engine/quic/streams/StreamConnection.h"
#include "platform/Context.h"
#include "platform/SocketAddress.h"

#include <functional>

namespace engine::quic {

class SharedConnection {
public:
    virtual ~SharedConnection() = default;

    /// Runs `body` under the connection's lock; what came of it is sent at once.
    virtual void with(const std::function<void(StreamConnection&)>& body) const = 0;
    /// Tries `action` under the lock, after every turn of the connection, until it returns true; false when `context`
    /// ended first. After the connection's end there are no more turns, but it is still tried once.
    virtual bool attempt(const platform::Context& context,
                         const std::function<bool(StreamConnection&)>& action) const = 0;
    /// The application is called for as long as somebody else holds it.
    virtual void setApplication(std::weak_ptr<Application> application) = 0;

    /// Returns when the server has been told. Does nothing on a connection that has ended. Not for the connection's
    /// own thread: there, use the StreamConnection's operation.
    virtual void CloseWithError(ApplicationErrorCode code, const std::string& reason) = 0;
    /// Ends with the connection, and gives the reason.
    virtual const platform::Context& Context() const = 0;
    virtual platform::SocketAddress LocalAddr() const = 0;
    virtual platform::SocketAddress RemoteAddr() const = 0;
};

} // namespace engine::quic
