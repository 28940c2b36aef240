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

    /// "blocked" or "passes"; with "late: " before it when the query had to wait.
    std::string verdictOn(const std::string& name) {
        Query query;
        query.message.Question = {{name, dns::A::typeCode, 1}};
        const auto text = [](const auto& verdict) { return std::string(verdict ? "blocked" : "passes"); };
        if (const auto verdict = screening.screen(query)) return text(*verdict);
        const auto verdict = late.take(Context().withTimeout(10s));
        return verdict ? "late: " + text(*verdict) : "lost";
    }

    peer::WebFilterServer server;
    std::shared_ptr<Filter> filter =
        std::move(*NewFilterWithOptions({.ServerURL = server.url(), .ServerName = server.hostname}));
    platform::Channel<Screening::Verdict> late{10};
    Screening screening{filter, [this](const Query&, const Screening::Verdict& verdict) { late.tryPut(verdict); }};
};

TEST_F(ScreeningTest, ASilentServiceIsLeftAloneUntilItAnswersAgain) {
    const auto eventually = [&](const std::string& name, const std::string& wanted, bool afresh = false) {
        std::string verdict;
        for (int i = 0; i < 100 && (verdict = verdictOn(name)) != wanted; ++i) {
            if (afresh) filter->InvalidateCache();
            std::this_thread::sleep_for(100ms);
        }
        return verdict;
    };
    // On a busy machine an answer of the service may take longer than a query waits for it.
    EXPECT_EQ(eventually("good.example", "passes"), "passes");
    EXPECT_EQ(eventually("bad.example", "late: blocked", true), "late: blocked");
    EXPECT_EQ(verdictOn("bad.example"), "blocked");

    filter->SetResolverTimeout(4);
    filter->InvalidateCache();
    server.faults.set({.silent = true});
    const auto start = platform::Clock::system().now();
    EXPECT_EQ(verdictOn("bad.example"), "late: passes");
    EXPECT_LT(platform::Clock::system().now() - start, 4s) << "it waited for the lookup's end";
    EXPECT_EQ(eventually("bad.example", "passes"), "passes");
    server.faults.set({});
    EXPECT_EQ(eventually("bad.example", "blocked"), "blocked");
}

TEST_F(ScreeningTest, ClosingLetsPassWhatWaits) {
    server.faults.set({.silent = true});
    Query query;
    query.message.Question = {{"bad.example", dns::A::typeCode, 1}};
    EXPECT_FALSE(screening.screen(query));
    screening.Close();
    EXPECT_EQ(late.size(), 1u);
    EXPECT_FALSE(screening.screen(query).value());
}

} // namespace
} // namespace engine::dns_filter
