/*
 * Sends requests through a KRAPIManager and checks when they wait, where they go, how they end and
 * what their errors say. The fixture prepares the settings; a test adapts them, makes its manager
 * from them and then steers the server through faults, while the log shows what arrived. A
 * replaced token function counts for managers made afterwards, whereas the hosts are shared and
 * can change under a living manager. The last two tests need no server: they check the assembly of
 * the SDK's hosts and the encoding of headers.
 */
#include "KRAPI/KRAPIManager.h"

#include "KRAPI/APIAssembly.h"
#include "KRAPI/ApiTest.h"
#include "KRAPI/Endpoint/Alert.h"
#include "KRAPI/Endpoint/Authorization.h"
#include "KRAPI/Endpoint/Notification.h"
#include "KRAPI/Endpoint/Proposal.h"
#include "KRAPI/Endpoint/Server.h"
#include "KRAPI/KRAPIRequest.h"
#include "KestovaneApiSDK/KVApiHostData.h"
#include "coding/Text.h"
#include "platform/Deployment.h"
#include "platform/Task.h"

#include <filesystem>
#include <gmock/gmock.h>

using namespace kestovane;
using namespace std::chrono_literals;
using platform::Context;
using platform::Result;
using platform::Task;
using testing::HasSubstr;
using testing::StartsWith;
using Kind = KRAPIError::Kind;

namespace {

// Holds settings instead of a finished manager, so that a test can still replace the tokens, the
// transport or the reachability before it makes one.
struct KRAPIManagerTest : ApiTest {
    KRAPIManagerTest() {
        // The members of ApiTest are already built here, so the server runs and its port is known.
        settings.hosts->setCurrent({*http::Url::parse("https://" + host(*server))});
        settings.tokens = [](KRAPIAuthorizationTokenType, const Context&) { return std::string(peer::regularToken); };
    }
    KRAPIManagerSettings settings;
};

// Counts the entries of a folder. In /proc/self/task that is one for each thread, in /proc/self/fd
// one for each open descriptor. The iterator's own descriptor is included in each count and so
// cancels out in a comparison.
std::ptrdiff_t count(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), std::filesystem::directory_iterator());
}

// The tests below rely on this operation asking for a token and on the next one doing without.
const auto withToken = Endpoint::Notification::me();
const auto withoutToken = Endpoint::Server::user();

} // namespace

TEST_F(KRAPIManagerTest, RequestsWaitForTheirTokenAndGoToTheHostOfThatMoment) {
    // The copy in the lambda shares its state with this promise, so resolving it below releases
    // all requests that wait.
    const platform::Promise<std::string> token;
    settings.tokens = [token](KRAPIAuthorizationTokenType, const Context& context) { return token.wait(context); };
    const KRAPIManager api(settings);
    std::vector<Task<std::vector<std::string>>> waiting;
    for (int i = 0; i < 3; ++i)
        waiting.emplace_back("request", [&](const Context& context) { return api.send(withToken, context); });
    EXPECT_TRUE(api.send(withoutToken)); // waits for nobody
    // The one entry is the request without a token. The three others must not have reached the
    // server yet, so this has to be checked before the token is resolved.
    EXPECT_EQ(log.all().size(), 1u);
    token.resolve(std::string(peer::regularToken));
    for (auto& request : waiting) EXPECT_TRUE(request.wait()); // the server checks the token

    // Must be declared before the server that uses it, so that it is destroyed after it.
    const peer::Adjustable<peer::Faults> none;
    const auto other = start(none);
    // The manager still points to this server, so the next request has to fail. That shows that
    // the later success comes from the new host.
    server.reset();
    EXPECT_EQ(api.send(withToken).error().as<KRAPIError>()->kind, Kind::taskFailed);
    // The connection goes to the second server's address, while the request names front.example as
    // its host. Both servers write to the same log, so the last entry shows it.
    settings.hosts->setCurrent({*http::Url::parse("https://" + host(*other)), "front.example"});
    EXPECT_TRUE(api.send(withToken));
    EXPECT_EQ(log.all().back().request.host, "front.example");
}

