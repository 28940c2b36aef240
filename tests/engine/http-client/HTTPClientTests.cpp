#include "engine/http-client/HTTPClient.h"

#include "engine/http-client/request_options/HeadersOption.h"
#include "engine/http-client/request_options/RequestOption.h"
#include "engine/http-encoding/Encoding.h"
#include "peer/BuildAuthority.h"
#include "peer/Http3Server.h"
#include "rig/Network.h"

#include <gmock/gmock.h>

using namespace engine::http_client;
using namespace std::chrono_literals;
using peer::CertificateFault;
using peer::Faults;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class HTTPClientTest : public testing::Test {
protected:
    HTTPClientTest() {
        auto started = peer::HttpServer::start({"test", "127.0.0.1", 0, identities, faults, log,
                                                [](const auto&) { return peer::respond(200, R"({"a":1})"); }});
        if (started) server = std::move(*started);
        client.BaseURL = "https://127.0.0.1:" + std::to_string(server->port()) + "/api";
        client.ServerName = "vpn.tellun.example";
        client.PQSOnly = true;
        client.PQSRootCert = peer::buildAuthority().pinnedRoot.pem();
        client.NextProtos = {"tellun/1"};
    }

    Result<http::Response> send(platform::Duration timeout = 10s) {
        return client.SendRequestWithContext(Context().withTimeout(timeout), "POST", "/a b", {{"b", "2"}, {"a", "1"}},
                                             {'x'}, {std::make_shared<RequestOption>("front.example", true)});
    }

    /// In place of an earlier one.
    void startHTTP3Server() {
        quic = std::move(*peer::startHttp3Server({"quic", "127.0.0.1", 0, identities, faults, log,
                                                  [](const auto&) { return peer::respond(200, R"({"a":1})"); }}));
        client.BaseURL = "https://127.0.0.1:" + std::to_string(ntohs(quic->address().sin_port));
    }

    peer::ServerIdentities identities{peer::buildAuthority(), "vpn.tellun.example"};
    peer::Adjustable<Faults> faults;
    peer::RequestLog log;
    std::unique_ptr<peer::HttpServer> server;
    std::unique_ptr<peer::QuicServer> quic;
    HTTPClient client;
};

struct Backwards : engine::http_encoding::Encoding {
    platform::Bytes Compress(platform::ByteView plain) const override { return {plain.rbegin(), plain.rend()}; }
    Result<> Decompress(http::Response& response) const override {
        std::ranges::reverse(response.body);
        return {};
    }
};

} // namespace

TEST_F(HTTPClientTest, SendsRequestsThroughItsOptions) {
    client.AuthHeaders = {{"X-Auth", "secret"}};
    ASSERT_TRUE(client.Construct());
    auto response = send();
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(platform::textOf(response->body), R"({"a":1})");

    auto request = log.all().at(0).request;
    EXPECT_EQ(request.url.requestUri(), "/a%20b?a=1&b=2");
    EXPECT_EQ(request.host, "front.example");
    EXPECT_TRUE(request.close);
    EXPECT_EQ(request.headers.get("Content-Type"), "application/json");
    EXPECT_EQ(request.headers.get("X-Auth"), "secret");
    EXPECT_EQ(request.headers.get("PQS-Hash").size(), 44u);
}

TEST_F(HTTPClientTest, AcceptsOnlyProperlySignedResponses) {
    struct {
        void (*spoil)(Faults&);
        testing::Matcher<std::string> error;
    } cases[] = {
        {[](Faults& f) { f.classicalOnly = true; }, HasSubstr("handshake failure")},
        {[](Faults& f) { f.withoutHash = true; }, "pqs verify: missing PQS-Hash response header"},
        {[](Faults& f) { f.unpaddedHash = true; }, "pqs verify: decode hash header: malformed Base64"},
        {[](Faults& f) { f.alteredBody = true; }, "pqs verify: response hash mismatch"},
        {[](Faults& f) { f.certificates = CertificateFault::onlyLeaf; },
         "pqs verify: need at least 2 ml-dsa certs, got 1"},
        {[](Faults& f) { f.certificates = CertificateFault::otherName; },
         "pqs verify: build cert chain: no matching chain found for provided subject"},
        {[](Faults& f) { f.certificates = CertificateFault::otherLetterCase; },
         "pqs verify: build cert chain: no matching chain found for provided subject"},
        {[](Faults& f) { f.certificates = CertificateFault::unlinked; }, "pqs verify: cert chain too short (1)"},
        {[](Faults& f) { f.certificates = CertificateFault::expiredIntermediate; },
         "pqs verify: chain verification failed: certificate validty period is over"},
        {[](Faults& f) { f.certificates = CertificateFault::foreignRoot; },
         "pqs verify: chain verification failed: mldsa signature not valid"},
        {[](Faults& f) { f.certificates = CertificateFault::leafAsIssuer; },
         "pqs verify: chain verification failed: issuing certificate is not a certificate authority"},
        {[](Faults& f) { f.withoutSignature = true; }, "pqs verify: missing PQS-Signature header"},
        {[](Faults& f) { f.wrongSignature = true; },
         "pqs verify: signature verification failed: mldsa signature not valid"},
        {[](Faults& f) { f.cutBody = true; }, StartsWith("pqs verify: read response body: ")},
        {[](Faults& f) { f.length = (1 << 20) + 1; },
         "pqs verify: read response body: response body is longer than 1048576 bytes"},
        {[](Faults& f) { f.contentEncoding = "br"; }, "encoding: unsupported encoding 'br'"},
    };
    ASSERT_TRUE(client.Construct());
    for (const auto& c : cases) {
        Faults broken;
        c.spoil(broken);
        faults.set(broken);
        auto response = send();
        EXPECT_THAT(response ? "accepted" : response.error().text(), c.error);
        // A server that proves nothing must not learn what is asked of it.
        const bool isProven = !broken.classicalOnly && broken.certificates == CertificateFault::none;
        EXPECT_EQ(log.all().size(), isProven ? 1u : 0u);
        log.clear();
    }
    for (CertificateFault harmless : {CertificateFault::none, CertificateFault::expiredTwins}) {
        faults.set({.certificates = harmless});
        EXPECT_TRUE(send());
    }
}

