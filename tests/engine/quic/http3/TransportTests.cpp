/*
 * Runs the HTTP/3 transport against scripted connections in memory, without a network. `Servers`
 * supplies the transport's `Dial`: each successful dial makes a connection whose scripted side
 * takes its next answer from one queue shared by all connections. The tests then compare the
 * numbers of dials and closes with the results of the requests, which shows when a connection is
 * reused, given up or replaced. `WholeResponses` goes without `Servers` and plays fixed bytes
 * instead. A `Servers` has to outlive its transport, because the dial function points back to it.
 */
#include "FakeConnection.h"
#include "Frames.h"
#include "Hex.h"
#include "engine/quic/http3/Transport.h"

#include <atomic>
#include <gtest/gtest.h>
#include <thread>

using namespace engine::http3;
using namespace std::chrono_literals;

namespace {

/// Every server that a transport dials, and what they answer.
class Servers {
public:
    // `GoAway` answers the request like `Ok` and then announces that later ones are not served;
    // `Reject` resets the stream; `Silence` sends nothing, so only the request's context can end
    // the wait.
    enum Answer { Ok, Reject, GoAway, Silence };

    /// For the requests of all connections, in turn; `Ok` once they are used up.
    std::deque<Answer> answers;
    std::atomic<int> dials = 0, requests = 0;
    // Connections stay here after they have ended, so that `closes` can still count them.
    std::vector<std::shared_ptr<ScriptedConnection>> connections;
    /// Connections that were closed with code 0.
    long closes() const {
        // Compares the recorded closing text: an open connection has an empty one, and a
        // connection closed with another code has a different one, so neither is counted.
        return std::count_if(connections.begin(), connections.end(),
                             [](auto& connection) { return connection->core.closed == "unknown error code: 0x0"; });
    }
    // Runs within each dial and gets its context; a failure ends the dial before a connection is
    // made.
    std::function<Result<>(const platform::Context&)> beforeDial = [](auto&) { return Result<>(); };

    Transport::Settings settings() {
        return {.QUICConfig = engine::quic::Config{},
                .Dial = [this](const platform::Context& context, const std::string& authority, auto& tls,
                               auto&) -> Result<std::shared_ptr<engine::quic::SharedConnection>> {
                    // Counted before `beforeDial`, so failed dials are included.
                    ++dials;
                    EXPECT_EQ(authority, "server.example:443");
                    EXPECT_EQ(tls.serverName, "server.example");
                    if (auto ready = beforeDial(context); !ready) return fail(ready.error());
                    return newConnection();
                }};
    }

private:
    std::shared_ptr<ScriptedConnection> newConnection() {
        auto connection = std::make_shared<ScriptedConnection>();
        // `next` is the stream of the request to be answered and lives on between calls. The core
        // is captured by reference, since a shared pointer held by the connection's own callback
        // would keep the connection alive for good.
        connection->setServer([this, &core = connection->core, next = engine::quic::StreamID{0}]() mutable {
            const auto& request = core.sent(next);
            // A request is answered only once it has arrived up to its end, and not after the
            // connection was closed.
            if (!request.fin || !core.closed.empty()) return;
            // The old value is this request's place in the queue: with two answers listed, the
            // third request gets number 2 and thus `Ok`.
            std::size_t number = static_cast<std::size_t>(requests++);
            Answer answer = number < answers.size() ? answers[number] : Ok;
            // Counts everything sent on the stream, the frames around header and body included, so
            // a request with its 100 bytes of body gives more than 100.
            const std::vector<Field> fields{ok, {"length", std::to_string(request.data.size())}};
            if (answer == Ok || answer == GoAway) core.serverSends(next, headersFrame(fields), true);
            if (answer == Reject) core.serverResets(next, ErrCode::H3_REQUEST_REJECTED);
            // Stream 3 is the server's first one-way stream: its type, empty settings, then the
            // goodbye. The last byte names the first stream no longer served, 4 after a request on
            // stream 0; a single byte can hold this only up to 63.
            if (answer == GoAway) core.serverSends(3, {0, 4, 0, 7, 1, static_cast<std::uint8_t>(next + 4)});
            // Streams opened by a client in both directions are numbered 0, 4, 8 and so on.
            next += 4;
        });
        connections.push_back(connection);
        return connection;
    }
};

// The URL has no port, so the dial must be asked for port 443. Without an argument the context
// sets no time limit.
Request post(platform::Context context = platform::Context()) {
    Request request;
    request.method = "POST";
    request.url = *platform::http::Url::parse("https://server.example/connect");
    request.body = Bytes(100);
    request.context = std::move(context);
    return request;
}

} // namespace

