/*
 * Exercises three app models: a list whose bad elements fail one by one, a lap timer driven by a
 * virtual clock, and onboarding tasks on their way from API JSON through the config to a stored
 * set. Each test builds its own input, and the onboarding one uses the result of each step in the
 * next.
 */
#include "KRModels/Settings/StoredForm.h"
#include "KRModels/app/DecodingResult.h"
#include "KRModels/app/DispatchTimeChrono.h"
#include "KRModels/app/OnboardingProductConfig.h"
#include "clock/VirtualClock.h"

#include <gtest/gtest.h>

using namespace kestovane;
using namespace std::chrono_literals;

TEST(DecodingResultTest, AMalformedElementCostsOnlyItself) {
    using Results = std::vector<DecodingResult<int>>;
    const auto results = coding::fromJson<Results>(R"([1,"x",null,3])");
    ASSERT_TRUE(results) << results.error().text();
    ASSERT_EQ(results->size(), 4u);
    using Kind = coding::DecodingError::Kind;
    EXPECT_EQ((*results)[0].value(), 1);
    EXPECT_FALSE((*results)[0].error());
    EXPECT_FALSE((*results)[1].value());
    EXPECT_EQ((*results)[1].error()->kind, Kind::typeMismatch);
    EXPECT_EQ((*results)[1].error()->path, "[1]");
    EXPECT_EQ((*results)[2].error()->kind, Kind::valueNotFound);
    // A failed element is written as null, so "x" does not survive a round trip. The outer value
    // still has to be an array, as the 7 below shows.
    EXPECT_EQ(coding::toJson(*results), "[1,null,null,3]");
    EXPECT_FALSE(coding::fromJson<Results>("7"));
}

TEST(DispatchTimeChronoTest, Laps) {
    platform::VirtualClock clock;
    auto chrono = DispatchTimeChrono::start(clock);
    EXPECT_EQ(chrono.avgLapTime(), 0u);
    EXPECT_FALSE(chrono.minLapTime());
    for (auto lap : {3ns, 5ns, 5ns}) {
        clock.advance(lap);
        EXPECT_EQ(chrono.lap(), std::uint64_t(lap.count()));
    }
    // No lap is taken for this second, so it stays out of the statistics: (3 + 5 + 5) / 3 is 13 /
    // 3, cut to 4.
    clock.advance(1s);
    EXPECT_EQ(chrono.minLapTime(), 3u);
    EXPECT_EQ(chrono.maxLapTime(), 5u);
    EXPECT_EQ(chrono.avgLapTime(), 4u);
    EXPECT_EQ(chrono.milis(chrono.stop()), 1000u);
}

TEST(OnboardingTest, FromTheApiToTheSetOfFinishedTasks) {
    // The second task has the number 7 for its name; that makes its type unknown and does not fail
    // the product.
    const auto product = coding::fromJson<KRAPIOnboardingProduct>(
        R"({"id":"p","product":"Web Content Blocker","closable":true,"completed":false,"showable":true,)"
        R"("useCase":"streaming","knowledgeLevel":"","iteration":2,"tasks":[)"
        R"({"id":"1","task":"vpnFirstConnection","completed":true,"mainTask":true,)"
        R"("config":{"vpn":{"_0":{"connectionTimeout":9}}}},{"id":"2","task":7,"completed":true,"mainTask":false}]})");
    ASSERT_TRUE(product) << product.error().text();
    const auto config = OnboardingProductConfig::from(*product);
    EXPECT_EQ(config.product, OnboardingProductType::webContentBlocker);
    ASSERT_EQ(config.tasks.size(), 2u);
    EXPECT_EQ(config.tasks[0].config, product->tasks[0].config);
    EXPECT_EQ(config.tasks[1].taskType, OnboardingProductTaskType::unknown);

    auto task = OnboardingCompletedTask::from(config, config.tasks[0]);
    // The repeated task collapses to one element, and changing isMainTask makes another, hence 2.
    std::set<OnboardingCompletedTask> done = {task, task};
    task.isMainTask = false;
    done.insert(task);
    EXPECT_EQ(done.size(), 2u);
    const auto stored = StoredForm<std::set<OnboardingCompletedTask>>::save(done);
    EXPECT_EQ(StoredForm<std::set<OnboardingCompletedTask>>::load(*stored), done);
}