TEST_F(HTTPClientTest, WorksTheSameOverHTTP3) {
    startHTTP3Server();
    client.EnableHTTP3 = true;
    int sockets = 0;
    ASSERT_TRUE(client.Construct());
    client.control = [&](auto&, auto&, int) {
        ++sockets;
        return Result<>();
    };
    auto response = send();
    ASSERT_TRUE(response) << response.error().text();
    EXPECT_EQ(platform::textOf(response->body), R"({"a":1})");
    EXPECT_EQ(log.all().at(0).request.host, "front.example");
    EXPECT_EQ(log.all().at(0).serverName, "vpn.tellun.example");

    faults.set({.cutBody = true});
    EXPECT_EQ(send().error().text(), "pqs verify: read response body: unexpected EOF");
    faults.set({.wrongSignature = true});
    EXPECT_EQ(send().error().text(), "pqs verify: signature verification failed: mldsa signature not valid");
    faults.set({.silent = true});
    EXPECT_TRUE(send(50ms).error().is(platform::ErrDeadlineExceeded));
    EXPECT_EQ(sockets, 1);

    faults.set({.certificates = CertificateFault::foreignRoot});
    startHTTP3Server(); // ends the old one, which may only now note the last request
    log.clear();
    EXPECT_EQ(send().error().text(), "pqs verify: chain verification failed: mldsa signature not valid");
    EXPECT_TRUE(log.all().empty());
}

TEST_F(HTTPClientTest, HTTP3GetsThroughASmallLink) {
    RIG_OR_SKIP();
    const rig::Host host;
    host.ip("link set lo mtu 1280");
    host.run([&] {
        startHTTP3Server();
        client.EnableHTTP3 = true;
        ASSERT_TRUE(client.Construct());
        auto response = send();
        EXPECT_TRUE(response) << response.error().text();
    });
}

TEST_F(HTTPClientTest, EndsWithItsTimeout) {
    client.Timeout = 1;
    ASSERT_TRUE(client.Construct());
    Faults silent;
    silent.silent = true;
    faults.set(silent);
    auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(send().error().text(), "context deadline exceeded");
    EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
}

TEST_F(HTTPClientTest, UndoesRegisteredEncodingsInTheirOrder) {
    http::Response response;
    response.headers.set("Content-Encoding", "backwards,,backwards,backwards");
    response.body = {1, 2, 3};
    engine::http_encoding::registerEncoding("backwards", std::make_shared<Backwards>());
    ASSERT_TRUE(engine::http_encoding::Decompress(response));
    EXPECT_EQ(response.body, (platform::Bytes{3, 2, 1}));
    response.headers.set("Content-Encoding", "backwards, backwards");
    EXPECT_EQ(engine::http_encoding::Decompress(response).error().text(),
              "encoding: unsupported encoding ' backwards'");
}

TEST_F(HTTPClientTest, RefusesSettingsThatCannotWork) {
    client.PQSRootCert = "";
    EXPECT_EQ(client.Construct().error().text(), "load pqs root cert: no PEM block found");
    client.EnableHTTP3 = true;
    client.ForwardSocket = "/tmp/socket";
    EXPECT_EQ(client.Construct().error().text(),
              "http3: incompatible with ForwardSocket (Unix socket has no QUIC transport)");
}

TEST(FormatURLTest, ReplacesThePathOfTheBase) {
    EXPECT_EQ(formatURL("https://a/api?x=1", "/connect", {{"b", "2"}})->text(), "https://a/connect?b=2&x=1");
    EXPECT_EQ(formatURL("", "https://a/whole?x=1", {})->text(), "https://a/whole?x=1");
    EXPECT_FALSE(formatURL("https://a:port", "/", {}));
}
