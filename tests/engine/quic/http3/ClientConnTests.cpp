#include "FakeConnection.h"
#include "Hex.h"
#include "engine/quic/http3/ClientConn.h"

#include <gtest/gtest.h>

using namespace engine::http3;

namespace {

Request get(const std::string& url = "https://server.example/") {
    Request request;
    request.url = *platform::http::Url::parse(url);
    return request;
}

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}
Bytes headers(std::vector<Field> fields) { return headersFrame(fields); }
Bytes data(std::string_view text) {
    Bytes frame;
    Append(frame, DataFrame{text.size()});
    engine::quic::append(frame, platform::bytesOf(text));
    return frame;
}
const Field ok{":status", "200"};

} // namespace

TEST(HTTP3Connection, ControlStreamOfTheClient) {
    FakeConnection connection;
    ClientConn client(connection, {});
    EXPECT_EQ(connection.sent(2).data, hex("00 04 05 06 80a00000"));
    EXPECT_FALSE(connection.sent(2).fin);
}

TEST(HTTP3Connection, ServersStreams) {
    struct Case {
        std::vector<std::string> streams;
        std::string closed;
        bool ends = false; // the last stream
    };
    const Case cases[] = {
        {{"00 0400 0701 08", "02 aabb", "03", "4042 aa"}, ""},
        {{"00 0400 0702 0800"}, "H3_FRAME_ERROR"},
        {{"00 0400 0701 00"}, "H3_NO_ERROR"},
        {{"00 0400 0701 02"}, "H3_ID_ERROR"},
        {{"00 0400 0400"}, "H3_FRAME_UNEXPECTED"},
        {{"00 0400 0600"}, "H3_FRAME_UNEXPECTED"},
        {{"00 0402 3302"}, "H3_FRAME_ERROR"},
        {{"00 0701 00"}, "H3_MISSING_SETTINGS"},
        {{"00 0400", "00"}, "H3_STREAM_CREATION_ERROR: duplicate control stream"},
        {{"02", "02"}, "H3_STREAM_CREATION_ERROR: duplicate QPACK encoder stream"},
        {{"03", "03"}, "H3_STREAM_CREATION_ERROR: duplicate QPACK decoder stream"},
        {{"01"}, "H3_ID_ERROR"},
        {{"00 0400"}, "H3_CLOSED_CRITICAL_STREAM", true},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.streams));
        FakeConnection connection;
        ClientConn client(connection, {});
        auto exchange = client.Begin(get());
        bool onlyGoAway = c.closed == "H3_NO_ERROR";
        if (onlyGoAway) client.Cancel(*exchange);
        for (std::size_t i = 0; i < c.streams.size(); ++i) {
            connection.serverSends(3 + 4 * static_cast<int>(i), hex(c.streams[i]), c.ends && i + 1 == c.streams.size());
        }
        client.Process();
        EXPECT_EQ(connection.closed, c.closed);
        if (c.closed.empty()) {
            EXPECT_EQ(connection.sent(15).stopSending, "H3_STREAM_CREATION_ERROR");
        }
    }
}

