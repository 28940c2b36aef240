// Requests over a bad network to an independent server.

#include "engine/quic/http3/Transport.h"
#include "engine/quic/support/LossyLink.h"
#include "engine/quic/support/QuicServer.h"
#include "peer/quic/Http3Service.h"

#include <gtest/gtest.h>
#include <list>

using namespace engine::quic;
using namespace std::chrono_literals;
using platform::http::Request;

TEST(BadNetworkTest, RequestsSucceedWhateverIsLostOfTheClientHello) {
    QuicServer server(std::make_shared<peer::Http3Service>([](auto&, const Request& request) {
        platform::http::Response response;
        response.status = 200;
        response.body = *request.body;
        return std::optional<peer::Http3Service::Answer>(std::move(response));
    }));
    // The server repeats what nobody answers after 1, 3 and 7 s. By its default a dial gives up after 5 s without a
    // packet, which makes it fail once in about a thousand times here.
    const Config config{.HandshakeIdleTimeout = 30s};
    constexpr int requestsEach = 3;
    static unsigned seed = 0; // --gtest_repeat goes on with others
    std::list<LossyLink> links;
    std::list<platform::Task<>> requests;
    for (const std::set<int>& lost : {std::set<int>{}, {0}, {1}, {0, 1}}) {
        links.emplace_back(server.address(),
                           LossyLink::Settings{.loss = 0.1, .reordering = 0.1, .lostAtFirst = lost, .seed = ++seed});
        Request request;
        request.method = "POST";
        request.url =
            *platform::http::Url::parse("https://127.0.0.1:" + std::to_string(ntohs(links.back().address().sin_port)));
        request.body = platform::Bytes(3000, 'x');
        for (int i = 0; i < requestsEach; ++i)
            requests.emplace_back("request", [=](const platform::Context&) {
                engine::http3::Transport transport({.TLSClientConfig = clientTlsSettings(), .QUICConfig = config});
                auto response = transport.roundTrip(request);
                ASSERT_TRUE(response) << response.error().text() << ", with " << lost.size() << " lost at first";
                EXPECT_EQ(response->body, request.body);
            });
    }
    for (auto& request : requests) EXPECT_TRUE(request.wait());
    EXPECT_GE(links.back().dropped(), 2 * requestsEach);
}
