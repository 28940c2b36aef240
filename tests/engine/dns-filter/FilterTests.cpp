/*
 * Checks how the filter gets from a DNS query to an answer for a blocked name. LookUp asks the web
 * service, or the cache, which of the wanted categories a name matches, and ResolveBlocked builds
 * the answer from that match; the fixture joins the two in resolve(), and outcome() turns the
 * result into text. The local server records requests, which shows when the cache was used, and
 * its faults and hook let a test disturb a lookup midway. The event queue and the checks on
 * options are tested without that server.
 */
#include "engine/dns-filter/Filter.h"

#include "peer/dns/WebFilter.h"
#include "platform/Deployment.h"

#include <gmock/gmock.h>

namespace engine::dns_filter {
namespace {

using namespace std::chrono_literals;
using dns::Message;
using platform::Context;
using platform::Result;
using testing::ElementsAre;
using testing::StartsWith;

Message question(const std::string& name, std::uint16_t type = dns::A::typeCode) {
    Message message;
    message.Identifier = 7;
    message.RecursionDesired = true;
    message.Question = {{name, type, 1}};
    return message;
}

class DNSFilterTest : public testing::Test {
protected:
    DNSFilterTest() {
        // The name has bits 0 and 2, and start() asks for bits 1 and 2. 0b101 and 0b110 share
        // 0b100, so the name is blocked.
        server.service.setCategories("bad.example", 0b101);
        start();
    }

    // Makes a new filter from the current options, so a test that changes them must call this
    // again; the new filter starts without credentials and with an empty cache. The path in the
    // URL is there to show that requests go to /blocked instead.
    void start(const std::string& query = "") {
        options.ServerURL = server.url() + "/some/path" + query;
        options.ServerName = server.hostname;
        auto made = NewFilterWithOptions(options);
        ASSERT_TRUE(made) << made.error().text();
        filter = std::move(*made);
        filter->SetCategories(0b110);
    }

    Result<Message> resolve(const Message& request) const {
        // An error of either step means that the query is not blocked, so both come back in the
        // same form.
        const auto matched = filter->LookUp(request);
        return matched ? filter->ResolveBlocked(request, *matched) : platform::fail(matched.error());
    }

    /// What the filter says about a name: the reason to let it pass, or "blocked".
    std::string outcome(const Message& request) const {
        auto answer = resolve(request);
        return answer ? "blocked" : answer.error().text();
    }

