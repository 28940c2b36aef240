/*
 * Makes each program in turn the main bundle, and checks which application and group follow from
 * its identifier. The main bundle is shared by the whole process, so the test puts the usual one
 * back.
 */
#include "BundleUtils/BundleUtils.h"

#include <gtest/gtest.h>

using namespace kestovane;

TEST(BundleUtilsTest, IdentityFollowsTheProgram) {
    // Parts after the application's identifier are cut off, whether one or two. In the last case
    // "dev" is only the start of a longer part, so the group is the one without it.
    struct {
        const char* program;
        const char* application;
        const char* group;
    } cases[] = {
        {"com.kestovane.vpn", "com.kestovane.vpn", "com.kestovane.vpn"},
        {"com.kestovane.vpn.direct.PacketTunnel-Tellun", "com.kestovane.vpn.direct", "com.kestovane.vpn.direct"},
        {"com.kestovane.vpn.direct.Antivirus.launchAgent", "com.kestovane.vpn.direct", "com.kestovane.vpn.direct"},
        {"com.kestovane.vpn.dev.KestovaneWidget", "com.kestovane.vpn.dev", "com.kestovane.vpn.dev"},
        {"com.dev.kestovane.direct", "com.dev.kestovane.direct", "com.kestovane.vpn.dev"},
        {"com.kestovane.developer", "com.kestovane.developer", "com.kestovane.vpn"},
    };
    platform::Bundle usual = platform::Bundle::main();
    for (const auto& c : cases) {
        platform::Bundle program{c.program, {}, {}, {}};
        platform::Bundle::setMain(program);
        EXPECT_EQ(BundleUtils::mainAppBundleIdentifier(), c.application);
        EXPECT_EQ(BundleUtils::applicationGroup(), c.group);
        // True just where nothing had to be cut off.
        EXPECT_EQ(BundleUtils::isMainApp(program), std::string(c.program) == c.application);
    }
    platform::Bundle::setMain(usual);
}
