#include "KRVPNShared/WebContentBlockerFilterAddress.h"

#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "TemporaryFolder.h"
#include "platform/Deployment.h"

#include <gmock/gmock.h>

namespace kestovane {
namespace {

using testing::ElementsAre;
using Addresses = std::vector<std::string>;

struct WebContentBlockerFilterAddressTest : testing::Test {
    static void setHost(const std::string& host) {
        platform::Deployment deployment;
        deployment.webFilterUrl = "https://" + host;
        platform::Deployment::setCurrent(deployment);
    }
    TemporaryFolder folder;
    TunnelPreferences preferences{platform::store::Preferences::open(folder.path() / "preferences.db").value()};
    const platform::Context context;
};

TEST_F(WebContentBlockerFilterAddressTest, LooksUpWhatIsNotKnownForSure) {
    const std::string host = "192.0.2.5"; // an address's lookup finds the address itself
    setHost(host);
    int posts = 0;
    const auto name = Notification::webContentBlockerFirewallEndpointsChanged;
    Notification::observe(name, &posts, [&](const auto&) { ++posts; });
    struct {
        const char* what;
        Addresses known;
        std::string knownHost;
        double age;
        Addresses found, kept;
        int posts;
    } cases[] = {
        {"valid", {"192.0.2.1"}, host, 86'000, {"192.0.2.1"}, {"192.0.2.1"}, 0},
        {"valid, from a clock that was ahead", {"192.0.2.1"}, host, -86'000, {"192.0.2.1"}, {"192.0.2.1"}, 0},
        {"old", {"192.0.2.1"}, host, 86'400, {host}, {host}, 1},
        {"another host's", {"192.0.2.1"}, "filter.example", 0, {host}, {host}, 1},
        {"none", {}, host, 0, {host}, {host}, 1},
        {"old, and still the same", {host, host}, host, 90'000, {host}, {host, host}, 0},
    };
    for (const auto& [what, known, knownHost, age, found, kept, expectedPosts] : cases) {
        SCOPED_TRACE(what);
        posts = 0;
        preferences.webContentBlockerFilterApiIps.set(known);
        preferences.webContentBlockerFilterApiHost.set(knownHost);
        preferences.webContentBlockerFilterApiIpsUpdatedAt.set(context.clock().date() + -age);
        EXPECT_EQ(WebContentBlockerFilterAddress::refresh(preferences, context), found);
        EXPECT_EQ(preferences.webContentBlockerFilterApiIps.get(), kept);
        EXPECT_EQ(preferences.webContentBlockerFilterApiHost.get(), host);
        EXPECT_LT(std::abs(context.clock().date() - *preferences.webContentBlockerFilterApiIpsUpdatedAt.get()), 86'001);
        EXPECT_EQ(posts, expectedPosts);
    }
    Notification::remove(name, &posts);
}

TEST_F(WebContentBlockerFilterAddressTest, AFailedLookupLeavesWhatWasKnown) {
    setHost(std::string(64, 'a') + ".example"); // no name can be that long
    EXPECT_EQ(WebContentBlockerFilterAddress::resolve(preferences, context), std::nullopt);
    preferences.webContentBlockerFilterApiIps.set({"2001:db8::1", "192.0.2.1"});
    EXPECT_EQ(WebContentBlockerFilterAddress::resolve(preferences, context), "192.0.2.1");
    EXPECT_EQ(preferences.webContentBlockerFilterApiHost.get(), std::nullopt);
}

} // namespace
} // namespace kestovane
