#pragma once
// HTTP/3 for QuicServer, on libnghttp3's own connection code: it shares none with the client but QPACK.

#include "peer/quic/QuicServer.h"
#include "platform/http/Request.h"

namespace peer {

class Http3Service final : public QuicService {
public:
    struct Answer {
        Answer(platform::http::Response response) : response(std::move(response)) {}
        platform::http::Response response;
        std::optional<std::uint64_t> resetCode{}; // in place of the response
        bool goAway = false;                      // no more requests on this connection
        bool cut = false;                         // half of the body only
    };
    /// Called on the server's thread, which has nothing else to do meanwhile. Nothing: there will be no answer.
    using Handler = std::function<std::optional<Answer>(const QuicConnection&, const platform::http::Request&)>;

    explicit Http3Service(Handler handler) : handler_(std::move(handler)) {}

    void connected(QuicConnection& connection) override;
    void received(QuicConnection& connection, StreamID id, std::string_view data, bool fin) override;

private:
    class Session;
    const Handler handler_;
};

} // namespace peer
