/*
 * Reads the name servers from two resolver files under a temporary root, so the machine's own
 * settings play no part. The steps run in order, since a file written in one of them stays for the
 * next.
 */
#include "platform/network/ResolverServers.h"

#include "TemporaryFolder.h"

#include <fstream>
#include <gtest/gtest.h>

using Texts = std::vector<std::string>;

TEST(ResolverServers, ForwardersGiveWayToTheServersThatTheyAsk) {
    TemporaryFolder root;
    auto write = [&](const std::string& file, const std::string& text) {
        std::filesystem::create_directories((root.path() / file).parent_path());
        std::ofstream(root.path() / file) << text;
    };
    EXPECT_EQ(platform::resolverServers(root.path()), Texts());
    write("run/systemd/resolve/resolv.conf", "nameserver 192.0.2.1\nnameserver fe80::1%eth0\n");
    write("etc/resolv.conf", "# by hand\nnameserver 127.0.0.53\noptions edns0\nsearch example\n");
    EXPECT_EQ(platform::resolverServers(root.path()), (Texts{"192.0.2.1", "fe80::1%eth0"}));
    // The systemd file is still there, yet adds nothing once etc/resolv.conf names a server that
    // isn't local. The tab and the trailing blank must not get into the address.
    write("etc/resolv.conf", "nameserver ::1\nnameserver\t192.0.2.9 \n");
    EXPECT_EQ(platform::resolverServers(root.path()), Texts{"192.0.2.9"});
}