// Covers the two places where a request can be stuck, waiting for the server's answer and waiting
// for its token, and both ways to cancel it.
TEST_F(KRAPIManagerTest, CancelledRequestsReturnAtOnce) {
    faults.set({.silent = true});
    const KRAPIManager api(settings);
    std::atomic<int> asked = 0;
    // Sleeps far longer than the limits of ten seconds below, so only cancelling can end it in
    // time. Its own error is a plain "no token"; the request must nevertheless report that it was
    // cancelled.
    settings.tokens = [&](KRAPIAuthorizationTokenType, const Context& context) -> Result<std::string> {
        ++asked;
        (void)context.sleep(1h);
        return platform::fail("no token");
    };
    // Made after the tokens were replaced. The manager above keeps the earlier function and so
    // gets as far as the server.
    const KRAPIManager withoutTokens(settings);
    using Send = std::function<Result<>(const Context&)>;
    const Send sends[] = {
        [&](const Context& context) { return api.send(Endpoint::AuthorizationAccount::assign("c"), context); },
        [&](const Context& context) {
            return withoutTokens.send(Endpoint::AuthorizationAccount::assign("c"), context);
        },
    };
    // The first round cancels through the context, the second through the managers. The second
    // also shows that the managers still work after cancelled requests.
    for (bool all : {false, true}) {
        std::vector<Task<>> tasks;
        const Context one;
        std::vector<platform::Promise<>> ended;
        for (const Send& send : sends) {
            const platform::Promise<>& outcome = ended.emplace_back();
            // Captures copies. A later emplace_back can move the elements of ended and leave the
            // reference outcome dangling, while a copied promise or context still shares its state
            // with the original.
            tasks.emplace_back("request", [=](const Context&) { outcome.settle(send(one)); });
        }
        // Both requests must be stuck before anything is cancelled: one has reached the server,
        // and the other is in the token function. Resetting asked, and clearing the log below,
        // makes the second round wait for its own requests.
        ASSERT_TRUE(log.waitFor("/v1/account/authorization/assign", Context().withTimeout(10s)));
        while (!asked.exchange(0)) std::this_thread::yield();
        log.clear();
        if (all) {
            api.cancelAll();
            withoutTokens.cancelAll();
        } else {
            one.cancel();
        }
        for (const auto& outcome : ended) {
            const auto result = outcome.wait(Context().withTimeout(10s));
            ASSERT_FALSE(result);
            ASSERT_TRUE(result.error().as<KRAPIError>()) << result.error().text();
            EXPECT_TRUE(result.error().as<KRAPIError>()->isExplicitlyCancelled());
        }
    }
}

TEST_F(KRAPIManagerTest, AReportHasTheTimeThatALargeOneNeeds) {
    // Takes the place of the network, records the deadline of the request and answers at once, so
    // the test doesn't have to wait for minutes.
    struct Network final : http::RoundTripper {
        platform::Instant deadline;
        Result<http::Response> roundTrip(const http::Request& request) override {
            deadline = request.context.deadline();
            return http::Response{.status = 200};
        }
    };
    const auto network = std::make_shared<Network>();
    settings.transport = network;
    (void)KRAPIManager(settings).send(Endpoint::Proposal::Diagnostics::sendDiagnostics({}));
    // The clock is read after the request, so the time allowed must exceed five minutes by more
    // than the sending took.
    EXPECT_GT(network->deadline, platform::Clock::system().after(5min));
}

TEST_F(KRAPIManagerTest, ARedirectToAnotherHostCarriesNoToken) {
    const peer::Adjustable<peer::Faults> none;
    const auto other = start(none);
    faults.set({.status = 307, .location = "https://" + host(*other) + "/v1/server/user"});
    // Takes the answer as bytes, because the redirect leads to another operation, whose answer
    // wouldn't fit the record of the first.
    const auto answer = KRAPIManager(settings).send(Operation<platform::Bytes>{withToken});
    EXPECT_TRUE(answer) << answer.error().text(); // that operation refuses tokens
}

TEST_F(KRAPIManagerTest, AThousandRequestsLeaveNoMoreThanTen) {
    const KRAPIManager api(settings);
    // Ten tasks send one request after another, so at most ten are under way at a time. send(1)
    // makes 10 requests, send(100) makes 1000. Waiting for the tasks ensures that nothing is being
    // sent while threads and descriptors are counted.
    auto send = [&](int times) {
        std::vector<Task<>> tasks;
        for (int i = 0; i < 10; ++i)
            tasks.emplace_back("requests", [&](const Context&) {
                for (int j = 0; j < times; ++j) EXPECT_TRUE(api.send(withToken));
            });
        for (auto& task : tasks) (void)task.wait();
    };
    faults.set({.delayMilliseconds = 300}); // so that they need as many connections as there may be
    send(1);
    faults.set({});
    // Taken after the first ten requests, so that connections kept for reuse belong to the
    // starting value.
    const auto threads = count("/proc/self/task"), descriptors = count("/proc/self/fd");
    send(100);
    // On a busy machine some of the ten begin so late that they find a connection, and get one of their own only now: a
    // few more mean nothing, one for each request does.
    constexpr int few = 50;
    EXPECT_LT(count("/proc/self/task"), threads + few);
    EXPECT_LT(count("/proc/self/fd"), descriptors + few);
}

