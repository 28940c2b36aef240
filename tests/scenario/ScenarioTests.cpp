#include "World.h"

#include <gmock/gmock.h>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

class Scenario : public testing::Test {
protected:
    void SetUp() override { RIG_OR_SKIP(); }
};

TEST_F(Scenario, ConnectsCarriesAllTrafficAndLeavesTheMachineAsItWas) {
    World world;
    const std::string before = world.networkState();
    ASSERT_TRUE(world.connect()) << world.story();
    EXPECT_EQ(world.traffic(world.serverHost), "") << world.story();
    EXPECT_EQ(world.inTheClear(), "");
    EXPECT_THAT(world.run("status"), HasSubstr("connected to vpn.tellun.example through tun0"));
    EXPECT_EQ(world.stop(), 0) << world.story();
    EXPECT_EQ(world.networkState(), before);
    EXPECT_TRUE(world.server->requests.waitFor("/disconnect", platform::Context().withTimeout(5s)));
}

} // namespace
