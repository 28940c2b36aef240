#pragma once
// A QUIC connection at work: the state machine of conn/Connection.h with its socket and its thread. Safe from any
// thread.
//
//     auto conn = Dial(context, std::move(socket), address, tls);
//     auto stream = OpenStreamSync(context, *conn); // BlockingStream.h

#include "engine/quic/conn/Connection.h"
#include "engine/quic/net/SharedConnection.h"
#include "platform/Descriptor.h"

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

class Conn final : public SharedConnection {
public:
    /// For Transport::Dial.
    explicit Conn(std::shared_ptr<ConnRunner> runner) : runner_(std::move(runner)) {}
    /// Closes the connection with code 0 unless it has ended.
    ~Conn() override;

    void CloseWithError(ApplicationErrorCode code, const std::string& reason) override;
    const platform::Context& Context() const override;
    platform::SocketAddress LocalAddr() const override;
    platform::SocketAddress RemoteAddr() const override;
    quic::ConnectionState ConnectionState() const;
    ConnectionStats Stats() const;
    /// Waits until the handshake is complete: after DialEarly, it may not be. Fails with the connection or `context`.
    Result<> HandshakeComplete(const platform::Context& context) const;

    void setApplication(std::weak_ptr<Application> application) override;
    void with(const std::function<void(StreamConnection&)>& body) const override;
    bool attempt(const platform::Context& context, const std::function<bool(StreamConnection&)>& action) const override;

private:
    std::shared_ptr<ConnRunner> runner_; // shared with its thread, which may outlive this handle to say goodbye
};

} // namespace engine::quic
