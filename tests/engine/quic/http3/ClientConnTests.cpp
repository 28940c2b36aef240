/*
 * Drives the HTTP/3 client against a scripted QUIC connection in memory. A test scripts the
 * server's bytes, sends requests through ClientConn or a RequestStream, and then looks at what the
 * connection's core recorded for a stream: data, end, reset and stop codes. Stream IDs are fixed
 * by QUIC, so tests name them ahead: requests use 0, 4, 8 and so on, and the server's control
 * stream is 3. A request that fails before it gets a stream uses up no ID, which several tests
 * rely on.
 */
#include "FakeConnection.h"
#include "Frames.h"
#include "Hex.h"
#include "engine/quic/http3/ClientConn.h"
#include "platform/Promise.h"

#include <gtest/gtest.h>

using namespace engine::http3;
using namespace std::chrono_literals;

namespace {

class HTTP3Client : public testing::Test {
protected:
    static Request get(const std::string& url = "https://server.example/") {
        Request request;
        request.url = *platform::http::Url::parse(url);
        return request;
    }
    // Gives the text and the error that ended it, as in "hello|EOF". The small buffer splits
    // longer bodies over several Reads, and the bytes are added before the error is looked at
    // because one Read may bring both.
    static std::string read(Body& body) {
        std::array<std::uint8_t, 3> buffer;
        for (std::string text;;) {
            auto [count, error] = body.Read(buffer);
            text.append(buffer.begin(), buffer.begin() + count);
            if (error) return text + "|" + error->text();
        }
    }
    /// Answers a request byte by byte, one in each turn.
    void serve(engine::quic::StreamID id, Bytes response, bool fin = true) {
        // The position lives in the closure, so each call of serve() starts at its own first byte.
        // StepByStep uses that to continue a stream it has begun.
        connection->setServer([=, this, next = std::size_t{0}]() mutable {
            const auto& sent = connection->core.sent(id);
            // Nothing is answered before the client has sent data or reset the stream.
            const bool hasBegun = !sent.data.empty() || !sent.reset.empty();
            if (next > response.size() || !hasBegun) return;
            // The end takes a turn of its own: for 5 bytes, positions 0 to 4 carry one each, 5
            // sends nothing but the end, and later turns do nothing.
            const bool ends = next == response.size();
            connection->core.serverSends(id, ends ? Bytes() : Bytes{response[next]}, ends && fin);
            ++next;
        });
    }

    // Declared before the client, which is built from it.
    std::shared_ptr<ScriptedConnection> connection = std::make_shared<ScriptedConnection>();
    ClientConn client{connection, {}};
};

/// Gives its pieces one by one.
class Pieces final : public Body {
public:
    explicit Pieces(std::deque<std::string> pieces, platform::Error end = engine::quic::ErrEOF)
        : pieces_(std::move(pieces)), end_(std::move(end)) {}
    // An empty piece gives a count of 0 without an error, which a caller must not take for the
    // end. Once the pieces are used up, each call returns the final error.
    StreamProgress Read(std::span<std::uint8_t> buffer) override {
        if (pieces_.empty()) return {0, end_};
        const std::string piece = pieces_.front();
        pieces_.pop_front();
        std::copy(piece.begin(), piece.end(), buffer.begin());
        return {piece.size()};
    }
    void Close() override { closed = true; }
    // Atomic because the body may be closed on another thread than the test's.
    std::atomic<bool> closed = false;

private:
    std::deque<std::string> pieces_;
    const platform::Error end_;
};

} // namespace

