#include "KestovaneApiSDK/KVApiClient.h"

#include "KRAPI/ApiTest.h"
#include "KestovaneApiSDK/KVRequestAdaptors.h"
#include "platform/http/Transport.h"

using namespace kestovane;
using namespace std::chrono_literals;
using platform::Context;
using platform::Promise;
using platform::Result;

namespace {

struct UserAgent final : UserAgentFactoryProtocol {
    std::string createApiClientUserAgent() const override { return "agent/1"; }
};

struct Logger final : KVLoggerProtocol {
    std::vector<std::string> lines;
    void log(const std::string& message, const std::string&, const std::string&, int) override {
        lines.push_back(message);
    }
};

struct KVApiClientTest : ApiTest {
    std::shared_ptr<KVApiHostData> hosts =
        std::make_shared<KVApiHostData>(host(*server), host(*server), host(*server), host(*server));
    std::shared_ptr<Logger> logger = std::make_shared<Logger>();
    std::shared_ptr<KVApiClient> client = KVApiClientFactory::createKVApiClient(
        std::make_shared<UserAgent>(), {}, {}, {}, hosts,
        std::make_shared<platform::http::Transport>(platform::http::TransportOptions()), logger);

    template <class T>
    static Result<T> wait(const Promise<T>& promise) {
        return promise.wait(Context().withTimeout(10s));
    }
    template <class T>
    static std::string json(const Promise<T>& promise) {
        const auto answer = wait(promise);
        return answer ? coding::toJson(*answer) : answer.error().text();
    }
};

std::string text(const Result<KVApiClient::Body>& body) {
    return body && *body ? std::string(platform::textOf(**body)) : "none";
}

} // namespace

TEST_F(KVApiClientTest, EveryCallIsAskedAndAnsweredAsTheServerKnowsIt) {
    const auto expectAnswered = [&](const std::string& answer) {
        const auto received = log.all().back().request;
        const auto operation = peer::findApiOperation(received);
        EXPECT_EQ(answer, operation ? (*operation)->answer : operation.error().text());
    };
    expectAnswered(json(client->getAllLocations({"de"})));
    expectAnswered(json(client->getSkyvalineLocation({"de", {}, "x"})));
    expectAnswered(json(client->getExternalAuthenticationState(ExternalAuthenticationType::apple, {"a&b", {}, "c"})));
    const auto either = wait(client->getExternalAuthenticationTokens(ExternalAuthenticationType::google,
                                                                     {"v", "c", "s", {}, {}}, {{"x-device-id", "d"}}));
    ASSERT_TRUE(either && either->second);
    expectAnswered(coding::toJson(*either->second));
    expectAnswered(json(client->postExternalAuthenticationSignup({"r"}, {{"x-device-id", "d"}})));
    KVVPNSessionStats stats;
    stats.sessionId = "s";
    stats.dynamicIpEventCount = 3;
    EXPECT_TRUE(wait(client->postVpnSessionStats(stats)));

    const auto parameters = *coding::parse(R"({"b":true,"c":{"d":"x y"},"a":[1,2]})");
    EXPECT_EQ(text(wait(client->get("/any", parameters))), "text");
    EXPECT_EQ(text(wait(client->post("/any", coding::Json::object()))), "text");
    EXPECT_EQ(text(wait(client->put("/any", coding::Json{{"a", 1}}))), "text");
    EXPECT_EQ(text(wait(client->put("/any", {'{', '"', 'a', '"', ':', '1', '}'}, "application/json;x=y"))), "text");
    EXPECT_EQ(log.all().back().request.headers.get("Content-Type"), "application/json;x=y");
    EXPECT_EQ(log.all().back().request.headers.get("User-Agent"), "agent/1");

    client.reset();
    EXPECT_EQ(logger->lines.at(4), "Request to \"/v1/challenge/apple\""); // no code of the query
}

