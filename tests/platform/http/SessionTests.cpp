#include "platform/http/Session.h"

#include <curl/curl.h>
#include <gmock/gmock.h>

using namespace platform;
using namespace platform::http;
using Kind = ClientError::Kind;

namespace {

struct Scripted final : RoundTripper {
    std::vector<Result<Response>> answers; // the last one again and again
    std::vector<Request> requests;

    explicit Scripted(std::vector<Result<Response>> answers) : answers(std::move(answers)) {}
    Result<Response> roundTrip(const Request& request) override {
        requests.push_back(request);
        return answers[std::min(requests.size(), answers.size()) - 1];
    }
};

Response redirect(int status, std::string location) {
    Response response;
    response.status = status;
    response.headers.set("Location", std::move(location));
    return response;
}

Request request(std::string method, bool hasBody) {
    Request request{.method = std::move(method), .url = *Url::parse("https://a.example/b/c")};
    request.headers = {{"Authorization", "Bearer t"}, {"Content-Type", "text/plain"}};
    if (hasBody) request.body = Bytes{'x'};
    return request;
}

std::string describe(const Request& request) {
    return request.method + " " + request.url.text() + (request.headers.contains("Authorization") ? " token" : "") +
           (request.body ? " body" : "");
}

} // namespace

TEST(SessionTest, RedirectsCarryNothingToOtherHostsAndStayEncrypted) {
    const struct {
        std::string method;
        bool hasBody;
        int status;
        std::string location, last; // request
    } cases[] = {
        {"GET", false, 301, "/d?e=f", "GET https://a.example/d?e=f token"},
        {"GET", false, 308, "../d", "GET https://a.example/d token"},
        {"POST", true, 302, "d", "GET https://a.example/b/d token"},
        {"POST", true, 307, "d", "POST https://a.example/b/d token body"},
        {"PUT", true, 303, "d", "GET https://a.example/b/d token"},
        {"GET", false, 302, "https://evil.example/d", "GET https://evil.example/d"},
        {"GET", false, 302, "//a.example:444/d", "GET https://a.example:444/d"},
        {"POST", true, 302, "https://evil.example/d", "GET https://evil.example/d"},
        // Not followed
        {"POST", true, 307, "https://evil.example/d", "POST https://a.example/b/c token body"},
        {"GET", false, 302, "http://a.example/d", "GET https://a.example/b/c token"},
        {"GET", false, 302, "", "GET https://a.example/b/c token"},
        {"GET", false, 304, "d", "GET https://a.example/b/c token"},
    };
    for (const auto& [method, hasBody, status, location, last] : cases) {
        auto transport = std::make_shared<Scripted>(
            std::vector<Result<Response>>{redirect(status, location), Response{.status = 200}});
        auto response = Session({.transport = transport}).send(request(method, hasBody));
        EXPECT_EQ(describe(transport->requests.back()), last) << location;
        EXPECT_EQ(response->status, transport->requests.size() == 1 ? status : 200);
    }
    auto endless = std::make_shared<Scripted>(std::vector<Result<Response>>{redirect(302, "d")});
    EXPECT_EQ(Session({.transport = endless}).send(request("GET", false))->status, 302);
    EXPECT_EQ(endless->requests.size(), 11u);
}

TEST(SessionTest, FailuresSayWhatKindTheyAre) {
    const struct {
        Error error;
        Kind kind;
    } cases[] = {
        {Error("posix", ENETUNREACH, ""), Kind::notConnected},
        {Error("posix", ENETRESET, ""), Kind::connectionLost},
        {Error("posix", ECONNREFUSED, ""), Kind::taskFailed},
        {bodyFailure(Error("curl", CURLE_RECV_ERROR, "")), Kind::connectionLost},
        {Error("curl", CURLE_PEER_FAILED_VERIFICATION, ""), Kind::taskFailed},
        {ErrDeadlineExceeded, Kind::taskFailed},
    };
    for (const auto& [error, kind] : cases) {
        auto transport = std::make_shared<Scripted>(std::vector<Result<Response>>{fail(error)});
        auto response = Session({.transport = transport}).send(request("GET", false));
        ASSERT_FALSE(response);
        EXPECT_EQ(response.error().as<ClientError>()->kind, kind) << error.text() << error.code();
        EXPECT_TRUE(response.error().is(error));
    }
    // Cancellations are all the same, as are answers with one status. Nothing else is.
    EXPECT_EQ(ClientError{Kind::explicitlyCancelled}, ClientError{Kind::explicitlyCancelled});
    EXPECT_NE(ClientError{Kind::taskFailed}, ClientError{Kind::taskFailed});
    EXPECT_EQ((ClientError{Kind::responseValidationFailed, 404}), (ClientError{Kind::responseValidationFailed, 404}));
    EXPECT_NE((ClientError{Kind::responseValidationFailed, 404}), (ClientError{Kind::responseValidationFailed, 500}));
}