TEST_F(HTTP3Client, ResponseIsReadWhileItArrives) {
    std::string hooks;
    ClientTrace trace{.wroteHeaders = [&] { hooks += "headers "; },
                      .wroteRequest = [&](const Result<>& sent) { hooks += sent ? "request " : "failed "; },
                      .gotFirstResponseByte = [&] { hooks += "byte "; },
                      .got100Continue = [&] { hooks += "continue "; },
                      .got1xxResponse = [&](int status, const Headers&) { hooks += std::to_string(status) + " "; }};
    // Two interim responses, the final one, and a body cut by a frame of the reserved type 0x21
    // and an empty DATA frame. Neither of these may show in the text that is read.
    serve(0, headers({{":status", "100"}}) + headers({{":status", "103"}, {"link", "a"}}) +
                 headers({ok, {"content-length", "10"}, {"trailer", "digest, x"}, {"x", "1"}}) + data("hello") +
                 hex("21 01 00") + data("") + data("there") + headers({{"digest", "d"}}));
    auto response = client.RoundTrip(get(), {.Trace = trace});
    ASSERT_TRUE(response) << response.error().text();
    // The first byte is reported once, with the interim 100 and not again for the 200. For a 100
    // the general 1xx hook runs before the special one.
    EXPECT_EQ(hooks, "headers request byte 100 continue 103 ");
    EXPECT_EQ(response->head.statusLine, "200 OK");
    // The trailer header is taken out of the headers and becomes the list of announced names, in
    // canonical spelling.
    EXPECT_EQ(response->head.headers, (Headers{{"X", "1"}, {"Content-Length", "10"}}));
    EXPECT_EQ(response->head.tls.serverName, "server.example");
    EXPECT_EQ(response->contentLength, 10);
    EXPECT_EQ(response->announcedTrailers, (std::vector<std::string>{"Digest", "X"}));
    EXPECT_EQ(read(*response->body), "hellothere|EOF");
    // Trailers follow the body on the stream, so they are complete only after it has been read to
    // its end.
    EXPECT_EQ(*response->trailers, (Headers{{"Digest", "d"}}));
    // A response read to its end leaves nothing to stop.
    EXPECT_EQ(connection->core.sent(0).stopSending, "");
}

TEST_F(HTTP3Client, ResponseIsGivenUp) {
    for (bool closes : {true, false}) {
        SCOPED_TRACE(closes);
        const int id = closes ? 0 : 4;
        serve(id, headers({ok}) + data("hello"), false);
        auto response = client.RoundTrip(get());
        ASSERT_TRUE(response) << response.error().text();
        // Closing the body and destroying it must have the same effect on the stream. After the
        // reset there is no body left, so only the closed one is read below.
        closes ? response->body->Close() : response->body.reset();
        EXPECT_EQ(connection->core.sent(id).stopSending, "H3_REQUEST_CANCELLED");
        // Giving up the response stops the server's direction only. The end of the context,
        // checked further down, resets the request's direction as well.
        EXPECT_EQ(connection->core.sent(id).reset, "");
        if (closes) {
            EXPECT_EQ(read(*response->body), "|H3_REQUEST_CANCELLED (local)");
        }
    }
    // The end of the request's context reaches the body too.
    serve(8, headers({ok}) + data("hello"), false);
    Request request = get();
    auto response = client.RoundTrip(request);
    ASSERT_TRUE(response) << response.error().text();
    request.context.cancel();
    EXPECT_EQ(read(*response->body), "|H3_REQUEST_CANCELLED (local)");
    EXPECT_EQ(connection->core.sent(8).reset, "H3_REQUEST_CANCELLED");
}

TEST_F(HTTP3Client, TheConnectionSeesTheEndOfAContextBeforeItIsTold) {
    serve(0, headers({ok}) + data("hello"), false);
    const platform::Context parent;
    std::optional<Request> request = get();
    request->context = parent.withCancel();
    auto response = client.RoundTrip(*request);
    ASSERT_TRUE(response) << response.error().text();
    // Runs inside parent.cancel() and gives the connection a turn on another thread, which is
    // joined before the cancelling goes on. The connection thus meets an ended context while the
    // news is still being passed around, and must neither hang nor lose the error.
    const std::stop_callback first(request->context.token(),
                                   [&] { std::thread([&] { connection->with([](auto&) {}); }).join(); });
    request.reset(); // nobody else has the context
    parent.cancel();
    EXPECT_EQ(read(*response->body), "|H3_REQUEST_CANCELLED (local)");
}

TEST_F(HTTP3Client, TooLongBodyGivesWhatWasDeclared) {
    serve(0, headers({ok, {"content-length", "5"}}) + data("0123456789"));
    auto response = client.RoundTrip(get());
    // The 5 declared bytes still reach the reader. The error comes only after them, and the server
    // is told to stop.
    EXPECT_EQ(read(*response->body), "01234|peer sent too much data");
    EXPECT_EQ(connection->core.sent(0).stopSending, "H3_MESSAGE_ERROR");
}