TEST_F(KVApiClientTest, EveryFailureIsAnErrorRecord) {
    const struct {
        peer::Faults faults;
        std::string error;
    } cases[] = {
        {{.status = 401, .body = R"({"error":"x"})"},
         R"({"error":"x","statusCode":401,"data":"eyJlcnJvciI6IngifQ=="})"},
        {{.status = 500, .body = R"({"statusCode":200,"data":""})"}, R"({"statusCode":500,"data":""})"},
        {{.status = 403, .body = R"({"data":"?"})"}, R"({"error":"unknown","statusCode":403})"},
        {{.status = 404, .body = ""}, R"({"error":"unknown","statusCode":404})"},
        {{.status = 300, .body = "[]"}, R"({"error":"unknown","statusCode":300})"},
        {{.body = ""}, R"({"error":"unknown"})"},
        {{.body = R"({"a":1})"}, R"({"data":"eyJhIjoxfQ=="})"},
        {{.cutBody = true}, R"({"error":"no_internet","description":"No internet connection"})"},
    };
    for (const auto& [fault, error] : cases) {
        faults.set(fault);
        const auto answer = wait(client->getAllLocations({"de"}));
        ASSERT_FALSE(answer);
        EXPECT_EQ(coding::toJson(*answer.error().as<KVApiError>()), error);
    }
    EXPECT_TRUE(wait(client->getAllLocations({})).error().as<platform::http::ClientError>()); // the cause
    // An empty answer is one, too, for those who want no record.
    faults.set({.body = ""});
    EXPECT_EQ(wait(client->post("/any", coding::Json::object())).value(), std::nullopt);
    faults.set({.status = 204, .body = ""});
    EXPECT_EQ(wait(client->post("/any", coding::Json::object())).value(), platform::Bytes());

    // A header's value can't bring in another header.
    log.clear();
    EXPECT_FALSE(wait(client->postExternalAuthenticationSignup({"r"}, {{"x-device-id", "d\r\nX-More: y"}})));
    EXPECT_TRUE(log.all().empty());

    faults.set({.silent = true});
    log.clear();
    const auto pending = client->getAllLocations({});
    ASSERT_TRUE(log.waitFor("/v4/server/clusters/all", Context().withTimeout(10s)));
    client->cancelAllOperations();
    EXPECT_EQ(wait(pending).error().as<KVApiError>()->error, "cancelled");
}

TEST(KVRequestHostAdaptorTest, SomePathsHaveAHostOfTheirOwn) {
    const auto hosts = std::make_shared<KVApiHostData>("old", "default", "stats", "routes");
    const KVRequestHostAdaptor adaptor{hosts};
    const auto adapted = [&](const std::string& path) {
        platform::http::Request request = *KVApiEndpoint::get(path, {}).asURLRequest();
        return adaptor.adapt(request) ? request.url.text() : "refused";
    };
    EXPECT_EQ(adapted("v1/server"), "https://old/v1/server"); // not the host "oldv1"
    EXPECT_EQ(adapted("/Å b/100%/a%2Fb"), "https://old/%C3%85%20b/100%25/a%2Fb");
    EXPECT_EQ(adapted("/v1/server?a=b"), "https://old/v1/server?a=b");
    hosts->setHost("current:8443");
    EXPECT_EQ(adapted("/v1/server"), "https://current:8443/v1/server");
    EXPECT_EQ(adapted("/v1/challenge/apple"), "https://default/v1/challenge/apple");
    EXPECT_EQ(adapted("/v1/challenges"), "https://current:8443/v1/challenges");
    EXPECT_EQ(adapted("/v2/oauth/signup"), "https://default/v2/oauth/signup");
    EXPECT_EQ(adapted("/vpnstats2"), "https://stats/vpnstats2");
    EXPECT_EQ(adapted("/sorvendal/v1/best"), "https://routes/sorvendal/v1/best");
    for (const char* host : {"", "a b", "user@evil.example", "a/b"}) {
        hosts->setHost(host);
        EXPECT_EQ(adapted("/v1/server"), "refused") << host;
    }
}
