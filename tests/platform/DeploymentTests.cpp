/*
 * Checks how text made of "name = value" lines becomes a Deployment. Parsing a string and loading
 * a path both give either the settings or an error, and a setting that the text leaves out keeps
 * the value of a default-constructed Deployment.
 */
#include "platform/Deployment.h"

#include "TemporaryFolder.h"

#include <fstream>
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

TEST(DeploymentTest, NamesResolveWhereNobodyBlocksAdvertisements) {
    EXPECT_EQ(Deployment::parse("dnsServers = 10.0.0.1")->valLorinDnsServers, std::vector<std::string>{"10.0.0.1"});
}

TEST(DeploymentTest, AnEmptyFileIsOne) {
    const TemporaryFolder folder;
    std::ofstream(folder.path() / "deployment.conf").close();
    EXPECT_TRUE(Deployment::load(folder.path() / "deployment.conf"));
    // A folder exists but can't be read as a file, so it fails where the empty file above gives
    // plain defaults.
    EXPECT_FALSE(Deployment::load(folder.path()));
}

TEST(DeploymentTest, MistakesAreNamed) {
    const std::pair<const char*, const char*> mistakes[] = {
        {"\napihost = x", "line 2: unknown name \"apihost\""},
        {"apiHost", "line 1: expected \"name = value\""},
        {"apiHost = https://api.test", "line 1: apiHost: \"https://api.test\"; expected a host name"},
        {"clientToServerLabel = short", "line 1: clientToServerLabel: \"short\"; expected 16 characters"},
        {"dnsServers = 192.0.2.1 2001:db8::1", "line 1: dnsServers: \"2001:db8::1\"; expected an IPv4 address"},
        {"dnsServers =", "line 1: dnsServers: \"\"; expected an IPv4 address"},
        {"dnsOverHttpsUrl = 1.1.1.1", "line 1: dnsOverHttpsUrl: \"1.1.1.1\"; expected a URL such as https://192.0.2.1"},
        {"networkCheckTargets = web.test:443 web.test",
         "line 1: networkCheckTargets: \"web.test\"; expected a host and a port, such as 192.0.2.1:443"},
    };
    for (const auto& [text, complaint] : mistakes) {
        const auto parsed = Deployment::parse(text);
        // A text that parses gives "" here, so a mistake that goes unnoticed fails the comparison.
        EXPECT_EQ(parsed ? "" : parsed.error().text(), complaint);
    }
    EXPECT_FALSE(Deployment::load("/nonexistent"));
}