TEST_F(HTTP3Client, RequestIsSentWhileItsBodyIsRead) {
    struct Case {
        std::shared_ptr<Pieces> body;
        // 0 stands for a length not declared: the first case sends 3 bytes under it without an
        // error.
        std::int64_t length;
        std::string frames; // behind the header section
        std::string reset;
        // What wroteRequest reports, empty on success.
        std::string sent;
    };
    const auto eof = engine::quic::ErrEOF;
    // The second body brings 4 + 6 = 10 bytes where 5 were declared, so the request is reset
    // rather than ended. The third fails by itself after "ab", and its own error must reach the
    // hook unchanged.
    const Case cases[] = {
        {std::make_shared<Pieces>(std::deque<std::string>{"ab", "", "c"}), 0, "ab c digest", "", ""},
        {std::make_shared<Pieces>(std::deque<std::string>{"0123", "456789"}), 5, "0123 4", "H3_REQUEST_CANCELLED",
         "http: ContentLength=5 with Body length 10"},
        {std::make_shared<Pieces>(std::deque<std::string>{"ab"}, platform::Error("disk")), 0, "ab",
         "H3_REQUEST_CANCELLED", "disk"},
    };
    int id = 0;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.frames);
        // The response may be complete before the request is, so the outcome of sending is waited
        // for separately.
        platform::Promise<std::string> sent;
        const ClientTrace trace{
            .wroteRequest = [=](const Result<>& result) { sent.resolve(result ? "" : result.error().text()); }};
        serve(id, headers({ok}));
        Request request = get();
        request.method = "POST";
        auto response = client.RoundTrip(
            request, {.Trailers = {{"Digest", "d"}}, .Body = c.body, .ContentLength = c.length, .Trace = trace});
        ASSERT_TRUE(response) << response.error().text();
        EXPECT_EQ(read(*response->body), "|EOF");
        EXPECT_EQ(*sent.wait(), c.sent);
        EXPECT_TRUE(c.body->closed);

        // The hook may run before the end or the reset has reached the stream, so the test waits
        // for either before it looks.
        const auto hasEnded = [&](engine::quic::StreamConnection&) {
            return connection->core.sent(id).fin || !connection->core.sent(id).reset.empty();
        };
        ASSERT_TRUE(connection->attempt(platform::Context().withTimeout(10s), hasEnded));
        EXPECT_EQ(connection->core.sent(id).reset, c.reset);
        // Moved on before the `continue`, so the next case gets a fresh stream; the code below
        // goes back to id - 4.
        id += 4;
        if (!c.reset.empty()) continue;
        std::string frames;
        FrameParser parser(0);
        // ParseNext takes the frame's type and length off `rest`, which leaves the payload at the
        // front to be read and cut off here.
        for (ByteView rest = connection->core.sent(id - 4).data; !rest.empty();) {
            const Frame frame = **parser.ParseNext(rest);
            const auto* section = std::get_if<HeadersFrame>(&frame);
            const std::uint64_t length = section ? section->Length : std::get<DataFrame>(frame).Length;
            // A header section is shown by the size of its frame header, one byte each for type
            // and length, and data by its text.
            frames += section ? "h" + std::to_string(section->headerLen) : platform::textOf(rest.first(length));
            frames += " ";
            rest = rest.subspan(length);
        }
        // The empty piece makes no frame, and the last section holds the trailers.
        EXPECT_EQ(frames, "h2 ab c h2 ");
    }
}

