/*
 * Opens connections over a socket of their own and passes what callers ask of a connection on to
 * its runner, which does the work on another thread. A dial wraps the socket in a transport made
 * for that one connection. Questions about state are answered with copies taken under the runner's
 * lock, so an answer may be out of date once the caller has it. Closing waits until the runner has
 * ended.
 */
#include "engine/quic/net/Conn.h"

#include "engine/quic/net/ConnRunner.h"
#include "engine/quic/net/Transport.h"
#include "platform/Outcome.h"

namespace engine::quic {

namespace {

/// `dial` gets a transport for one connection, which needs no ID for itself.
template <class Dial>
Result<std::shared_ptr<Conn>> overSingleUse(platform::Descriptor socket, const Dial& dial) {
    return platform::contained([&]() -> Result<std::shared_ptr<Conn>> {
        auto transport = Transport::create(
            std::move(socket), {.ConnectionIDGenerator = std::make_shared<DefaultConnectionIDGenerator>(0)});
        if (!transport) return fail(transport.error());
        return dial(**transport);
    });
}

} // namespace

Result<std::shared_ptr<Conn>> Dial(const Context& context, platform::Descriptor socket, const SocketAddress& remote,
                                   platform::http::TlsSettings tls, Config config) {
    return overSingleUse(std::move(socket), [&](Transport& transport) {
        return transport.Dial(context, remote, "", std::move(tls), std::move(config));
    });
}
Result<std::shared_ptr<Conn>> DialEarly(const Context& context, platform::Descriptor socket,
                                        const SocketAddress& remote, platform::http::TlsSettings tls, Config config) {
    return overSingleUse(std::move(socket), [&](Transport& transport) {
        return transport.DialEarly(context, remote, "", std::move(tls), std::move(config));
    });
}

// Waits like CloseWithError, except on the connection's own thread, where waitForEnd returns at
// once. So the last handle may be dropped there too, for instance by an application that is
// released after a turn.
Conn::~Conn() { CloseWithError(0, ""); }

void Conn::CloseWithError(ApplicationErrorCode code, const std::string& reason) {
    // `with` has let go of the runner's lock and woken its thread before the wait begins. The
    // thread needs that lock to finish, so waiting inside the body would never end.
    runner_->with([&](Connection& connection) { connection.CloseWithError(code, reason); });
    runner_->waitForEnd();
}

const Context& Conn::Context() const { return runner_->context(); }
SocketAddress Conn::LocalAddr() const { return runner_->localAddress(); }
SocketAddress Conn::RemoteAddr() const { return runner_->remoteAddress(); }
ConnectionState Conn::ConnectionState() const {
    // Inside the class the plain name means this method, hence the qualified type.
    quic::ConnectionState state;
    runner_->with([&](const Connection& connection) { state = connection.ConnectionState(); });
    return state;
}
ConnectionStats Conn::Stats() const {
    ConnectionStats stats;
    runner_->with([&](const Connection& connection) { stats = connection.Stats(); });
    return stats;
}
Result<> Conn::HandshakeComplete(const platform::Context& context) const {
    // `false`: being able to send early data is not enough here.
    return runner_->waitForHandshake(context, false);
}
void Conn::setApplication(std::weak_ptr<Application> application) { runner_->setApplication(std::move(application)); }
void Conn::with(const std::function<void(StreamConnection&)>& body) const { runner_->with(body); }
bool Conn::attempt(const platform::Context& context, const std::function<bool(StreamConnection&)>& action) const {
    return runner_->attempt(context, action);
}

} // namespace engine::quic
