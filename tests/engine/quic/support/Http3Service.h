#pragma once
// HTTP/3 for QuicServer, on libnghttp3's own connection code: it shares none with the client but QPACK.

#include "engine/quic/support/QuicServer.h"
#include "platform/http/Request.h"

namespace engine::quic {

class Http3Service final : public Service {
public:
    struct Answer {
        Answer(platform::http::Response response) : response(std::move(response)) {}
        platform::http::Response response;
        std::optional<std::uint64_t> resetCode{}; // in place of the response
        bool goAway = false;                      // no more requests on this connection
    };
    /// Called on the server's thread; must not wait.
    using Handler = std::function<Answer(const platform::http::Request&)>;

    explicit Http3Service(Handler handler) : handler_(std::move(handler)) {}

    void connected(ServerConnection& connection) override;
    void received(ServerConnection& connection, StreamID id, std::string_view data, bool fin) override;

private:
    class Session;
    const Handler handler_;
};

} // namespace engine::quic