TEST_F(HTTP3Client, StepByStep) {
    auto opened = client.openRequestStream(platform::Context());
    ASSERT_TRUE(opened);
    RequestStream& stream = **opened;
    std::array<std::uint8_t, 10> buffer;
    // A call out of order gives an error and leaves the stream usable, as the same stream carries
    // on below.
    EXPECT_EQ(stream.Write({}).error->text(), "http3: invalid use of RequestStream.Write before SendRequestHeader");
    EXPECT_EQ(stream.ReadResponse().error().text(),
              "http3: invalid use of RequestStream.ReadResponse before SendRequestHeader");
    EXPECT_EQ(stream.Read(buffer).error->text(), "http3: invalid use of RequestStream.Read before ReadResponse");
    EXPECT_TRUE(stream.sendRequestHeader(get()));
    EXPECT_EQ(stream.sendRequestHeader(get()).error().text(),
              "http3: invalid duplicate use of RequestStream.SendRequestHeader");
    EXPECT_EQ(stream.Write(platform::bytesOf("ping")).count, 4U);

    // A deadline in the middle of a frame spoils nothing.
    serve(0, headers({ok}) + hex("00"), false);
    ASSERT_TRUE(stream.ReadResponse());
    stream.SetReadDeadline(platform::Clock::system().after(20ms));
    EXPECT_TRUE(stream.Read(buffer).error->is(engine::quic::ErrStreamDeadline));
    // Before the deadline only the type byte of a DATA frame had arrived. Its length and payload
    // come now, so the type must not have been forgotten.
    serve(0, hex("04") + platform::Bytes{'p', 'o', 'n', 'g'});
    // Without this the passed deadline would fail the next Read too.
    stream.SetReadDeadline(engine::quic::noTime);
    std::string answer;
    // The append runs after every Read, also the one with the error, so bytes that come together
    // with the end are kept.
    for (StreamProgress read; !read.error; answer.append(buffer.begin(), buffer.begin() + read.count))
        read = stream.Read(buffer);
    EXPECT_EQ(answer, "pong");
    EXPECT_TRUE(stream.Close());
    EXPECT_TRUE(connection->core.sent(0).fin);
}

TEST_F(HTTP3Client, ServerResetsOrLeaves) {
    connection->setServer([&] { connection->core.serverResets(0, ErrCode::H3_REQUEST_REJECTED); });
    // An error from the server has no "(local)", unlike the client's own cancelling.
    EXPECT_EQ(client.RoundTrip(get()).error().text(), "H3_REQUEST_REJECTED");

    // Older requests finish, newer ones must find another connection.
    serve(4, headers({ok}) + data("hello"));
    auto older = client.RoundTrip(get());
    // After empty settings comes a GOAWAY with ID 8: the request on stream 4 may finish, but the
    // next would be stream 8 and is refused.
    connection->core.serverSends(3, hex("00 0400 0701 08"));
    // An empty turn lets the client take in these bytes before the next request.
    connection->with([](auto&) {});
    auto newer = client.RoundTrip(get());
    ASSERT_FALSE(newer);
    // This type tells the caller that the connection is at fault and not the request, so another
    // connection may be tried.
    EXPECT_TRUE(newer.error().as<ConnUnusable>());
    EXPECT_EQ(newer.error().text(), "http3: conn unusable: connection in graceful shutdown");
    EXPECT_EQ(connection->core.closed, "");
    EXPECT_EQ(read(*older->body), "hello|EOF");
    // The connection stays open for the older request and closes only when its body has been read
    // to the end.
    EXPECT_EQ(connection->core.closed, "H3_NO_ERROR");
}

TEST_F(HTTP3Client, ServerNeedsNoMoreThanTheHeaderToAnswer) {
    serve(0, headers({ok}) + data("no"));
    // Called from the wroteHeaders hook, so the stop arrives right after the header has gone out.
    // With H3_NO_ERROR it says only that the server needs no more, and the response must still be
    // read.
    const auto stop = [&] {
        EXPECT_FALSE(connection->core.sent(0).data.empty());
        connection->core.serverStops(0, ErrCode::H3_NO_ERROR);
    };
    auto response = client.RoundTrip(get(), {.Trace = {.wroteHeaders = stop}});
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(read(*response->body), "no|EOF");
}

