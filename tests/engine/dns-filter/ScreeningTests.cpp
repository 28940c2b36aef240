/*
 * Checks how long queries are held while the web service decides on their names. screen() returns
 * a verdict at once if it can; otherwise it returns nothing and the verdict comes later through a
 * callback, which the fixture feeds into the channel late. verdictOn() follows both paths and
 * tells them apart in its text. By delaying or silencing the service the tests show that queries
 * wait for a limited time, then pass, and that blocking resumes once the service answers again.
 */
#include "engine/dns-filter/Screening.h"

#include "peer/dns/WebFilter.h"

#include <gtest/gtest.h>

namespace engine::dns_filter {
namespace {

using namespace std::chrono_literals;
using platform::Context;

class ScreeningTest : public testing::Test {
protected:
    ScreeningTest() {
        server.service.setCategories("bad.example", 1);
        filter->SetCategories(1);
    }

    static Query query(const std::string& name, std::uint16_t type = dns::A::typeCode) {
        Query query;
        query.message.Question = {{name, type, 1}};
        return query;
    }

    /// "blocked" or "passes"; with "late: " before it when the query had to wait.
    std::string verdictOn(const std::string& name) {
        const auto text = [](const auto& verdict) { return std::string(verdict ? "blocked" : "passes"); };
        // Two levels of emptiness: no verdict at all means that the query waits, while a verdict
        // without a value means that the name passes. The channel must hold nothing from earlier
        // queries, or their verdict would be taken for this one.
        if (const auto verdict = screening.screen(query(name))) return text(*verdict);
        const auto verdict = late.take(Context().withTimeout(10s));
        return verdict ? "late: " + text(*verdict) : "lost";
    }

    peer::WebFilterServer server;
    std::atomic<int> reports = 0; // of blocked names
    std::shared_ptr<Filter> filter = std::move(*NewFilterWithOptions(
        {.ServerURL = server.url(), .ServerName = server.hostname, .BlockedCallback = [this](auto&, auto) {
             ++reports;
         }}));
    // Declared before screening and so destroyed after it, since the callback writes here. There
    // is room for far more than the 160 verdicts of the largest test, so tryPut loses none.
    platform::Channel<Screening::Verdict> late{1'000};
    Screening screening{filter, [this](const Query&, const Screening::Verdict& verdict) { late.tryPut(verdict); },
                        [](const std::string&) {}};
};

TEST_F(ScreeningTest, BlocksHoweverManyNamesAreAskedForAtOnce) {
    constexpr int names = 80;
    // One after another, 80 lookups of 200 ms would take 16 s, longer than a query waits, and
    // names would slip through. They have to overlap.
    server.faults.set({.delayMilliseconds = 200});
    for (int i = 0; i < names; ++i) {
        const std::string name = "bad" + std::to_string(i) + ".example";
        server.service.setCategories(name, 1);
        EXPECT_FALSE(screening.screen(query(name)));
        EXPECT_FALSE(screening.screen(query(name, dns::AAAA::typeCode)));
    }
    int blocked = 0;
    for (int i = 0; i < 2 * names; ++i) blocked += late.take(Context().withTimeout(10s)).value().has_value();
    EXPECT_EQ(blocked, 2 * names);
    EXPECT_EQ(server.requests.all().size(), std::size_t{names}) << "both queries for a name share a lookup";
}

TEST_F(ScreeningTest, AVerdictThatComesTooLateReportsNothing) {
    // The delay is longer than a query is held, so the first query passes before the lookup has
    // ended.
    server.faults.set({.delayMilliseconds = 2'500});
    EXPECT_EQ(verdictOn("bad.example"), "late: passes");
    // The same lookup is still running. A second query for the name must not be held again, so its
    // verdict comes without "late".
    EXPECT_EQ(verdictOn("bad.example"), "passes") << "it waited twice";
    while (verdictOn("bad.example") != "blocked") std::this_thread::sleep_for(10ms);
    while (reports == 0) std::this_thread::sleep_for(10ms);
    // The query that passed must not be reported when its lookup later finds a match. The one
    // report belongs to the query that was really blocked.
    EXPECT_EQ(reports, 1);
}

TEST_F(ScreeningTest, ASilentServiceIsLeftAloneUntilItAnswersAgain) {
    const auto eventually = [&](const std::string& name, const std::string& wanted, bool afresh = false) {
        std::string verdict;
        for (int i = 0; i < 100 && (verdict = verdictOn(name)) != wanted; ++i) {
            // A remembered verdict would come back as "blocked" each time; emptying the cache
            // makes the next query wait again.
            if (afresh) filter->InvalidateCache();
            std::this_thread::sleep_for(100ms);
        }
        return verdict;
    };
    // On a busy machine an answer of the service may take longer than a query waits for it.
    EXPECT_EQ(eventually("good.example", "passes"), "passes");
    EXPECT_EQ(eventually("bad.example", "late: blocked", true), "late: blocked");
    EXPECT_EQ(verdictOn("bad.example"), "blocked");

    // The lookup may now take 4 s. A query must be let go sooner, which the measured time proves.
    filter->SetResolverTimeout(4);
    filter->InvalidateCache();
    server.faults.set({.silent = true});
    const auto start = platform::Clock::system().now();
    EXPECT_EQ(verdictOn("bad.example"), "late: passes");
    EXPECT_LT(platform::Clock::system().now() - start, 4s) << "it waited for the lookup's end";
    // Without "late" the verdict shows that queries are no longer held for the silent service.
    EXPECT_EQ(eventually("bad.example", "passes"), "passes");
    server.faults.set({});
    EXPECT_EQ(eventually("bad.example", "blocked"), "blocked");
}

TEST_F(ScreeningTest, AfterASilenceTheNextNameShowsWhetherItLasts) {
    filter->SetResolverTimeout(1);
    server.faults.set({.silent = true});
    EXPECT_EQ(verdictOn("bad.example"), "late: passes");
    server.faults.set({});
    // Only a request made after the silence may count, so earlier ones are removed from the
    // record.
    server.requests.clear();
    // The verdict does not matter here, only that the service is asked again after a single
    // silence.
    verdictOn("next.example");
    EXPECT_TRUE(server.requests.waitFor("/blocked", Context().withTimeout(10s)));
}

TEST_F(ScreeningTest, ClosingLetsPassWhatWaits) {
    server.faults.set({.silent = true});
    EXPECT_FALSE(screening.screen(query("bad.example")));
    screening.Close();
    // Close has delivered the verdict by the time it returns, so there is nothing to wait for.
    EXPECT_EQ(late.size(), 1u);
    // After closing, a query gets its verdict at once, and that verdict is to pass; value() would
    // throw if the query were still held.
    EXPECT_FALSE(screening.screen(query("bad.example")).value());
}

} // namespace
} // namespace engine::dns_filter