TEST(SessionTest, EveryAttemptIsAdaptedAnewUntilNobodyWantsAnother) {
    auto transport = std::make_shared<Scripted>(
        std::vector<Result<Response>>{fail("first"), fail("second"), Response{.status = 204}});
    int adapted = 0;
    SessionSettings settings{
        .transport = transport,
        .defaultHeaders = {{"A", "default"}, {"B", "default"}},
        .adapters = {[&](Request& request) -> Result<> {
                         request.headers.set("A", std::to_string(++adapted));
                         return {};
                     },
                     [](Request& request) -> Result<> {
                         request.headers.set("A", request.headers.get("A") + "!");
                         return {};
                     }},
        .retriers = {[](const Request&, const Error&, int) { return std::optional<Duration>(); },
                     [](const Request&, const Error&, int attempts) {
                         return attempts < 3 ? std::optional(Duration(1)) : std::nullopt;
                     }},
    };
    EXPECT_EQ(Session(settings).send(request("GET", false))->status, 204);
    EXPECT_EQ(transport->requests.size(), 3u);
    EXPECT_EQ(transport->requests.back().headers.get("A"), "3!");
    EXPECT_EQ(transport->requests.back().headers.get("B"), "default");
    EXPECT_LE(transport->requests.back().context.deadline(), Clock::system().after(std::chrono::minutes(1)));

    settings.transport = transport = std::make_shared<Scripted>(std::vector<Result<Response>>{fail("always")});
    EXPECT_EQ(Session(settings).send(request("GET", false)).error().text(), "always");
    EXPECT_EQ(transport->requests.size(), 3u);
}

TEST(SessionTest, ASilentHostLeavesTimeForAnother) {
    struct Network final : RoundTripper {
        Result<Response> roundTrip(const Request& request) override {
            if (request.url.host != "silent.example") return Response{.status = 200};
            request.context.sleep(std::chrono::hours(1));
            return fail(*request.context.error());
        }
    };
    std::string host = "silent.example";
    const Session session({
        .transport = std::make_shared<Network>(),
        .adapters = {[&](Request& request) -> Result<> {
            request.url.host = host;
            return {};
        }},
        .retriers = {[&](const Request&, const Error& error, int) {
            EXPECT_TRUE(error.is(ErrDeadlineExceeded));
            host = "other.example";
            return std::optional(Duration(0));
        }},
        .timeout = std::chrono::milliseconds(1),
    });
    EXPECT_EQ(session.send(request("GET", false))->status, 200);
}

TEST(SessionTest, AThreadThatTheSystemRefusesIsAFailureLikeOthers) {
    pthread_attr_t usual, endless;
    ASSERT_EQ(::pthread_getattr_default_np(&usual), 0);
    ASSERT_EQ(::pthread_getattr_default_np(&endless), 0);
    ::pthread_attr_setstacksize(&endless, std::size_t(1) << 47); // more than a process can have
    ASSERT_EQ(::pthread_setattr_default_np(&endless), 0);
    const auto transport = std::make_shared<Scripted>(std::vector<Result<Response>>{Response{.status = 200}});
    Promise<Response> response;
    EXPECT_NO_THROW(response = Session({.transport = transport}).start(request("GET", false)));
    ::pthread_setattr_default_np(&usual);
    ASSERT_TRUE(response.isSettled());
    EXPECT_EQ(response.wait().error().as<ClientError>()->kind, Kind::taskFailed);
}
