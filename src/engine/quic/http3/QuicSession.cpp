#include "engine/quic/http3/QuicSession.h"

#include "engine/quic/net/Conn.h"
#include "platform/Dial.h"

namespace engine::http3 {

using platform::fail;

namespace {

class ConnSession final : public QuicSession {
public:
    explicit ConnSession(std::shared_ptr<quic::Conn> conn) : conn_(std::move(conn)) {}

    void with(const std::function<void(quic::StreamConnection&)>& body) override { conn_->with(body); }
    void wait(const platform::Context& context, const std::function<bool()>& ready) override {
        conn_->wait(context, ready);
    }
    void setApplication(std::weak_ptr<quic::Application> application) override {
        conn_->setApplication(std::move(application));
    }
    void CloseWithError(quic::ApplicationErrorCode code, const std::string& reason) override {
        conn_->CloseWithError(code, reason);
    }

private:
    const std::shared_ptr<quic::Conn> conn_;
};

} // namespace

Result<std::shared_ptr<QuicSession>> dialQuic(const platform::Context& context, const std::string& authority,
                                              const platform::http::TlsSettings& tls, const quic::Config& config,
                                              const platform::http::SocketControl& control) {
    Result<sockaddr_in> remote = platform::resolve(authority);
    if (!remote) return fail("resolve " + authority, remote.error());
    auto socket = platform::listenUdp(
        {.control = [&](int descriptor) { return control ? control("udp4", ":0", descriptor) : Result<>(); }});
    if (!socket) return fail("listen udp", socket.error());
    auto conn = quic::Dial(context, std::move(*socket), *remote, tls, config);
    if (!conn) return fail(conn.error());
    return std::make_shared<ConnSession>(std::move(*conn));
}

} // namespace engine::http3