TEST(HTTP3Transport, OneConnectionForAllRequests) {
    Servers servers;
    Transport transport(servers.settings());
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back([&] { EXPECT_TRUE(transport.roundTrip(post())); });
    // Destroying the threads joins them, so all four requests are over before the dials are
    // counted.
    threads.clear();
    EXPECT_EQ(servers.dials, 1);

    transport.closeIdleConnections();
    EXPECT_EQ(servers.closes(), 1);
    EXPECT_TRUE(transport.roundTrip(post()));
    EXPECT_EQ(servers.dials, 2);
    transport.Close();
    EXPECT_EQ(servers.closes(), 2);
    EXPECT_EQ(transport.roundTrip(post()).error().text(), "http3: transport is closed");
}

TEST(HTTP3Transport, UnansweredRequestsAreSentOnceMore) {
    Servers servers;
    // The first call uses up `Reject` and `Ok`, the second both following rejections, the third
    // `GoAway`; the requests after that find the queue empty and get `Ok`.
    servers.answers = {Servers::Reject, Servers::Ok, Servers::Reject, Servers::Reject, Servers::GoAway};
    Transport transport(servers.settings());
    auto response = transport.roundTrip(post());
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_GT(std::stoi(response->headers.get("Length")), 100); // with its body
    EXPECT_EQ(servers.dials, 2);

    // The first try goes over the second connection, the repetition over a third. A second
    // rejection is final, and the caller gets its error.
    EXPECT_EQ(transport.roundTrip(post()).error().text(), "H3_REQUEST_REJECTED");
    EXPECT_EQ(servers.dials, 3);

    EXPECT_TRUE(transport.roundTrip(post()));
    EXPECT_TRUE(transport.roundTrip(post())); // the server had said that this one goes elsewhere
    EXPECT_EQ(servers.dials, 4);
    // A connection that ended while nobody used it must not fail the next request, which dials
    // again.
    servers.connections.back()->CloseWithError(0x100, "idle for long");
    EXPECT_TRUE(transport.roundTrip(post()));
    EXPECT_EQ(servers.dials, 5);
}

TEST(HTTP3Transport, BodyOfARejectedRequestIsNeededTwice) {
    struct Letter final : Body {
        StreamProgress Read(std::span<std::uint8_t> buffer) override {
            // `exchange` returns the old value, so only the first read yields the one byte and
            // later ones report the end. The flag also tells whether this body was used at all.
            if (read.exchange(true)) return {0, engine::quic::ErrEOF};
            buffer[0] = 'x';
            return {1};
        }
        void Close() override { closed = true; }
        std::atomic<bool> read = false, closed = false;
    };
    Servers servers;
    // The first call needs two answers. The second gets the last `Reject` and cannot go on,
    // because its only body has been read and there is no `GetBody` to make another.
    servers.answers = {Servers::Reject, Servers::Ok, Servers::Reject};
    Transport transport(servers.settings());
    const auto first = std::make_shared<Letter>(), second = std::make_shared<Letter>();
    EXPECT_TRUE(transport.RoundTripOpt(post(), {.Extras = {.Body = first, .GetBody = [&] { return second; }}}));
    EXPECT_TRUE(second->read);
    EXPECT_EQ(transport.RoundTripOpt(post(), {.Extras = {.Body = std::make_shared<Letter>()}}).error().text(),
              "http3: Transport: cannot retry err [H3_REQUEST_REJECTED] after Request.Body was written; define "
              "Request.GetBody to avoid this error");

    Request wrong = post();
    wrong.url.scheme = "http";
    // A request refused before anything is sent must still close the body it was given, since the
    // caller handed it over.
    const auto unsent = std::make_shared<Letter>();
    EXPECT_FALSE(transport.RoundTripOpt(wrong, {.Extras = {.Body = unsent}}));
    EXPECT_TRUE(unsent->closed);
}