TEST_F(HTTP3Client, WhatARequestWaitsFor) {
    const auto timeout = [](Request request) {
        request.context = platform::Context().withTimeout(20ms);
        return request;
    };
    // The handshake, unless the request may go before.
    connection->core.handshakeComplete = false;
    EXPECT_TRUE(client.RoundTrip(timeout(get())).error().is(platform::ErrDeadlineExceeded));
    // The request that timed out has written nothing, and stream 0 goes to the next one.
    EXPECT_TRUE(connection->core.sent(0).data.empty());
    Request early = get();
    // This method marks a request that may be sent before the handshake is complete.
    early.method = "GET_0RTT";
    serve(0, headers({ok}));
    EXPECT_TRUE(client.RoundTrip(early));
    connection->core.handshakeComplete = true;

    // The server's word that it takes extended CONNECT.
    Request connect = get();
    connect.method = "CONNECT";
    const RequestExtras udp{.Protocol = "connect-udp"};
    // Until the server's settings arrive the client can't know whether this is supported, so it
    // waits for them and not for a response.
    EXPECT_TRUE(client.RoundTrip(timeout(connect), udp).error().is(platform::ErrDeadlineExceeded));
    // Settings with the one entry 8 = 1, which allows extended CONNECT.
    connection->core.serverSends(3, hex("00 0402 0801"));
    serve(4, headers({ok}));
    auto connected = client.RoundTrip(connect, udp);
    ASSERT_TRUE(connected) << connected.error().text();
    EXPECT_EQ(connected->contentLength, 0);

    auto refusing = std::make_shared<ScriptedConnection>(1);
    ClientConn other(refusing, {});
    // These settings lack that entry, so the answer is known and the refusal comes without
    // waiting.
    refusing->core.serverSends(3, hex("00 0400"));
    EXPECT_EQ(other.RoundTrip(connect, udp).error().text(), "http3: server didn't enable Extended CONNECT");

    // A stream.
    auto first = other.openRequestStream(platform::Context());
    EXPECT_TRUE(other.RoundTrip(timeout(get())).error().is(platform::ErrDeadlineExceeded));
    // The limit is a total, not an addition: `first` holds the one stream allowed so far, and a
    // limit of 2 makes room for stream 4.
    refusing->core.serverAllowsStreams(2);
    refusing->answer(4, headers({ok}));
    EXPECT_TRUE(other.RoundTrip(get()));

    EXPECT_EQ(client.RoundTrip(get("https://a{b}/")).error().text(), "http3: invalid Host header");
}

TEST(HTTP3Trace, TellsARecorderOfItsFrames) {
    // Writes a line of text from the frame events, as both the trace and its only recorder.
    struct Keeper final : engine::quic::Trace, engine::quic::Recorder {
        std::string events;
        bool SupportsSchemas(std::string_view schema) const override { return schema.ends_with("http3-12"); }
        // Shares no ownership: the pointer refers to the keeper on the stack, which must not be
        // deleted through it and has to outlive the client.
        std::shared_ptr<Recorder> AddProducer() override { return {std::shared_ptr<void>(), this}; }
        void RecordEvent(const engine::quic::TraceEvent& event) override {
            // Called for both kinds of event, of which one is null each time. An entry is '<' for
            // a frame read or '>' for one written, then stream, whole length and payload length,
            // with the first header's value if there is one.
            auto add = [&](auto* frame) {
                if (frame)
                    events += fmt::format("{}{}:{}/{} ", event.Name()[12] == 'p' ? '<' : '>', frame->StreamID,
                                          frame->Raw.Length, frame->Raw.PayloadLength);
                if (auto* headers = frame ? std::get_if<trace::HeadersFrame>(&frame->Frame) : nullptr) {
                    if (!headers->HeaderFields.empty()) events += headers->HeaderFields.at(0).value + " ";
                }
            };
            add(event.as<trace::FrameParsed>());
            add(event.as<trace::FrameCreated>());
        }
        void Close() override { events += "closed"; }
    } keeper;
    auto connection = std::make_shared<ScriptedConnection>();
    connection->core.trace = &keeper;
    {
        // The block ends the client's life before the last checks, since the recorder is closed
        // only when the client goes.
        ClientConn client(connection, {});
        Request post;
        post.url = *platform::http::Url::parse("https://a/");
        post.body = Bytes(100);
        connection->answer(0, headers({ok}) + data("hello") + hex("21 01 00") + headers({}));
        auto response = client.RoundTrip(post);
        std::array<std::uint8_t, 10> buffer;
        while (!response->body->Read(buffer).error) {
        }
        connection->core.serverSends(3, hex("00 0400"), true);
        connection->with([](auto&) {});
        EXPECT_FALSE(keeper.events.ends_with("closed"));
    }
    EXPECT_TRUE(keeper.events.starts_with(">2:8/0 >0:")) << keeper.events;
    // The 100 bytes of body make a frame of 103, because a length above 63 takes two bytes beside
    // the type; "hello" needs one and makes 5 + 2 = 7.
    EXPECT_TRUE(keeper.events.ends_with(" a >0:103/100 <0:5/3 200 <0:7/5 <0:2/1 <0:4/2 <3:2/0 closed"))
        << keeper.events;
}
