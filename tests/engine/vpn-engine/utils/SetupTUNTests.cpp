/*
 * Checks that SetupTUN gives its caller a descriptor of its own and tells which step failed. The
 * first test duplicates one end of a socket pair, so it needs no TUN device; the second makes real
 * interfaces inside a rig::Host and reads their settings back with ip.
 */
#include "engine/vpn-engine/utils/SetupTUN.h"

#include "platform/packets/Tun.h"
#include "rig/Network.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/socket.h>

using engine::utils::SetupTUN;
using testing::HasSubstr;

TEST(SetupTUNTest, LeavesTheHostsDescriptorOpen) {
    int pair[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET, 0, pair), 0);
    const platform::Descriptor host(pair[0]), other(pair[1]);
    {
        // The copy closes at the end of this block; the write after it shows that the host's
        // descriptor outlives it.
        const auto own = SetupTUN(host.get(), "lo", "10.8.0.2/16", 1400).value();
        EXPECT_NE(own.get(), host.get());
        EXPECT_TRUE(::fcntl(own.get(), F_GETFL) & O_NONBLOCK);
        // Duplicates share O_NONBLOCK, but this flag belongs to a single descriptor and has to be
        // set on the copy.
        EXPECT_TRUE(::fcntl(own.get(), F_GETFD) & FD_CLOEXEC);
    }
    EXPECT_EQ(::write(host.get(), "x", 1), 1);
    EXPECT_THAT(SetupTUN(1'000'000, "", "", 0).error().text(), HasSubstr("dup tun fd: "));
}

TEST(SetupTUNTest, MakesAndConfiguresAnInterface) {
    RIG_OR_SKIP();
    const rig::Host host;
    struct Case {
        const char* requested;
        const char* name;
    };
    // Holds each interface open, so that utun0 is still taken when the third is made and utun7 is
    // there for ip to show.
    std::vector<platform::Descriptor> open;
    for (const Case& item : {Case{"utun7", "utun7"}, Case{"utunX", "utun0"}, Case{"utun-1", "utun1"}}) {
        open.push_back(host.run([&] { return SetupTUN(0, item.requested, "10.8.0.2/16", 1380).value(); }));
        EXPECT_EQ(platform::tunDeviceName(open.back().get()), item.name);
    }
    const std::string shown = host.shell("ip addr show utun7; ip route");
    EXPECT_THAT(shown, HasSubstr("mtu 1380"));
    EXPECT_THAT(shown, HasSubstr("inet 10.8.0.2/16"));
    EXPECT_THAT(shown, HasSubstr("10.8.0.0/16 dev utun7"));

    auto failure = [&](const char* cidr) { return host.run([&] { return SetupTUN(0, "", cidr, 0).error().text(); }); };
    // This one is a well-formed CIDR of the wrong family, so its message differs from that of the
    // malformed ones below.
    EXPECT_EQ(failure("fd00::1/64"), "invalid IPv4 CIDR");
    for (const char* cidr : {"10.8.0.2", "10.8.0.2/33", "10.8.0.2/", "10.8.0/8"})
        EXPECT_EQ(failure(cidr), std::string("parse CIDR \"") + cidr + "\": invalid CIDR address");
}