    peer::WebFilterServer server;
    FilterOptions options;
    std::unique_ptr<Filter> filter;
};

TEST_F(DNSFilterTest, AsksTheServiceOnceForEachName) {
    // The service's URL brings a query of its own: x must survive, while its name parameter must
    // give way to the name looked up.
    start("?x=1&name=other");
    server.service.setCredentials("user:pass");
    EXPECT_EQ(outcome(question("bad.example")), "got response status code 401");
    EXPECT_TRUE(filter->SetCredentials("none").error().is(ErrInvalidCredentials));
    EXPECT_TRUE(filter->SetCredentials("user:pass"));
    // Case and query type do not matter to the cache: after BAD.example has been looked up,
    // bad.example with another type needs no request.
    EXPECT_EQ(outcome(question("BAD.example")), "blocked");
    EXPECT_EQ(outcome(question("bad.example", 15)), "blocked");
    // A name that is not blocked is remembered too. Its space and ampersand must be escaped, or
    // the ampersand would begin a new parameter.
    EXPECT_EQ(outcome(question("good & new.example")), "not blocked");
    EXPECT_EQ(outcome(question("good & new.example")), "not blocked");

    const auto requests = server.requests.all();
    // The three are the refused lookup, bad.example and the good name.
    ASSERT_EQ(requests.size(), 3u); // a failed one is not remembered
    EXPECT_EQ(requests[0].request.headers.get("WF-Authorization"), "");
    EXPECT_EQ(requests[1].request.url.requestUri(), "/blocked?name=bad.example&x=1");
    EXPECT_EQ(requests[1].request.headers.get("WF-Categories"), "6");
    EXPECT_EQ(requests[1].request.headers.get("WF-Authorization"), "Basic dXNlcjpwYXNz");
    EXPECT_EQ(requests[1].serverName, server.hostname);
    EXPECT_EQ(requests[2].request.url.query, "name=good+%26+new.example&x=1");
}

TEST_F(DNSFilterTest, AnswersByTypeInTheNameOfTheResolver) {
    // The time to live is read from the options when a filter is made, hence the second start().
    options.BlockedEntryTTL = 77;
    start();
    Message request = question("Bad.example", dns::CNAME::typeCode);
    request.NonAuthenticatedDataAcceptable = true;
    // This puts a record into the query's Additional section; the answer must not carry it over.
    request.setOptUDPSize(1232);
    auto answer = resolve(request);
    ASSERT_TRUE(answer) << answer.error().text();
    EXPECT_TRUE(answer->Response && answer->RecursionDesired && answer->NonAuthenticatedDataAcceptable);
    EXPECT_EQ(answer->Identifier, 7);
    EXPECT_EQ(answer->Question.size(), 1u);
    EXPECT_TRUE(answer->Additional.empty());
    EXPECT_EQ(std::get<dns::CNAME>(answer->Answer.at(0)).Name, "localhost");
    // The lookup ignores case, but the answer repeats the name as it was asked.
    EXPECT_EQ(dns::GetHeader(answer->Answer[0]).Name, "Bad.example");
    EXPECT_EQ(dns::GetHeader(answer->Answer[0]).TimeToLive, 77u);

    // ResolveBlockedLocally uses only what the cache holds. The lookup above has left the match
    // there, under a name that differs only in case.
    answer = filter->ResolveBlockedLocally(question("bad.example", dns::AAAA::typeCode));
    EXPECT_EQ(std::get<dns::AAAA>(answer->Answer.at(0)).IPv6.back(), 1);
    // A type without an answer of its own gets the A record.
    answer = filter->ResolveBlockedLocally(question("bad.example", 65));
    EXPECT_EQ(std::get<dns::A>(answer->Answer.at(0)).IPv4, (platform::Bytes{127, 0, 0, 1}));
}

TEST_F(DNSFilterTest, LetsPassWhatItNeedNotAskFor) {
    options.ServerURL = "https://filter.tellun.example:443";
    // Made directly, as start() would put the local server's URL back.
    filter = *NewFilterWithOptions(options);
    Message two = question("a"), chaos = question("a"), none = question("a");
    two.Question.push_back(two.Question[0]);
    chaos.Question[0].Class = 3;
    none.Question.clear();
    // The last name is the service's own host, which passes whatever its case and although the URL
    // adds a port. If it needed a verdict, finding the service could depend on the service.
    const std::pair<Message, platform::Error> cases[] = {{two, ErrInvalidQuestion},
                                                         {none, ErrInvalidQuestion},
                                                         {chaos, ErrInvalidClass},
                                                         {question("Filter.tellun.example"), ErrNotBlocked}};
    for (const auto& [request, error] : cases) {
        auto result = resolve(request);
        EXPECT_TRUE(result.error().is(error)) << result.error().text();
        // These errors concern a single query and leave the filter usable, unlike the one after
        // Close.
        EXPECT_FALSE(result.error().as<FilterError>()->IsCritical());
    }
    EXPECT_TRUE(filter->ResolveBlockedLocally(question("unknown")).error().is(ErrNoLocalData));
    filter->Close();
    // The query with two questions was merely invalid before. That the error is critical now shows
    // that closing is checked before the question.
    EXPECT_TRUE(resolve(two).error().as<FilterError>()->IsCritical());
}

TEST_F(DNSFilterTest, FailedLookupsLetPass) {
    // Any status but 200 counts as a failure, even 201. In the body only matched decides: it must
    // be an unsigned number, here up to 2^64 - 1, while blocked, unknown fields and text after the
    // object are ignored.
    const std::tuple<peer::Faults, const char*> cases[] = {
        {{.status = 201}, "got response status code 201"},
        {{.body = "null"}, "http resp decode: "},
        {{.body = R"({"matched":-1})"}, "http resp decode: "},
        {{.body = R"({"matched":"1"})"}, "http resp decode: "},
        {{.cutBody = true}, "http req send: "},
        {{.body = R"({"blocked":true,"matched":0})"}, "not blocked"},
        {{.body = R"({"matched":18446744073709551615,"x":1} and more)"}, "blocked"},
    };
    int number = 0;
    for (const auto& [fault, text] : cases) {
        server.faults.set(fault);
        // Each case asks for a new name, from "0" to "6", so that no remembered result can answer
        // for the service.
        EXPECT_THAT(outcome(question(std::to_string(number++))), StartsWith(text));
    }
    server.faults.set({.silent = true});
    // The limit is in seconds.
    filter->SetResolverTimeout(1);
    auto late = resolve(question("late"));
    EXPECT_TRUE(late.error().is(platform::ErrDeadlineExceeded)) << late.error().text();
    // A timeout is not a FilterError, so as() gives null here; a caller must check the pointer
    // before asking IsCritical.
    EXPECT_EQ(late.error().as<FilterError>(), nullptr);
}

TEST_F(DNSFilterTest, CredentialsDoNotFollowRedirects) {
    server.hook = [&](auto& response) { response.headers.set("Location", server.url() + "/blocked?name=bad.example"); };
    server.faults.set({.status = 302});
    // Following the redirect would add a second request to the record. With one request, the
    // credentials header can have gone nowhere else.
    EXPECT_EQ(outcome(question("bad.example")), "got response status code 302");
    EXPECT_EQ(server.requests.all().size(), 1u);
}

TEST_F(DNSFilterTest, NewCategoriesHoldAtOnce) {
    EXPECT_EQ(outcome(question("bad.example")), "blocked");
    filter->SetCategories(0b110); // the same: the cache stays
    EXPECT_EQ(outcome(question("bad.example")), "blocked");
    EXPECT_EQ(server.requests.all().size(), 1u);
    // 0b101 and 0b010 share no bit. The remembered match belongs to the old categories and must
    // not be used, so this takes a second request.
    filter->SetCategories(0b010);
    EXPECT_EQ(outcome(question("bad.example")), "not blocked");

    // Changed while the service is being asked: the answer serves that query, and is not remembered.
    filter->InvalidateCache();
    // The hook runs after the request has left with 0b010, so that query passes. The next one must
    // ask again, now with 0b100, which 0b101 contains; the hook then sets the same value, which
    // changes nothing.
    server.hook = [&](auto&) { filter->SetCategories(0b100); };
    EXPECT_EQ(outcome(question("bad.example")), "not blocked");
    EXPECT_EQ(outcome(question("bad.example")), "blocked");
    EXPECT_EQ(server.requests.all().size(), 4u);
}

TEST_F(DNSFilterTest, CloseEndsLookupsAndCredentialsWaitForThem) {
    platform::Promise<> asked, answer;
    // Holds the service's reply until answer is resolved, so the lookup is certain to be running
    // when the credentials change.
    server.hook = [&](auto&) {
        asked.resolve();
        (void)answer.wait();
    };
    platform::Task<> lookup("lookup", [&](const Context&) { EXPECT_EQ(outcome(question("slow")), "not blocked"); });
    (void)asked.wait();
    platform::Task<> credentials("credentials", [&](const Context&) { (void)filter->SetCredentials("a:b"); });
    // Only this wait ends after 20 ms; SetCredentials stays blocked in its task until the lookup
    // is over, as the second wait shows.
    EXPECT_TRUE(credentials.wait(Context().withTimeout(20ms)).error().is(platform::ErrDeadlineExceeded));
    answer.resolve();
    EXPECT_TRUE(credentials.wait(Context().withTimeout(10s)));

    server.faults.set({.silent = true});
    // The record still holds the request for "slow". Without clearing it, waitFor would return at
    // once and Close might come before the silent lookup has begun.
    server.requests.clear();
    platform::Task<> silent(
        "lookup", [&](const Context&) { EXPECT_EQ(outcome(question("silent")), "http req send: context canceled"); });
    EXPECT_TRUE(server.requests.waitFor("/blocked", Context().withTimeout(10s)));
    filter->Close();
    EXPECT_TRUE(silent.wait(Context().withTimeout(10s)));
    // A lookup cut off by Close reports a canceled context; one begun afterwards reports the
    // closed filter.
    EXPECT_TRUE(resolve(question("bad.example")).error().is(ErrFilterClosed));
}

// The callback is held inside its first event while more arrive. With "a" already taken, "b" and
// "c" fill the two places, and the next event is dropped, because Handle must not block its
// caller.
TEST(FilterEventQueueTest, KeepsOrderAndNeverWaits) {
    std::vector<std::string> seen;
    platform::Promise<> first, resume, last;
    FilterEventQueue queue(
        [&](const std::string& domain, std::uint64_t flags) {
            seen.push_back(domain + " " + std::to_string(flags));
            if (seen.size() == 1) {
                first.resolve();
                (void)resume.wait();
            }
            if (seen.size() == 3) last.resolve();
        },
        2);
    // The host used for status checks is not reported: "a" is the first event that the callback
    // sees.
    queue.Handle({platform::Deployment::current().statusCheckHost, 1});
    queue.Handle({"a", 1});
    (void)first.wait();
    for (const char* domain : {"b", "c", "dropped"}) queue.Handle({domain, 2});
    resume.resolve();
    (void)last.wait();
    // The third event has been recorded by now, and an event handed in after Close must not reach
    // the callback, so seen can be read without a lock.
    queue.Close();
    queue.Handle({"late", 3});
    EXPECT_THAT(seen, ElementsAre("a 1", "b 2", "c 2"));
}

TEST(FilterOptionsTest, AreChecked) {
    EXPECT_THAT(NewFilterWithOptions({.ServerURL = "https://a b"}).error().text(), StartsWith("parse url: "));
    EXPECT_EQ(NewFilterWithOptions({.CacheUnusedEntryTTL = -1}).error().text(),
              "cache entry ttl must be greater than zero");
    // Options left out have usable defaults, even the URL.
    EXPECT_TRUE(NewFilterWithOptions({}));
}

} // namespace
} // namespace engine::dns_filter
