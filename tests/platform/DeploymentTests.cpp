#include "platform/Deployment.h"

#include <gtest/gtest.h>

using platform::Deployment;

TEST(DeploymentTest, FileReplacesDefaults) {
    auto deployment =
        Deployment::parse("# ours\n apiHost = api.test \n\nnetworkCheckTargets = 127.0.0.1:1 127.0.0.2:2\r\n");
    ASSERT_TRUE(deployment) << deployment.error().text();
    EXPECT_EQ(deployment->apiHost, "api.test");
    EXPECT_EQ(deployment->networkCheckTargets, (std::vector<std::string>{"127.0.0.1:1", "127.0.0.2:2"}));
    EXPECT_EQ(deployment->webFilterHost, Deployment().webFilterHost);
}

TEST(DeploymentTest, MistakesAreNamed) {
    EXPECT_EQ(Deployment::parse("\napihost = x").error().text(), "line 2: unknown name \"apihost\"");
    EXPECT_EQ(Deployment::parse("apiHost").error().text(), "line 1: expected \"name = value\"");
    EXPECT_EQ(Deployment::parse("clientToServerLabel = short").error().text(),
              "line 1: \"clientToServerLabel\" must have 16 characters");
    EXPECT_FALSE(Deployment::load("/nonexistent"));
}
