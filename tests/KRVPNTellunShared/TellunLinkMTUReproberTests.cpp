#include "KRVPNTellunShared/TellunLinkMTUReprober.h"

#include <gtest/gtest.h>

using namespace kestovane;
using Outcome = TellunLinkMTUReprober::Outcome;

TEST(TellunLinkMTUReproberTest, BelievesTwoMeasurementsInARow) {
    std::optional<std::int32_t> measured;
    std::vector<Outcome> outcomes;
    auto reprober = std::make_shared<TellunLinkMTUReprober>(
        [&](const std::string&) { return measured; }, [](std::function<void()> body) { body(); },
        [&](const Outcome& outcome) { outcomes.push_back(outcome); });
    for (auto value : std::initializer_list<std::optional<std::int32_t>>{1400, 1400, 1400, 1420, 1440, 1420,
                                                                         std::nullopt, 1420, 1420}) {
        measured = value;
        reprober->reprobe("192.0.2.1", 1440);
    }
    measured = 1400;
    reprober->reprobe("192.0.2.1", 1440);
    reprober->reset();
    reprober->reprobe("192.0.2.1", 1440);
    EXPECT_EQ(outcomes, (std::vector<Outcome>{{Outcome::candidate, 1400},
                                              {Outcome::confirmed, 1400},
                                              {Outcome::candidate, 1400},
                                              {Outcome::candidate, 1420},
                                              {Outcome::matchesCurrent, 1440},
                                              {Outcome::candidate, 1420},
                                              {Outcome::failed},
                                              {Outcome::candidate, 1420},
                                              {Outcome::confirmed, 1420},
                                              {Outcome::candidate, 1400},
                                              {Outcome::candidate, 1400}}));
}