TEST(HTTP3Connection, OneExchange) {
    FakeConnection connection;
    connection.handshakeComplete = false;
    ClientConn client(connection, {});
    Request post = get("https://server.example/update");
    post.method = "POST";
    post.body = Bytes(10'000, 'x');
    auto exchange = *client.Begin(post);
    EXPECT_TRUE(connection.sent(0).data.empty());
    connection.handshakeComplete = true;
    client.Process();

    const auto& sent = connection.sent(0);
    EXPECT_TRUE(sent.fin);
    ByteView rest = sent.data;
    FrameParser parser;
    std::string frames;
    while (!rest.empty()) {
        auto frame = *parser.ParseNext(rest);
        auto* headers = std::get_if<HeadersFrame>(&*frame);
        std::uint64_t length = headers ? headers->Length : std::get<DataFrame>(*frame).Length;
        frames += headers ? "headers " : "data " + std::to_string(length) + " ";
        rest = rest.subspan(length);
    }
    EXPECT_EQ(frames, "headers data 8192 data 1808 ");

    Bytes response = headers({{":status", "103"}, {"link", "a"}}) +
                     headers({ok, {"content-length", "10"}, {"x", "1"}}) + data("hello") + hex("21 01 00") + data("") +
                     data("there") + headers({{"digest", "d"}});
    for (std::size_t i = 0; i < response.size(); ++i) {
        EXPECT_FALSE(exchange->Outcome());
        connection.serverSends(0, {response[i]});
        client.Process();
    }
    connection.serverSends(0, {}, true);
    client.Process();
    ASSERT_TRUE(exchange->Outcome() && *exchange->Outcome()) << exchange->Outcome()->error().text();
    const Response& received = **exchange->Outcome();
    EXPECT_EQ(received.statusLine, "200 OK");
    EXPECT_EQ(received.headers, (Headers{{"X", "1"}, {"Content-Length", "10"}}));
    EXPECT_EQ(platform::textOf(received.body), "hellothere");
    EXPECT_EQ(received.trailers.get("Digest"), "d");
    EXPECT_EQ(received.tls.serverName, "server.example");
}

TEST(HTTP3Connection, ResponsesThatCannotBeUsed) {
    const Bytes hello = hex("1f8b0800000000000003cb48cdc9c9070086a6103605000000"); // gzip
    const Bytes early = headers({{":status", "100"}});
    struct Case {
        Bytes response;
        std::string outcome;
        std::string reset{}; // how the client ends its stream
        std::string closed{};
        std::string method = "GET";
    };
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
        {early + early + early + early + early + headers({ok}), ""},
        {early + early + early + early + early + early, "http3: too many 1xx informational responses",
         "H3_EXCESSIVE_LOAD"},
        {headers({ok}) + headers({}) + headers({}), "additional HEADERS frame received after trailers"},
        {headers({ok}) + headers({}) + data("1"), "DATA frame received after trailers"},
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
        FakeConnection connection;
        ClientConn client(connection, {});
        Request request = get();
        request.method = c.method;
        request.maxBodySize = 8;
        // The request's own end isn't sent yet, so that giving it up shows.
        auto exchange = *client.Begin(request);
        connection.serverSends(0, c.response, true);
        client.Process();
        ASSERT_TRUE(exchange->Outcome());
        const auto& outcome = *exchange->Outcome();
        EXPECT_EQ(outcome ? platform::textOf(outcome->body) : outcome.error().text(), c.outcome);
        if (c.closed.empty()) {
            EXPECT_EQ(connection.sent(0).reset, c.reset);
        }
        EXPECT_EQ(connection.closed, c.closed);
    }
}

TEST(HTTP3Connection, ServerResetsOrLeaves) {
    FakeConnection connection;
    ClientConn client(connection, {});
    auto rejected = *client.Begin(get());
    connection.serverResets(0, ErrCode::H3_REQUEST_REJECTED);
    client.Process();
    ASSERT_TRUE(rejected->Outcome() && !*rejected->Outcome());
    EXPECT_EQ(rejected->Outcome()->error().text(), "H3_REQUEST_REJECTED");

    // Older requests finish, newer ones must find another connection.
    auto older = *client.Begin(get());
    connection.serverSends(3, hex("00 0400 0701 08"));
    client.Process();
    auto newer = *client.Begin(get());
    ASSERT_TRUE(newer->Outcome() && !*newer->Outcome());
    EXPECT_TRUE(newer->Outcome()->error().as<ConnUnusable>());
    EXPECT_EQ(newer->Outcome()->error().text(), "http3: conn unusable: connection in graceful shutdown");

    EXPECT_EQ(connection.closed, "");
    connection.serverSends(4, headers({ok}), true);
    client.Process();
    EXPECT_TRUE(older->Outcome() && *older->Outcome());
    EXPECT_EQ(connection.closed, "H3_NO_ERROR");
}

TEST(HTTP3Connection, WaitingAndCancelledRequests) {
    FakeConnection connection(1);
    ClientConn client(connection, {});
    auto first = *client.Begin(get());
    auto second = *client.Begin(get());
    auto third = *client.Begin(get());
    client.Cancel(second);
    client.Cancel(first);
    EXPECT_EQ(connection.sent(0).reset, "H3_REQUEST_CANCELLED");
    connection.serverAllowsStreams(2);
    client.Process();
    EXPECT_TRUE(connection.sent(4).fin);
    connection.serverSends(4, headers({ok}), true);
    client.Process();
    EXPECT_TRUE(third->Outcome() && *third->Outcome());

    EXPECT_EQ(client.Begin(get("https://a{b}/")).error().text(), "http3: invalid Host header");
}