TEST(HTTP3Transport, WholeResponses) {
    const Bytes hello = hex("1f8b0800000000000003cb48cdc9c9070086a6103605000000"); // gzip
    const Bytes early = headers({{":status", "100"}});
    struct Case {
        Bytes response;
        // The text of the body if the request succeeds, otherwise the text of the error.
        std::string outcome;
        std::string reset{}; // how the client ends its stream
        // How the client closes the whole connection; empty if it stays open. When this is set,
        // the end of the stream is not checked.
        std::string closed{};
        std::string method = "GET";
    };
    // Most cases sit at an edge. With the limit of 8 a body of 8 bytes passes and one of 9 fails;
    // five early responses pass and a sixth fails. `00 05 01` announces 5 bytes of data and brings
    // one. `80a00001` is a length in four bytes whose two top bits give its size, leaving 0xa00001
    // = 10485761, one more than allowed.
    const Case cases[] = {
        {headers({ok}) + data("12345678"), "12345678"},
        {headers({ok}) + data("123456789"), "response body is longer than 8 bytes"},
        {headers({ok, {"content-length", "3"}}) + data("1234"), "peer sent too much data", "H3_MESSAGE_ERROR"},
        {headers({ok, {"content-length", "3"}}) + data("12"), "unexpected EOF"},
        {headers({ok, {"content-length", "3"}}), "", "", "", "HEAD"},
        {headers({ok}) + hex("00 05 01"), "unexpected EOF"},
        {headers({ok}) + hex("00"), "unexpected EOF"},
        {headers({ok, {"content-encoding", "gzip"}}) + data(platform::textOf(hello)), "hello"},
        {headers({ok, {"content-encoding", "gzip"}}) + data(platform::textOf(hello).substr(0, 15)), "unexpected EOF"},
        {headers({ok, {"content-encoding", "gzip"}}) + data("no gzip"), "gzip: incorrect header check"},
        {early + early + early + early + early + headers({ok}), ""},
        {early + early + early + early + early + early, "http3: too many 1xx informational responses",
         "H3_EXCESSIVE_LOAD"},
        {headers({ok}) + headers({}) + headers({}), "additional HEADERS frame received after trailers"},
        {headers({ok}) + headers({}) + data("1"), "DATA frame received after trailers"},
        {headers({ok}) + hex("01 80a00001"), "http3: HEADERS frame too large: 10485761 bytes (max: 10485760)"},
        {headers({{"a", "b"}}), "http3: invalid response: missing :status field", "H3_MESSAGE_ERROR"},
        {hex("01 03 0000 ff"), "http3: invalid response: qpack: ERR_QPACK_DECOMPRESSION_FAILED",
         "QPACK_DECOMPRESSION_FAILED"},
        {hex("01 80a00001"), "http3: HEADERS frame too large: 10485761 bytes (max: 10485760)", "H3_FRAME_ERROR"},
        {hex("01 05 00"), "http3: failed to read response headers: unexpected EOF", "H3_INCOMPLETE_REQUEST"},
        {{}, "http3: parsing frame failed: EOF", "H3_FRAME_ERROR"},
        {data("1"), "http3: expected first frame to be a HEADERS frame", "",
         "H3_FRAME_UNEXPECTED: expected first frame to be a HEADERS frame"},
        {hex("06 00"), "http3: parsing frame failed: http3: reserved frame type: 6", "", "H3_FRAME_UNEXPECTED"},
        {headers({ok}) + hex("04 00"), "peer sent an unexpected frame: SETTINGS", "", "H3_FRAME_UNEXPECTED"},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.outcome);
        auto connection = std::make_shared<ScriptedConnection>();
        connection->answer(0, c.response);
        // Each case has a connection and a transport of its own, so a closed connection cannot
        // affect the next one.
        Transport transport({.Dial = [&](auto&&...) { return connection; }});
        Request request = post();
        request.method = c.method;
        // The limit counts unpacked bytes: the gzip case takes 25 bytes on the wire, yet its 5
        // bytes of text pass.
        request.maxBodySize = 8;
        const auto response = transport.roundTrip(request);
        EXPECT_EQ(response ? platform::textOf(response->body) : response.error().text(), c.outcome);
        EXPECT_EQ(connection->core.closed, c.closed);
        if (c.closed.empty()) {
            EXPECT_EQ(connection->core.sent(0).reset, c.reset);
        }
    }
}

