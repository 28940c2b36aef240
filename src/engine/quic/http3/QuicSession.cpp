#include "engine/quic/http3/QuicSession.h"

#include "engine/quic/net/Conn.h"

namespace engine::http3 {

std::shared_ptr<QuicSession> sessionOver(std::shared_ptr<quic::Conn> conn) {
    class Session final : public QuicSession {
    public:
        explicit Session(std::shared_ptr<quic::Conn> conn) : conn_(std::move(conn)) {}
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
    return std::make_shared<Session>(std::move(conn));
}

} // namespace engine::http3