TEST_F(KRAPIManagerTest, FailuresNameTheirReasonAndNoSecret) {
    const KRAPIManager api(settings);
    // The text is only the beginning of the message, so the empty one of the last case accepts any
    // message, and there only the kind counts.
    const struct {
        peer::Faults faults;
        Kind kind;
        std::string text;
    } cases[] = {
        {{.status = 401, .body = R"({"error":"SECRET"})"},
         Kind::responseValidationFailed,
         "the API answered with status 401"},
        {{.body = R"({"code":"SECRET"})"},
         Kind::responseSerializationFailed,
         "KRAPILoginWithCodeCredentials: hash is missing"},
        {{.body = R"({"code":["SECRET"]})"},
         Kind::responseSerializationFailed,
         "KRAPILoginWithCodeCredentials: code is of another kind"},
        {{.body = R"({"code":SECRET)"}, Kind::responseSerializationFailed, "the answer can't be read"},
        {{.cutBody = true}, Kind::connectionLost, ""},
    };
    for (const auto& [fault, kind, text] : cases) {
        faults.set(fault);
        const auto code = api.send(Endpoint::AuthorizationAccount::create());
        ASSERT_FALSE(code);
        EXPECT_EQ(code.error().as<KRAPIError>()->kind, kind) << code.error().text();
        EXPECT_THAT(code.error().text(), StartsWith(text));
        // An application chooses its text by the service's reason.
        const bool isRefusal = kind == Kind::responseValidationFailed;
        // Only a refusal keeps the body it came with. After an answer that can't be read or was
        // cut off, the error's body must be empty.
        EXPECT_EQ(platform::textOf(code.error().as<KRAPIError>()->body), isRefusal ? fault.body : "");
    }
    // All fields but load have the right kind, so the error must name just that one, with its
    // place in the list: [0].load.
    faults.set({.body = R"([{"id":"0F3C5A6E-0000-4000-8000-00000000000A","type":"t","countryCode":"DE","country":"c",)"
                        R"("location":"l","connectionName":"n","load":"SECRET","tags":[]}])"});
    EXPECT_EQ(KRAPIRequest::Server::Suggest::unrestricted(
                  api, {KRAPIServerSuggestionParameters::CountrySuggestion::foreign(), {}, {}})
                  .error()
                  .text(),
              "KRAPICluster: [0].load is of another kind");

    // In a header, the line break would end the token's line and begin another one, "X: y". The
    // token must be refused before that, with a message that doesn't repeat it.
    settings.tokens = [](KRAPIAuthorizationTokenType, const Context&) { return std::string("SECRET\r\nX: y"); };
    EXPECT_EQ(KRAPIManager(settings).send(withToken).error().text(), "the token is no JWT");
    settings.tokens = KRAPIManagerSettings().tokens;
    EXPECT_EQ(KRAPIManager(settings).send(withToken).error().text(), "there is no token");
    // The server is running and this operation needs no token, so the failure can only come from
    // the reachability check.
    settings.isReachable = [] { return false; };
    EXPECT_EQ(KRAPIManager(settings).send(withoutToken).error().as<KRAPIError>()->kind, Kind::notConnected);

    // What may stand in a log.
    EXPECT_EQ(Endpoint::Alert::Email::confirmVerificationCode("e/7").description(),
              "POST /v1/identity/email/confirm/[REDACTED]");
    EXPECT_EQ(Endpoint::Authorization::Credentials({"u", "SECRET"}).description(),
              R"(Credentials(username: "u", password: "[REDACTED]")");
}

TEST(APIAssemblyTest, TheHostsOfTheSdkBeginWithTheCurrentOne) {
    Container container;
    container.add<APIHostManager>(Lifetime::container, [](Container&) {
        return std::make_shared<APIHostManager>(APIHost{*http::Url::parse("https://other.example"), {}, true});
    });
    APIAssembly().assemble(container);
    const auto hosts = container.resolve<KVApiHostData>();
    EXPECT_EQ(hosts->host(), "other.example");
    EXPECT_TRUE(hosts->isRestricted());
    // The current host doesn't replace the default one, which remains that of the deployment.
    EXPECT_EQ(hosts->defaultHost, platform::Deployment::current().apiHost);
}

TEST(HeaderTest, EncodedValuesAreTheSameJson) {
    GoogleAnalyticsParameters event;
    event.category = "ä/b";
    const std::vector<Header> headers{Header::kq_lj(event), Header::kq_af(TrackingData())};
    // Only kq-lj is both present and chosen for encoding. The name "none" has no header, so it
    // must not appear in x-encoded-headers.
    const auto plain = Header::headerDictionary(headers),
               encoded = Header::headerDictionary(headers, {"kq-lj", "none"});
    const auto decoded = coding::fromBase64(encoded.get("kq-lj"));
    ASSERT_TRUE(decoded);
    EXPECT_EQ(platform::textOf(*decoded), plain.get("kq-lj"));
    EXPECT_EQ(coding::fromJson<CustomDimensionsHeader>(plain.get("kq-lj"))->customDimensions->category, "ä/b");
    // Letters outside ASCII and slashes are escaped, so the value of the header is plain ASCII
    // even without Base64.
    EXPECT_THAT(plain.get("kq-lj"), HasSubstr(R"("ec":"\u00e4\/b")"));
    EXPECT_EQ(encoded.get("x-encoded-headers"), "kq-lj");
    EXPECT_EQ(encoded.get("kq-af"), "{}");
    EXPECT_FALSE(plain.contains("x-encoded-headers"));
}
