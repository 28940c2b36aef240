#include "engine/quic/net/Conn.h"

#include "engine/quic/net/ConnRunner.h"
#include "platform/Dial.h"

namespace engine::quic {

Result<std::shared_ptr<Conn>> dial(const Context& context, platform::Descriptor socket, const sockaddr_in& remote,
                                   platform::http::TlsSettings tls, Config config, bool early) {
    auto completed = populateConfig(std::move(config));
    if (!completed) return fail(completed.error());
    if (tls.serverName.empty()) tls.serverName = platform::textOf(remote.sin_addr);
    const Version version = completed->Versions.front();
    auto runner = ConnRunner::create(
        std::move(socket), remote,
        {.config = std::move(*completed), .tls = std::move(tls), .version = version, .allow0RTT = early},
        context.clock());
    if (!runner) return fail(runner.error());
    (*runner)->start();
    std::shared_ptr<Conn> conn(new Conn(std::move(*runner)));
    if (auto done = conn->runner_->waitForHandshake(context, early); !done) return fail(done.error());
    return conn;
}

Result<std::shared_ptr<Conn>> Dial(const Context& context, platform::Descriptor socket, const sockaddr_in& remote,
                                   platform::http::TlsSettings tls, Config config) {
    return dial(context, std::move(socket), remote, std::move(tls), std::move(config), false);
}
Result<std::shared_ptr<Conn>> DialEarly(const Context& context, platform::Descriptor socket, const sockaddr_in& remote,
                                        platform::http::TlsSettings tls, Config config) {
    return dial(context, std::move(socket), remote, std::move(tls), std::move(config), true);
}

Conn::~Conn() {
    with([](Connection& connection) { connection.CloseWithError(0, ""); });
    if (!runner_->isOwnThread()) runner_->waitForEnd();
}

void Conn::CloseWithError(ApplicationErrorCode code, const std::string& reason) {
    with([&](Connection& connection) { connection.CloseWithError(code, reason); });
    runner_->waitForEnd();
}

const Context& Conn::Context() const { return runner_->context(); }
sockaddr_in Conn::LocalAddr() const { return runner_->localAddress(); }
sockaddr_in Conn::RemoteAddr() const { return runner_->remoteAddress(); }
void Conn::setApplication(std::weak_ptr<Application> application) { runner_->setApplication(std::move(application)); }
void Conn::with(const std::function<void(Connection&)>& body) const { runner_->with(body); }
bool Conn::attempt(const platform::Context& context, const std::function<bool(Connection&)>& action) const {
    return runner_->attempt(context, action);
}
bool Conn::wait(const platform::Context& context, const std::function<bool()>& ready) const {
    return runner_->wait(context, ready);
}

} // namespace engine::quic
