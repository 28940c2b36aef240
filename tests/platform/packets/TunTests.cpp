#include "platform/packets/Tun.h"

#include "platform/Task.h"
#include "rig/Traffic.h"

#include <cstring>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

/// Carries packets from one device to the other, one by one as a network does, and complains about those that
/// no network would carry.
void carry(const Context& context, const Tun& from, const Tun& to, std::size_t mtu) {
    TunReader reader(from);
    TunWriter writer(to);
    std::vector<std::vector<std::uint8_t>> packets;
    while (!context.done()) {
        pollfd watched[] = {{from.descriptor(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
        ::poll(watched, 2, -1);
        if (reader.fill() != 0) continue;
        packets.clear();
        for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) {
            EXPECT_LE(packet.size(), mtu);
            if (const auto layout = IpPacket::parse(packet)) {
                EXPECT_TRUE(hasRightChecksums(packet, *layout));
            }
            packets.emplace_back(packet.begin(), packet.end());
        }
        for (auto& packet : packets) writer.add(packet);
        writer.flush();
    }
}

/// A device as another program may have opened it.
Descriptor tunWithFlags(const rig::Host& host, short flags) {
    return host.run([&] {
        Descriptor descriptor(::open("/dev/net/tun", O_RDWR | O_CLOEXEC));
        ifreq request{};
        std::strcpy(request.ifr_name, "tun0");
        request.ifr_flags = static_cast<short>(IFF_TUN | flags);
        EXPECT_EQ(::ioctl(descriptor.get(), TUNSETIFF, &request), 0);
        return descriptor;
    });
}

} // namespace

// Two hosts whose only link is two TUN devices and the code under test between them. Their kernels hand over and
// take bundles, while single packets with finished checksums cross.
TEST(TunTest, CarriesTrafficBetweenKernels) {
    ROOT_OR_SKIP();
    for (const short flags : {short(IFF_NO_PI | IFF_VNET_HDR), short(IFF_VNET_HDR), short(IFF_NO_PI), short(0)}) {
        SCOPED_TRACE(flags);
        rig::Host a, b;
        const Tun tunA(tunWithFlags(a, flags)), tunB(tunWithFlags(b, flags));
        for (const rig::Host* host : {&a, &b}) host->ip("link set tun0 mtu 1424 txqueuelen 10000 up");
        a.ip("addr add 10.8.0.2/24 dev tun0");
        b.ip("addr add 10.8.0.1/24 dev tun0");
        a.ip("addr add fd08::2/64 dev tun0 nodad");
        b.ip("addr add fd08::1/64 dev tun0 nodad");
        Task<> there("there", [&](const Context& context) { carry(context, tunA, tunB, 1424); });
        Task<> back("back", [&](const Context& context) { carry(context, tunB, tunA, 1424); });

        for (const char* address : {"10.8.0.1", "fd08::1"}) {
            EXPECT_EQ(rig::sendTcp(a, b, address, 20'000'000).failure, "") << address;
            for (const std::size_t size : {std::size_t{100}, std::size_t{1200}}) {
                const auto sent = rig::sendUdp(a, b, address, size, 2000, true);
                EXPECT_EQ(sent.failure, "") << address;
                EXPECT_EQ(sent.received, size * 2000) << address;
            }
        }
    }
}

TEST(TunTest, DropsABundleWhoseHeadersDisagree) {
    for (const std::uint8_t first : {0x45, 0x46, 0x4F, 0x40, 0x60}) {
        std::vector<std::uint8_t> bundle(44);
        bundle[0] = first;
        PacketSplitter splitter;
        splitter.start({.bundle = OffloadHeader::udp, .segmentSize = 8, .checksumStart = 20}, bundle);
        EXPECT_EQ(splitter.next().size(), first == 0x45 ? 36u : 0u) << int(first);
    }
}

// Without a device: the same types on a socket pair, where each message is the 4 bytes of its kind and a packet.
TEST(TunTest, CarriesSinglePacketsOverASocketPair) {
    int pair[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
    const Tun tun((Descriptor(pair[0])));
    Descriptor other(pair[1]);
    TunReader reader(tun);
    EXPECT_EQ(reader.fill(), EAGAIN);

    std::uint8_t ipv6[] = {0x60, 1, 2};
    TunWriter writer(tun);
    writer.add(ipv6);
    writer.flush();
    std::uint8_t buffer[16];
    ASSERT_EQ(::read(other.get(), buffer, sizeof buffer), 7);
    EXPECT_EQ(std::vector(buffer, buffer + 7), (std::vector<std::uint8_t>{0, 0, 0x86, 0xDD, 0x60, 1, 2}));

    ASSERT_EQ(::write(other.get(), "\0\0", 2), 2); // too short for a packet: passed over
    ASSERT_EQ(::write(other.get(), "\0\0\x08\0E!", 6), 6);
    EXPECT_EQ(reader.fill(), 0);
    EXPECT_EQ(textOf(reader.next()), "E!");
    EXPECT_TRUE(reader.next().empty());
    other.reset();
    EXPECT_EQ(reader.fill(), EPIPE);
}