TEST(HTTP3Connection, DatagramsBelongToRequests) {
    FakeConnection connection;
    ClientConn client(connection, {.EnableDatagrams = true});
    EXPECT_EQ(connection.sent(2).data, hex("00 04 07 06 80a00000 3301"));
    (void)client.Begin(get());
    auto second = *client.Begin(get());
    EXPECT_TRUE(client.SendDatagram(*second, hex("aabb")));
    EXPECT_EQ(connection.sentDatagrams, std::deque{hex("01 aabb")});

    connection.arrivedDatagrams = {hex("01 cc"), hex("07 dd")};
    connection.serverSends(3, hex("00 0402 3301"));
    client.Process();
    EXPECT_EQ(second->Datagrams(), std::deque{hex("cc")});
    connection.arrivedDatagrams.assign(40, hex("01"));
    client.Process();
    EXPECT_EQ(second->Datagrams().size(), 32U);
    connection.arrivedDatagrams = {hex("d000000000000000")}; // 2^60
    client.Process();
    EXPECT_EQ(connection.closed, "H3_DATAGRAM_ERROR");

    FakeConnection without;
    without.peerTakesDatagrams = false;
    ClientConn other(without, {.EnableDatagrams = true});
    without.serverSends(3, hex("00 0402 3301"));
    other.Process();
    EXPECT_EQ(without.closed, "H3_SETTINGS_ERROR: missing QUIC Datagram support");
}

TEST(HTTP3Connection, ExtendedConnectNeedsTheServersConsent) {
    for (bool enabled : {false, true}) {
        FakeConnection connection;
        ClientConn client(connection, {});
        Request connect = get();
        connect.method = "CONNECT";
        auto exchange = *client.Begin(connect, {.Protocol = "connect-udp"});
        EXPECT_TRUE(connection.sent(0).data.empty());
        connection.serverSends(3, hex(enabled ? "00 0402 0801" : "00 0400"));
        client.Process();
        EXPECT_EQ(connection.sent(0).data.empty(), !enabled);
        EXPECT_EQ(exchange->Outcome().has_value(), !enabled);
    }
}

TEST(HTTP3Connection, TellsARecorderOfItsFrames) {
    struct Keeper final : engine::quic::Trace, engine::quic::Recorder {
        std::string events;
        bool SupportsSchemas(std::string_view schema) const override { return schema.ends_with("http3-12"); }
        std::shared_ptr<Recorder> AddProducer() override { return {std::shared_ptr<void>(), this}; }
        void RecordEvent(const engine::quic::TraceEvent& event) override {
            auto add = [&](auto* frame) {
                if (frame)
                    events += fmt::format("{}{}:{} ", event.Name()[12] == 'p' ? '<' : '>', frame->StreamID,
                                          frame->Raw.Length);
                if (auto* headers = frame ? std::get_if<trace::HeadersFrame>(&frame->Frame) : nullptr) {
                    events += headers->HeaderFields.at(0).value + " ";
                }
            };
            add(event.as<trace::FrameParsed>());
            add(event.as<trace::FrameCreated>());
        }
        void Close() override { events += "closed"; }
    } keeper;
    FakeConnection connection;
    connection.trace = &keeper;
    ClientConn client(connection, {});
    Request post = get();
    post.body = Bytes(100);
    (void)client.Begin(post);
    Bytes response = headers({ok}) + data("hello") + hex("21 01 00");
    for (std::uint8_t byte : response) {
        connection.serverSends(0, {byte});
        client.Process();
    }
    connection.serverSends(3, hex("00 0400"), true);
    client.Process();
    client.Process();
    EXPECT_EQ(keeper.events.substr(0, 4), ">2:8");
    EXPECT_TRUE(keeper.events.ends_with(" server.example >0:103 <0:5 200 <0:7 <0:3 <3:2 closed")) << keeper.events;
}
