// The whole client against an independent server: OpenSSL's QUIC and libnghttp3's HTTP/3.

#include "engine/http-client/HTTP3Transport.h"
#include "engine/quic/http3/Transport.h"
#include "engine/quic/support/QuicServer.h"
#include "peer/quic/Http3Service.h"

#include <gtest/gtest.h>

using namespace engine::quic;
using namespace std::chrono_literals;
using platform::http::Request;
using platform::http::Response;

namespace {

// Members are made in the order written and destroyed in reverse: the counters come first because
// the lambdas of the server and of the transport raise them, and the client is gone before the
// server is.
class HTTP3Server : public testing::Test {
protected:
    // The port is chosen at run time, so the URL is put together from the server's address, whose
    // port is in network byte order. The 10 s limit makes a lost answer fail the test instead of
    // hanging it.
    Request post(const std::string& path, std::size_t size = 100) const {
        Request request;
        request.method = "POST";
        request.url =
            *platform::http::Url::parse("https://127.0.0.1:" + std::to_string(ntohs(server.address().sin_port)) + path);
        request.body = platform::Bytes(size, 'x');
        request.context = platform::Context().withTimeout(10s);
        return request;
    }

    std::atomic<int> answered = 0;
    QuicServer server{std::make_shared<peer::Http3Service>([this](auto&, const Request& request) {
        // No answer at all; this returns before the counter, so a silent request does not count as
        // answered.
        if (request.url.path == "/silence") return std::optional<peer::Http3Service::Answer>();
        Response response;
        response.status = 201;
        response.headers = {{"Method", request.method}, {"Agent", request.headers.get("User-Agent")}};
        response.body = request.body.value_or(platform::Bytes());
        response.trailers = {{"Digest", "d"}};
        peer::Http3Service::Answer answer(std::move(response));
        // Each test has a fixture of its own, so `first` means the first answer of this test. Only
        // that one is reset, and the same request sent again gets a whole answer.
        const bool first = ++answered == 1;
        answer.goAway = request.url.path == "/last";
        if (request.url.path == "/rejected" && first) answer.resetCode = 0x10b;
        return std::optional(std::move(answer));
    })};
    // Raised once per call of the `control` hook, which lets the tests tell a reused connection
    // from a new one.
    std::atomic<int> sockets = 0;
    std::unique_ptr<platform::http::RoundTripper> transport = engine::http_client::newHTTP3Transport(
        {.tls = clientTlsSettings(), .control = [this](auto& network, auto& address, int) {
             EXPECT_EQ(network + address, "udp4:0");
             ++sockets;
             return platform::Result<>();
         }});
};

} // namespace

TEST_F(HTTP3Server, AnswersRequests) {
    auto response = transport->roundTrip(post("/a?b=c", 300'000));
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(response->statusLine, "201 Created");
    EXPECT_EQ(response->headers.get("Agent"), "vexnora HTTP/3");
    EXPECT_EQ(response->body, platform::Bytes(300'000, 'x'));
    EXPECT_EQ(response->trailers.get("Digest"), "d");
    EXPECT_EQ(response->tls.applicationProtocol, "h3");
    EXPECT_GE(response->tls.peerCertificates.size(), 3U);

    // These requests follow the first one on the same connection, so the count of sockets stays at
    // 1 until the idle connection is closed.
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(transport->roundTrip(post("/")));
    EXPECT_EQ(sockets, 1);
    transport->closeIdleConnections();
    EXPECT_TRUE(transport->roundTrip(post("/")));
    EXPECT_EQ(sockets, 2);
}

// One call makes two requests here: the rejected one and its repetition, hence two answers. The
// first socket carries the rejection, the second the repetition and `/last`, and the third is
// needed because the server has said goodbye on the second.
TEST_F(HTTP3Server, LeavesOrRefusesWithoutHarm) {
    auto response = transport->roundTrip(post("/rejected"));
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(answered, 2);
    EXPECT_TRUE(transport->roundTrip(post("/last")));
    EXPECT_TRUE(transport->roundTrip(post("/")));
    EXPECT_EQ(sockets, 3);
}

TEST_F(HTTP3Server, SilenceLastsNoLongerThanTheRequestsContext) {
    // Connects beforehand, so the 100 ms below are spent waiting for the answer and not on the
    // handshake.
    EXPECT_TRUE(transport->roundTrip(post("/")));
    Request request = post("/silence");
    const auto start = std::chrono::steady_clock::now();
    request.context = platform::Context().withTimeout(100ms);
    EXPECT_TRUE(transport->roundTrip(request).error().is(platform::ErrDeadlineExceeded));
    request.context = platform::Context();
    // The context has no time limit now; only this thread can end the wait. Whether it cancels
    // before or during the call, the caller gets the very error given to `cancel`.
    const std::jthread cancelling([&] { request.context.cancel(platform::Error("enough")); });
    EXPECT_EQ(transport->roundTrip(request).error().text(), "enough");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(HTTP3Server, StreamsMoreThanAnyWindowHolds) {
    constexpr std::size_t size = 8 << 20;
    struct Counter final : engine::http3::Body {
        engine::http3::StreamProgress Read(std::span<std::uint8_t> buffer) override {
            const std::size_t count = std::min(buffer.size(), size - sent);
            // The value changes every 1000 bytes, so lost or swapped blocks show up: at offset
            // 1,234,567 it is 1234 mod 256 = 210. The end is told by a read of its own with count
            // 0.
            for (std::size_t i = 0; i < count; ++i) buffer[i] = static_cast<std::uint8_t>((sent + i) / 1000);
            sent += count;
            return {count, count == 0 ? std::optional(ErrEOF) : std::nullopt};
        }
        void Close() override {}
        std::size_t sent = 0;
    };
    std::string hooks;
    const auto note = [&](std::string text) { return [&hooks, text](auto&&...) { hooks += text + " "; }; };
    engine::http3::Transport own({.TLSClientConfig = clientTlsSettings()});
    Request request = post("/");
    // The content comes from `Extras.Body` instead, with its length stated beside it.
    request.body.reset();
    request.context = platform::Context().withTimeout(60s);
    auto response = own.RoundTripOpt(request, {.Extras = {.Body = std::make_shared<Counter>(),
                                                          .ContentLength = size,
                                                          .Trace = {.getConnection = note("get"),
                                                                    .gotConnection = note("got"),
                                                                    .connectStart = note("start"),
                                                                    .tlsHandshakeStart = note("tls"),
                                                                    .tlsHandshakeDone = note("secured"),
                                                                    .connectDone = note("done")}}});
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(hooks, "get start tls secured done got ");
    std::size_t received = 0, wrong = 0;
    std::vector<std::uint8_t> buffer(100'000);
    // `received` grows only after the block has been checked, so `received + i` is the offset in
    // the whole stream. The last read is added too, as the step runs before the condition.
    for (engine::http3::StreamProgress read; !read.error; received += read.count) {
        read = response->body->Read(buffer);
        for (std::size_t i = 0; i < read.count; ++i)
            wrong += buffer[i] != static_cast<std::uint8_t>((received + i) / 1000);
        EXPECT_TRUE(!read.error || read.error->is(ErrEOF)) << read.error->text();
    }
    EXPECT_EQ(received, size);
    EXPECT_EQ(wrong, 0U);
    // Trailers follow the body, so they are looked at only after it has been read to its end.
    EXPECT_EQ(response->trailers->get("Digest"), "d");
}
