#pragma once
// A QUIC connection at work: the state machine of conn/Connection.h with its socket and its thread. Safe from any
// thread.
//
//     auto conn = Dial(context, std::move(socket), address, tls);
//     conn->with([&](Connection& connection) { … });          // under the lock; what came of it is sent at once
//     conn->wait(context, [&] { return response.has_value(); });

#include "engine/quic/conn/Connection.h"
#include "platform/Context.h"
#include "platform/Descriptor.h"
#include "platform/SocketAddress.h"

#include <functional>

namespace engine::quic {

class Conn;
class ConnRunner;

/// Connects over a UDP socket, which belongs to the connection from now on, and returns once the handshake is
/// complete. `context` bounds only that. An empty server name in `tls` stands for the address. Transport.h has
/// sockets for several connections.
Result<std::shared_ptr<Conn>> Dial(const platform::Context& context, platform::Descriptor socket,
                                   const platform::SocketAddress& remote, platform::http::TlsSettings tls,
                                   Config config = {});
/// Returns as soon as data can be sent: at once when `config` has a session that allows early data.
Result<std::shared_ptr<Conn>> DialEarly(const platform::Context& context, platform::Descriptor socket,
                                        const platform::SocketAddress& remote, platform::http::TlsSettings tls,
                                        Config config = {});

class Conn {
public:
    /// For Transport::Dial.
    explicit Conn(std::shared_ptr<ConnRunner> runner) : runner_(std::move(runner)) {}
    /// Closes the connection with code 0 unless it has ended.
    ~Conn();

    /// Returns when the server has been told. Does nothing on a connection that has ended. Not for the connection's
    /// own thread: there, use the Connection's operation.
    void CloseWithError(ApplicationErrorCode code, const std::string& reason);

    /// Ends with the connection, and gives the reason.
    const platform::Context& Context() const;
    platform::SocketAddress LocalAddr() const;
    platform::SocketAddress RemoteAddr() const;
    quic::ConnectionState ConnectionState() const;
    /// Waits until the handshake is complete: after DialEarly, it may not be. Fails with the connection or `context`.
    Result<> HandshakeComplete(const platform::Context& context) const;

    /// The application is called for as long as somebody else holds it.
    void setApplication(std::weak_ptr<Application> application);
    /// Runs `body` under the connection's lock.
    void with(const std::function<void(Connection&)>& body) const;
    /// Waits until `ready`, which is asked under the lock after every turn; false when `context` ended first. After
    /// the connection's end there are no more turns, but the question is still asked once.
    bool wait(const platform::Context& context, const std::function<bool()>& ready) const;
    /// The same for something that has to be tried until it works; what came of it is sent at once.
    bool attempt(const platform::Context& context, const std::function<bool(Connection&)>& action) const;

private:
    std::shared_ptr<ConnRunner> runner_; // shared with its thread, which may outlive this handle to say goodbye
};

} // namespace engine::quic
