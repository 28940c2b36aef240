#include "platform/http/Transport.h"

#include "peer/BuildAuthority.h"
#include "peer/HttpServer.h"
#include "platform/http/Gzip.h"
#include "rig/Network.h"

#include <gmock/gmock.h>
#include <netdb.h>
#include <zlib.h>

using namespace platform;
using namespace platform::http;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

namespace {

std::atomic<bool> lookupsHang = false;

Bytes gzipped(std::string_view text) {
    Bytes compressed(text.size() + 100);
    z_stream stream{};
    deflateInit2(&stream, 9, Z_DEFLATED, 16 + MAX_WBITS, 9, Z_DEFAULT_STRATEGY);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = compressed.data();
    stream.avail_out = static_cast<uInt>(compressed.size());
    deflate(&stream, Z_FINISH);
    compressed.resize(stream.total_out);
    deflateEnd(&stream);
    return compressed;
}

class TransportTest : public testing::Test {
protected:
    static constexpr const char* hostname = "vpn.tellun.example";

    TransportTest() {
        auto started = peer::HttpServer::start(
            {"test", "127.0.0.1", 0, identities, faults, log, [this](const Request& r) { return service(r); }});
        if (started) server = std::move(*started);
        options.tls.serverName = hostname;
        options.tls.onlyTls13 = true;
        options.tls.groups = {"X25519MLKEM768"};
        options.tls.applicationProtocols = {"tellun/1"};
        options.control = [this](const std::string& network, const std::string& address, int) -> Result<> {
            dialled.push_back(network + " " + address);
            return {};
        };
    }

    Request request(std::string path = "/") {
        Request request;
        request.url = *Url::parse("https://127.0.0.1:" + std::to_string(server->port()) + path);
        request.context = Context().withTimeout(10s);
        return request;
    }

    peer::ServerIdentities identities{peer::buildAuthority(), hostname};
    peer::Adjustable<peer::Faults> faults;
    peer::RequestLog log;
    peer::Service service = [](const Request&) { return peer::respond(200, "{}"); };
    std::unique_ptr<peer::HttpServer> server;
    TransportOptions options;
    std::vector<std::string> dialled;
};

} // namespace

// Stands before the system's for the whole program, so that a lookup can be made to hang.
extern "C" int getaddrinfo(const char*, const char*, const addrinfo*, addrinfo**) {
    while (lookupsHang) std::this_thread::sleep_for(1ms);
    return EAI_NONAME;
}

TEST_F(TransportTest, CarriesRequestsAndTellsWhoAnswered) {
    Transport transport(options);
    Request sent = request("/a%20b?x=1");
    sent.method = "POST";
    sent.host = "front.example";
    sent.headers = {{"X-Empty", ""}, {"X-Two", "1"}, {"X-Two", "2"}};
    sent.body = Bytes{'h', 'i'};
    auto response = transport.roundTrip(sent);
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(response->statusLine, "200 OK");
    EXPECT_EQ(response->protocol, "HTTP/1.1");
    EXPECT_EQ(textOf(response->body), "{}");
    EXPECT_EQ(response->tls.serverName, hostname);
    EXPECT_EQ(response->tls.applicationProtocol, "http/1.1");
    EXPECT_EQ(response->tls.peerCertificates.size(), 4u);

    auto received = log.all().at(0);
    EXPECT_EQ(received.request.url.requestUri(), "/a%20b?x=1");
    EXPECT_EQ(received.body(), "hi");
    EXPECT_EQ(received.serverName, hostname);
    EXPECT_THAT(received.offeredProtocols, ElementsAre("h2", "http/1.1", "tellun/1"));
    std::vector<std::string> fields;
    for (const auto& [name, value] : received.request.headers) fields.push_back(name + "=" + value);
    EXPECT_THAT(fields, UnorderedElementsAre("X-Empty=", "X-Two=1", "X-Two=2", "Host=front.example",
                                             "Accept-Encoding=gzip", "Content-Length=2"));
    EXPECT_THAT(dialled, ElementsAre("tcp4 127.0.0.1:" + std::to_string(server->port())));
}