TEST(HTTP3Transport, CancelledRequestsKeepNothingBusy) {
    Servers servers;
    servers.answers = {Servers::Silence};
    Transport transport(servers.settings());
    platform::Context context;
    auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(transport.roundTrip(post(context.withTimeout(20ms))).error().is(platform::ErrDeadlineExceeded));
    // Only idle connections are closed by this, so the close counted next proves that the
    // cancelled request no longer holds its connection.
    transport.closeIdleConnections();
    EXPECT_EQ(servers.closes(), 1);

    // A cancelled dial fails those who wait for it too; nobody dials for them.
    servers.beforeDial = [](const platform::Context& scope) -> Result<> {
        // Has to wake when the scope ends: only then is there an error to pass on, and the check
        // against 5 s below would notice a full sleep.
        scope.sleep(10s);
        return fail(*scope.error());
    };
    EXPECT_TRUE(transport.roundTrip(post(context.withTimeout(20ms))).error().is(platform::ErrDeadlineExceeded));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
    servers.beforeDial = [](auto&) { return fail("no route"); };
    EXPECT_TRUE(transport.roundTrip(post()).error().is(platform::ErrDeadlineExceeded)); // told once more
    // The request before this one got the stored failure of the cancelled dial without dialling.
    // That failure is now used up, so this one dials and meets the new error. The dials are thus
    // the silent connection, the cancelled one and this one: 3.
    EXPECT_EQ(transport.roundTrip(post()).error().text(), "no route");
    EXPECT_EQ(servers.dials, 3);
}

TEST(HTTP3Transport, RefusesWhatItCannotSend) {
    Servers servers;
    Transport transport(servers.settings());
    // Starts from a request that would be sent and spoils one thing, so the error can only come
    // from that change.
    auto refused = [&](auto change) {
        Request request = post();
        change(request);
        return transport.roundTrip(request).error().text();
    };
    EXPECT_EQ(refused([](Request& r) { r.url.scheme = "http"; }), "http3: unsupported protocol scheme: http");
    EXPECT_EQ(refused([](Request& r) { r.url.host = ""; }), "http3: no Host in request URL");
    EXPECT_EQ(refused([](Request& r) { r.method = "A B"; }), "http3: invalid method \"A B\"");
    EXPECT_EQ(refused([](Request& r) { r.headers.add("a b", ""); }), "http3: invalid http header field name \"a b\"");
    EXPECT_EQ(refused([](Request& r) { r.headers.add("A", "\n"); }),
              "http3: invalid http header field value \"\\n\" for key A");
    // There has been no connection yet, and the option forbids making one.
    EXPECT_EQ(transport.RoundTripOpt(post(), {.OnlyCachedConn = true}).error().text(),
              "http3: no cached connection was available");

    auto settings = servers.settings();
    settings.QUICConfig->Versions = {engine::quic::Version::V1, engine::quic::Version::V2};
    EXPECT_EQ(Transport(settings).roundTrip(post()).error().text(),
              "can only use a single QUIC version for dialing a HTTP/3 connection");
    // Every refusal came before the dial.
    EXPECT_EQ(servers.dials, 0);
}

// Port 443 is added where none is given, and names beyond ASCII are turned into their `xn--` form.
// A bare IPv6 address must not have its last group taken for a port: `::1` becomes `[::1]:443`.
TEST(HTTP3Transport, AddressesToDial) {
    const std::pair<const char*, const char*> cases[] = {
        {"a.example", "a.example:443"},
        {"a.example:8443", "a.example:8443"},
        {"bücher.example", "xn--bcher-kva.example:443"},
        {"::1", "[::1]:443"},
        {"[::1]", "[::1]:443"},
        {"[::1]:8443", "[::1]:8443"},
    };
    for (auto [host, address] : cases) EXPECT_EQ(authorityAddr(host), address);
}