TEST_F(TransportTest, SpeaksHttp2WhereTheServerDoes) {
    auto started =
        peer::HttpServer::start({"h2",
                                 "127.0.0.1",
                                 0,
                                 identities,
                                 faults,
                                 log,
                                 [](const Request&) { return peer::respond(404, std::string(200'000, 'x')); },
                                 {"h2"}});
    ASSERT_TRUE(started);
    server = std::move(*started);
    Transport transport(options);
    Request sent = request("/path");
    sent.host = "front.example";
    sent.body = Bytes{'h', 'i'};
    for (int i = 0; i < 2; ++i) {
        auto response = transport.roundTrip(sent);
        ASSERT_TRUE(response) << response.error().text();
        EXPECT_EQ(response->statusLine, "404 Not Found");
        EXPECT_EQ(response->protocol, "HTTP/2.0");
        EXPECT_EQ(response->body.size(), 200'000u);
        EXPECT_EQ(response->headers.get("PQS-Signature").size(), 6172u);
        EXPECT_EQ(response->tls.peerCertificates.size(), 4u);
    }
    EXPECT_EQ(dialled.size(), 1u);
    auto received = log.all().at(0);
    EXPECT_EQ(received.request.host, "front.example");
    EXPECT_EQ(received.body(), "hi");
}

TEST_F(TransportTest, KeepsConnectionsUntilToldToCloseThem) {
    Transport transport(options);
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(transport.roundTrip(request()));
    EXPECT_EQ(dialled.size(), 1u);
    transport.closeIdleConnections();
    Request last = request();
    last.close = true;
    ASSERT_TRUE(transport.roundTrip(last));
    auto fresh = transport.roundTrip(request());
    ASSERT_TRUE(fresh);
    EXPECT_EQ(dialled.size(), 3u);
    EXPECT_EQ(fresh->tls.peerCertificates.size(), 4u);
}

TEST_F(TransportTest, FailuresSayWhatFailed) {
    using F = peer::Faults;
    struct {
        const char* what;
        void (*break_)(F&);
        const char* text;
        bool inBody;
    } cases[] = {
        {"classical", [](F& f) { f.classicalOnly = true; }, "alert handshake failure", false},
        {"cut", [](F& f) { f.length = 1000, f.cutBody = true; }, "SSL_read", true},
        {"long", [](F& f) { f.length = (1 << 20) + 1; }, "response body is longer than 1048576 bytes", true},
        {"not gzip", [](F& f) { f.contentEncoding = "gzip"; }, "gzip: incorrect header check", true},
        {"silent", [](F& f) { f.silent = true; }, "context deadline exceeded", false},
        {"silent handshake", [](F& f) { f.silentHandshake = true; }, "context deadline exceeded", false},
    };
    Transport transport(options);
    for (const auto& c : cases) {
        F broken;
        c.break_(broken);
        faults.set(broken);
        Request sent = request();
        sent.context = Context().withTimeout(c.text == std::string_view("context deadline exceeded") ? 50ms : 10s);
        auto response = transport.roundTrip(sent);
        ASSERT_FALSE(response) << c.what;
        EXPECT_THAT(response.error().text(), HasSubstr(c.text)) << c.what;
        EXPECT_EQ(response.error().as<BodyFailure>() != nullptr, c.inBody) << c.what;
    }
    faults.set({});
    EXPECT_TRUE(transport.roundTrip(request()));

    options.tls.serverName = "other.example";
    EXPECT_THAT(Transport(options).roundTrip(request()).error().text(), HasSubstr("certificate"));
    options.control = [](const auto&, const auto&, int) -> Result<> { return fail("not today"); };
    EXPECT_EQ(Transport(options).roundTrip(request()).error().text(), "not today");
}

TEST_F(TransportTest, CancellingEndsARequestAtOnceWhateverItWaitsFor) {
    Transport transport(options);
    auto cancelsAtOnce = [&](Request sent) {
        for (int attempt = 0; attempt < 5; ++attempt) { // a busy machine may be slow once
            sent.context = Context();
            Task<Response> task("request", [&](const Context&) { return transport.roundTrip(sent); });
            EXPECT_FALSE(task.promise().wait(Context().withTimeout(100ms))); // it reached its wait
            auto start = std::chrono::steady_clock::now();
            sent.context.cancel();
            EXPECT_EQ(task.wait().error().text(), "context canceled");
            if (std::chrono::steady_clock::now() - start < 100ms) return true;
        }
        return false;
    };
    faults.set({.silent = true});
    EXPECT_TRUE(cancelsAtOnce(request()));
    faults.set({.silentHandshake = true});
    EXPECT_TRUE(cancelsAtOnce(request()));

    lookupsHang = true;
    Request byName = request();
    byName.url.host = "slow.example:1";
    EXPECT_TRUE(cancelsAtOnce(byName));
    lookupsHang = false;
}

TEST_F(TransportTest, NothingWaitsForAConnectionOfAnotherNetwork) {
    RIG_OR_SKIP();
    const rig::Host client, host;
    rig::connect(client, "eth0", "10.1.0.2/24", host, "eth0", "10.1.0.1/24");
    server = host.run([&] {
        return std::move(*peer::HttpServer::start(
            {"test", "10.1.0.1", 0, identities, faults, log, [this](const Request& r) { return service(r); }}));
    });
    const auto moveTo = [&](const std::string& address) {
        client.ip("addr flush dev eth0");
        client.ip("addr add " + address + " dev eth0");
    };
    options.control = nullptr;
    Transport transport(options);
    const auto send = [&] {
        Request sent = request();
        sent.url.host = "10.1.0.1:" + std::to_string(server->port());
        return client.run([&]() -> Result<Response> { return transport.roundTrip(sent); });
    };
    ASSERT_TRUE(send());
    moveTo("10.1.0.3/24");
    EXPECT_TRUE(send());

    faults.set({.silent = true});
    log.clear();
    Task<Response> underWay("request", [&](const Context&) { return send(); });
    ASSERT_TRUE(log.waitFor("/", Context().withTimeout(10s)));
    moveTo("10.1.0.4/24");
    EXPECT_TRUE(underWay.wait().error().is(posixError(ENETRESET)));

    client.shell("nft add table ip t; nft 'add chain ip t out { type filter hook output priority 0; }'; "
                 "nft add rule ip t out tcp flags syn drop");
    transport.closeIdleConnections();
    Task<Response> connecting("request", [&](const Context&) { return send(); });
    std::this_thread::sleep_for(100ms);
    moveTo("10.1.0.5/24");
    EXPECT_TRUE(connecting.wait().error().is(posixError(ENETRESET)));
}

TEST_F(TransportTest, LimitsItsConnections) {
    options.maxConnections = 1;
    Transport transport(options);
    faults.set({.silent = true});
    Task<Response> first("request", [&](const Context& context) {
        Request sent = request();
        sent.context = context;
        return transport.roundTrip(sent);
    });
    ASSERT_TRUE(log.waitFor("/", Context().withTimeout(10s)));
    faults.set({});
    Request second = request();
    second.context = Context().withTimeout(20ms);
    EXPECT_EQ(transport.roundTrip(second).error().text(), "context deadline exceeded");
    first.cancel();
    EXPECT_TRUE(transport.roundTrip(request()));
}

TEST_F(TransportTest, DecompressesWhatItAskedFor) {
    const std::string text(100'000, 'x');
    service = [&](const Request&) {
        Response response = peer::respond(200);
        response.body = gzipped(text);
        response.headers.set("Content-Encoding", "gzip");
        return response;
    };
    Transport transport(options);
    auto response = transport.roundTrip(request());
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(textOf(response->body), text);
    EXPECT_FALSE(response->headers.contains("Content-Encoding"));

    Request small = request();
    small.maxBodySize = 99'999;
    EXPECT_EQ(transport.roundTrip(small).error().text(), "response body is longer than 99999 bytes");
    Request own = request();
    own.headers.set("Accept-Encoding", "gzip");
    EXPECT_EQ(transport.roundTrip(own)->body, gzipped(text));
    own.decode = true;
    response = transport.roundTrip(own);
    EXPECT_EQ(textOf(response->body), text);
    EXPECT_FALSE(response->headers.contains("Content-Encoding"));

    Bytes cut = gzipped(text);
    cut.resize(cut.size() / 2);
    EXPECT_EQ(gunzip(cut, 1 << 20).error().text(), "gzip: unexpected end of data");
}
