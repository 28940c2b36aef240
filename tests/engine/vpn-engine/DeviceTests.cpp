/*
 * Drives a tunnel device from both ends: a packet written at one host's side of the tunnel must
 * come out at the other's. Some tests use socket pairs in place of TUN devices and a peer tunnel
 * on the loopback network. Others play the server by hand, to send noise or single sealed packets,
 * or build two separate hosts with TUN devices for real transfers. Both ends start with the same
 * key, and a change at one end has to be matched at the other before packets get through again.
 */
#include "engine/vpn-engine/Device.h"

#include "engine/log/Logger.h"
#include "peer/tunnel/VpnTunnel.h"
#include "platform/Channel.h"
#include "platform/Dial.h"
#include "rig/Traffic.h"

#include <future>
#include <gmock/gmock.h>
#include <random>

using namespace engine;
using namespace engine::vpn_engine;
using namespace std::chrono_literals;
using platform::Bytes;
using platform::Descriptor;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

const platform::SecretBytes key(32, 0x42);

// Throws when the device can't be made, since ASSERT doesn't work in a function that returns a
// value. Starting the device is left to the caller.
std::unique_ptr<Device> newDevice(const TunHandle& tun, const std::string& server,
                                  const std::vector<std::uint32_t>& ports, int workers = 1) {
    auto device = Device::NewDevice({.AddressCIDR = "10.8.0.2/24", .Handle = tun, .MTU = 1424},
                                    {.Callback = [](int) { return true; }, .PeerAddr = server, .Ports = ports},
                                    {.EncryptCount = workers, .DecryptCount = workers}, {.Secret = key});
    if (!device) throw std::runtime_error(device.error().text());
    return std::move(*device);
}

// MARK: without a network of its own: socket pairs stand in for the TUN devices

struct SocketPair {
    SocketPair() {
        int pair[2];
        // SOCK_SEQPACKET keeps the boundaries of packets, so that one write is one read, as at a
        // TUN device.
        EXPECT_EQ(::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, pair), 0);
        device = Descriptor(pair[0]);
        host = Descriptor(pair[1]);
    }
    Descriptor device, host;
};

struct Loopback {
    // The server comes first because the device has to be told its ports.
    Loopback() {
        vpn = std::make_unique<peer::VpnTunnel>(std::move(serverTun.device), "127.77.4.1", 1);
        vpn->open("10.8.0.2", crypto::Algorithm::aegis256X2, key);
        device = newDevice({"lo", clientTun.device.get()}, "127.77.4.1", vpn->ports());
        device->Start();
    }

    // Declared before `vpn` and `device` and so destroyed after them. The device gets no more than
    // the number of its descriptor, which has to stay open while it runs; the server's descriptor
    // was moved into the tunnel.
    SocketPair clientTun, serverTun;
    const Descriptor& clientHost = clientTun.host;
    const Descriptor& serverHost = serverTun.host;
    std::unique_ptr<peer::VpnTunnel> vpn;
    std::unique_ptr<Device> device;
};

void put(const Descriptor& host, std::string_view packet) {
    // A TUN device puts four bytes before a packet: two of flags and the EtherType, 0x0800 for
    // IPv4. The length is given because the literal contains zeros. The texts of the tests begin
    // with E, which is 0x45, the first byte of an IPv4 header without options.
    const std::string framed = std::string("\0\0\x08\0", 4) + std::string(packet);
    EXPECT_EQ(::write(host.get(), framed.data(), framed.size()), ssize_t(framed.size()));
}

/// The next packet that the host gets; "" when none comes.
std::string get(const Descriptor& host) {
    pollfd readable{host.get(), POLLIN, 0};
    char buffer[2048];
    // 0 is the timeout and a negative result an error. Both count as no packet, so a caller that
    // expects none waits the full 2 seconds.
    if (::poll(&readable, 1, 2000) <= 0) return "";
    const ssize_t size = ::read(host.get(), buffer, sizeof buffer);
    return size < 4 ? "" : std::string(buffer + 4, static_cast<std::size_t>(size) - 4);
}

/// A port of a server that the test plays itself, so that it can send anything.
class ServerPort {
public:
    static constexpr const char* address = "127.77.4.2";

    ServerPort() : socket_(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        // The port stays 0, which lets the kernel choose a free one; `port` reads it back.
        sockaddr_in local{.sin_family = AF_INET, .sin_addr = platform::parseIPv4(address).value()};
        EXPECT_EQ(::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&local), sizeof local), 0);
    }
    std::uint32_t port() const {
        sockaddr_in local{};
        socklen_t size = sizeof local;
        ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&local), &size);
        return ntohs(local.sin_port);
    }
    /// Waits for its first datagram.
    void meetClient() {
        // A longer datagram is cut, which does no harm: what matters is the sender's address.
        // Until it is known, `send` has nowhere to send to.
        std::uint8_t first[100];
        socklen_t size = sizeof client_;
        ASSERT_GT(::recvfrom(socket_.get(), first, sizeof first, 0, reinterpret_cast<sockaddr*>(&client_), &size), 0);
    }
    void send(platform::ByteView datagram) {
        ::sendto(socket_.get(), datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&client_),
                 sizeof client_);
    }
    void sendSealed(std::string_view packet) {
        // Static, so that two servers in one test draw from the same counter. With a counter each
        // they would use the same numbers under the same key, and a receiver refuses a number it
        // has seen as a replay. The `true` makes it the server's direction.
        static const auto encryption = crypto::Send::NewSend(crypto::Algorithm::aegis256X2, true, key).value();
        // Enough for the short texts sent here; a packet that doesn't fit would give an empty
        // datagram.
        Bytes datagram(64);
        send(encryption->Encrypt(datagram, platform::bytesOf(packet)));
    }

private:
    const Descriptor socket_;
    sockaddr_in client_{};
};

std::string udpTo(std::uint8_t port, const std::string& text) {
    Bytes packet(28 + text.size());
    const std::uint8_t headers[] = {0x45, 0, 0, 0, 0, 0, 0, 0, 64, 17, 0, 0, 10, 8, 0, 2, 10, 8, 0, 1, 9, 9, 0, port};
    std::ranges::copy(headers, packet.begin());
    platform::put16(&packet[2], packet.size());
    platform::put16(&packet[24], 8 + text.size());
    std::ranges::copy(text, packet.begin() + 28);
    return std::string(packet.begin(), packet.end());
}

// MARK: a client and a server as hosts of their own

struct Hosts {
    Hosts() {
        rig::connect(client, "eth0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");
        clientTun = rig::tunDevice(client, "tun0", "10.8.0.2/24", "fd08::2/64", 1424);
        serverTun = rig::tunDevice(server, "tun0", "10.8.0.1/24", "fd08::1/64", 1424);
    }

    std::unique_ptr<peer::VpnTunnel> newServer(std::size_t ports) {
        return server.run([&] {
            // The tunnel takes ownership of its descriptor. A duplicate lets a second server use
            // the same TUN device, even while the first still runs.
            auto vpn = std::make_unique<peer::VpnTunnel>(Descriptor(::dup(serverTun.get())), "10.1.0.1", ports);
            vpn->open("10.8.0.2", crypto::Algorithm::aegis256X2, key);
            return vpn;
        });
    }

    std::unique_ptr<Device> start(const std::vector<std::uint32_t>& ports, int workers) {
        // Made and started inside the client, so that the device opens its sockets in that host's
        // network.
        return client.run([&] {
            auto device = newDevice({"tun0", clientTun.get()}, "10.1.0.1", ports, workers);
            device->Start();
            return device;
        });
    }

    rig::Host client, server;
    Descriptor clientTun, serverTun;
};

} // namespace

TEST(DeviceTest, NamesWhatIsWrongWithItsConfiguration) {
    const DeviceTUNConfig tun{.AddressCIDR = "10.8.0.2/16", .Handle = TunHandle{"lo", 1}, .MTU = 1400};
    const DeviceConnConfig conn{.Callback = [](int) { return true; }, .PeerAddr = "127.0.0.1", .Ports = {4000}};
    const DeviceEncryptionConfig encryption{.Secret = key};
    // Applies one change to a copy of a valid configuration, so that an error can come from
    // nothing else. The first expectation, without a change, shows that the base is accepted.
    auto failure = [&](auto change) {
        auto changed = std::tuple(tun, conn, encryption);
        change(std::get<0>(changed), std::get<1>(changed), std::get<2>(changed));
        auto device = Device::NewDevice(std::get<0>(changed), std::get<1>(changed), {}, std::get<2>(changed));
        return device ? "none" : device.error().text();
    };
    EXPECT_EQ(failure([](auto&, auto&, auto&) {}), "none");
    EXPECT_EQ(failure([](auto& t, auto&, auto&) { t.Count = 2; }), "tun Count > 1 is only supported on Linux");
    EXPECT_EQ(failure([](auto& t, auto&, auto&) { t.Handle.reset(); }), "tun handle is required");
    EXPECT_EQ(failure([](auto& t, auto&, auto&) { t.AddressCIDR.clear(); }), "tun address cidr is required");
    EXPECT_EQ(failure([](auto& t, auto&, auto&) { t.MTU = 0; }), "tun mtu is required");
    EXPECT_EQ(failure([](auto&, auto& c, auto&) { c.PeerAddr.clear(); }),
              "ListenAddr and PeerAddr cannot be both empty");
    EXPECT_EQ(failure([](auto&, auto& c, auto&) { c.Callback = {}; }), "callback function is required");
    EXPECT_EQ(failure([](auto&, auto& c, auto&) { c.Ports.clear(); }), "no ports specified");
    EXPECT_EQ(failure([](auto&, auto& c, auto&) { c.Ports = {0}; }), "invalid port");
    // PeerAddr is still set, so the refusal is due to ListenAddr alone.
    EXPECT_EQ(failure([](auto&, auto& c, auto&) { c.ListenAddr = ":1"; }), "server mode not supported for this OS");
    EXPECT_THAT(failure([](auto&, auto& c, auto&) { c.PeerAddr = "vpn.example"; }), HasSubstr("dial: "));
    EXPECT_EQ(failure([](auto&, auto&, auto& e) { e.Secret.clear(); }), "secret is required");
    EXPECT_EQ(failure([](auto&, auto&, auto& e) { e.Algorithm = crypto::Algorithm(7); }),
              "send encryption: unknown algorithm 7");
}

TEST(DeviceTest, KeepsAFlowOnOneConnection) {
    Bytes packet(24);
    packet[0] = 0x45;
    // Behind a header of 20 bytes the two ports take bytes 20 to 23. With 23 bytes in all the
    // second port is incomplete, and the packet goes to connection 0.
    platform::put16(&packet[20], 0x1234);
    platform::put16(&packet[22], 0x01BB);
    EXPECT_EQ(connectionOf(packet, 3), 2u);
    EXPECT_EQ(connectionOf(packet, 1), 0u);
    packet.pop_back();
    EXPECT_EQ(connectionOf(packet, 3), 0u) << "too short for ports";
}

TEST(DeviceTest, ShrugsOffWhatIsNoDatagramOfTheServer) {
    ServerPort server;
    SocketPair tun;
    const auto device = newDevice({"lo", tun.device.get()}, ServerPort::address, {server.port()});
    device->Start();
    // The server learns the client's address from a datagram, so the client has to speak first.
    put(tun.host, "E: where to answer");
    server.meetClient();

    // The default seed gives the same noise in each run, so a failure can be repeated.
    std::minstd_rand random;
    Bytes noise(1600);
    for (auto& byte : noise) byte = static_cast<std::uint8_t>(random());
    for (int i = 0; i < 100'000; ++i) {
        // One changed byte and a new length from 0 to 1599 make each datagram differ from the last
        // without filling the buffer again. Empty datagrams are among them.
        noise[random() % noise.size()] ^= 0x55;
        server.send({noise.data(), random() % noise.size()});
    }
    std::string arrived;
    // A failed attempt costs the 2 seconds of `get`, so the loop gives up after about 40.
    for (int i = 0; i < 20 && arrived.empty(); ++i) { // until there is room among the noise
        server.sendSealed("E: still there");
        arrived = get(tun.host);
    }
    EXPECT_EQ(arrived, "E: still there");
}

TEST(DeviceTest, ADownloadOnOnePortHidesNoOther) {
    ServerPort busy, quiet;
    SocketPair tun;
    const int room = 1; // for a few packets: the download waits for its reader
    ::setsockopt(tun.device.get(), SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
    const auto device = newDevice({"lo", tun.device.get()}, ServerPort::address, {busy.port(), quiet.port()});
    device->Start();
    // The flows differ in their destination port alone, which is enough to put them on different
    // connections. Both servers need a datagram before they can send.
    put(tun.host, udpTo(1, "where to answer"));
    put(tun.host, udpTo(2, "where to answer"));
    busy.meetClient();
    quiet.meetClient();

    // Of 150 packets 50 are read here, so up to 100 can still be waiting when the echo is sent.
    for (int i = 0; i < 150; ++i) busy.sendSealed("E: download");
    for (int i = 0; i < 50; ++i) EXPECT_EQ(get(tun.host), "E: download");
    quiet.sendSealed("E: echo");
    int before = 0;
    while (get(tun.host) == "E: download") ++before;
    // If the busy port were emptied first, its whole backlog would come before the echo. Fewer
    // than 50 shows that the other port gets its turn in between.
    EXPECT_LT(before, 50);
}

TEST(DeviceTest, ShowsDNSQueriesToItsFilter) {
    struct Filter final : DNSPacketHandler {
        // True means that the filter has taken the packet and the device must not send it; false
        // lets it pass. The bytes are copied because the test uses them after this call, when the
        // view may no longer be valid.
        bool HandleDNSPacket(platform::ByteView packet, std::size_t offset) override {
            // 20 bytes of IP header and 8 of UDP header: the offset is where the DNS message
            // begins.
            EXPECT_EQ(offset, 28u);
            if (platform::textOf(packet).ends_with("passes")) return false;
            return taken.put(Bytes(packet.begin(), packet.end()), platform::Context());
        }
        void Close() override { isClosed = true; }
        platform::Channel<Bytes> taken{8};
        bool isClosed = false;
    };
    Loopback loopback;
    const auto filter = std::make_shared<Filter>();
    ASSERT_TRUE(loopback.device->EnableDNSFilter(filter));
    EXPECT_EQ(loopback.device->EnableDNSFilter(filter).error().text(), "dns filtering already enabled");

    put(loopback.clientHost, udpTo(53, "blocked"));
    put(loopback.clientHost, udpTo(53, "passes"));
    // The filter would keep this text too, so its arrival shows that port 54 isn't offered to it.
    put(loopback.clientHost, udpTo(54, "other"));
    EXPECT_THAT(get(loopback.serverHost), EndsWith("passes"));
    EXPECT_THAT(get(loopback.serverHost), EndsWith("other"));

    const Bytes query = filter->taken.take().value();
    // This way leads past the filter: the same packet, still for port 53, now reaches the server
    // while the filter is in force.
    loopback.device->SendToServer(query);
    EXPECT_THAT(get(loopback.serverHost), EndsWith("blocked"));
    EXPECT_TRUE(loopback.device->WriteToTunnel(platform::bytesOf("E: answer")));
    EXPECT_EQ(get(loopback.clientHost), "E: answer");

    EXPECT_TRUE(loopback.device->DisableDNSFilter());
    EXPECT_TRUE(filter->isClosed);
    EXPECT_EQ(loopback.device->DisableDNSFilter().error().text(), "dns filtering already disabled");
}

TEST(DeviceTest, ChangesServersWhollyOrNotAtAll) {
    Loopback loopback;
    Device& device = *loopback.device;
    // The device has one connection, so a change may name one port, or none to keep what it has.
    EXPECT_EQ(device.UpdateConn("127.77.4.1", {1, 2}).error().text(), "invalid peer count 2; expected 0 / 1");
    EXPECT_THAT(device.UpdateConn("vpn.example", {4000}).error().text(), HasSubstr("reconnect peer: dial: "));
    // Neither refused change may have touched the connection in use.
    put(loopback.clientHost, "E: to the old server");
    EXPECT_EQ(get(loopback.serverHost), "E: to the old server");

    // After a change of the key, what comes under the old one is lost.
    const platform::SecretBytes newKey(32, 0x43);
    ASSERT_TRUE(device.UpdateEncryption({.Secret = newKey}));
    // The server still seals with the old key. Waiting for its count of sent packets makes sure
    // that this one has left before the server gets the new key.
    put(loopback.serverHost, "E: old key");
    while (loopback.vpn->sent == 0) std::this_thread::sleep_for(1ms);
    loopback.vpn->open("10.8.0.2", crypto::Algorithm::aegis256X2, newKey);
    put(loopback.clientHost, "E: new key");
    EXPECT_EQ(get(loopback.serverHost), "E: new key");
    put(loopback.serverHost, "E: new key");
    // A packet let through under the old key would have been waiting here first.
    EXPECT_EQ(get(loopback.clientHost), "E: new key");
}

TEST(DeviceTest, CarriesTrafficBothWays) {
    ROOT_OR_SKIP();
    struct Case {
        std::size_t ports;
        int workers;
    };
    for (const Case& item : {Case{1, 1}, Case{3, 1}, Case{3, 3}}) {
        SCOPED_TRACE(testing::Message() << item.ports << " ports, " << item.workers << " workers");
        Hosts hosts;
        const auto vpn = hosts.newServer(item.ports);
        const auto device = hosts.start(vpn->ports(), item.workers);
        // Adding 1 gives the server's address in the tunnel and adding 2 the client's, once for
        // IPv4 and once for IPv6.
        for (const char* suffix : {"10.8.0.", "fd08::"}) {
            const std::string network = suffix;
            EXPECT_EQ(rig::sendTcp(hosts.client, hosts.server, network + "1", 30'000'000).failure, "");
            EXPECT_EQ(rig::sendTcp(hosts.server, hosts.client, network + "2", 30'000'000).failure, "");
            const auto up = rig::sendUdp(hosts.client, hosts.server, network + "1", 1200, 1000, true);
            const auto down = rig::sendUdp(hosts.server, hosts.client, network + "2", 1200, 1000, true);
            EXPECT_EQ(up.failure + down.failure, "");
            // 1200 times 1000 in both directions makes 2,400,000, so up to a sixth may be lost.
            EXPECT_GT(up.received + down.received, 2'000'000u);
        }
    }
}

// What a client lives through while it sends something.
TEST(DeviceTest, LosesNoTransferToChangesAndBadNetworks) {
    RIG_OR_SKIP();
    Hosts hosts;
    auto vpn = hosts.newServer(3);
    const auto device = hosts.start(vpn->ports(), 1);
    // One in a hundred. The server that takes over later isn't given this setting.
    vpn->faultsPerThousand = 10;
    std::atomic<bool> isDone = false;
    // The future waits in its destructor. Even when an ASSERT leaves the test early, the transfer
    // ends before the flag, the device and the hosts that it uses are destroyed.
    auto transfer = std::async(std::launch::async, [&] {
        auto result = rig::sendTcp(hosts.client, hosts.server, "10.8.0.1", 100'000'000, 20s);
        isDone = true;
        return result;
    });
    // Waits until the current server has counted 200 more, which proves that traffic flows again
    // after the last change. It also stops when the transfer ends, so a tunnel that stays dead
    // leads to a failure and not to an endless loop.
    auto waitForTraffic = [&] {
        const std::size_t before = vpn->received;
        while (!isDone && vpn->received < before + 200) std::this_thread::sleep_for(1ms);
        EXPECT_FALSE(isDone) << "the transfer is too short for the test";
    };

    platform::SecretBytes current = key;
    for (int i = 1; i <= 3; ++i) { // the key is renewed
        waitForTraffic();
        current.assign(32, static_cast<std::uint8_t>(i));
        // The server changes first. What is under way with the old key in the meantime is lost,
        // and TCP has to send it again.
        vpn->open("10.8.0.2", crypto::Algorithm::aegis256X2, current);
        ASSERT_TRUE(device->UpdateEncryption({.Secret = current}));
    }
    waitForTraffic(); // the client moves to another network
    hosts.client.ip("addr add 10.1.0.77/24 dev eth0");
    hosts.client.ip("addr del 10.1.0.2/24 dev eth0");
    // When Linux removes the first address of a network, it can remove the later ones of that
    // network too. This puts the new address back if it went along, and changes nothing otherwise.
    hosts.client.ip("addr replace 10.1.0.77/24 dev eth0");
    // An empty address and no ports keep the server and make the connections anew, now from the
    // new address. It has to run inside the client, whose network the new sockets belong to.
    hosts.client.run([&] { ASSERT_TRUE(device->UpdateConn("", {})); });

    waitForTraffic(); // another server takes over
    // Each server has its own duplicate of the TUN descriptor, so the old one can go without
    // closing it for the next.
    auto next = hosts.newServer(3);
    vpn.reset();
    vpn = std::move(next);
    hosts.client.run([&] {
        // `newServer` opens with the first key, while the client still has the last renewed one,
        // so the key has to change along with the ports.
        ASSERT_TRUE(device->UpdateEncryption({.Secret = key}));
        ASSERT_TRUE(device->UpdateConn("10.1.0.1", vpn->ports()));
    });
    waitForTraffic();
    EXPECT_EQ(transfer.get().failure, "");
}

TEST(DeviceTest, StopsReadingWhenTheInterfaceIsGone) {
    RIG_OR_SKIP();
    struct Recorder final : log::Handler, std::enable_shared_from_this<Recorder> {
        bool Enabled(const platform::Context&, log::Level) const override { return true; }
        platform::Result<> Handle(const platform::Context&, const log::Record& record) override {
            if (record.message.starts_with("Stopping TUN reader (reason - external) error: ")) seen.resolve();
            return {};
        }
        std::string Identifier() const override { return "recorder"; }
        // Loggers derived with attributes or groups keep this same handler, so their records reach
        // the same promise.
        std::shared_ptr<log::Handler> WithAttrs(const log::Attributes&) override { return shared_from_this(); }
        std::shared_ptr<log::Handler> WithGroup(const std::string&) override { return shared_from_this(); }
        platform::Promise<> seen;
    };
    const auto recorder = std::make_shared<Recorder>();
    // The default logger belongs to the whole process, so it is kept here and put back at the end.
    const log::Logger before = log::Logger::Default();
    log::Logger logger;
    ASSERT_TRUE(logger.Construct());
    logger.AddHandler(recorder);
    // In force before the device exists, so that its messages reach the recorder from the start.
    logger.SetAsDefault();

    Hosts hosts;
    const auto vpn = hosts.newServer(1);
    const auto device = hosts.start(vpn->ports(), 1);
    hosts.client.ip("link del tun0");
    EXPECT_TRUE(recorder->seen.wait(platform::Context().withTimeout(5s)));
    device->Stop();
    before.SetAsDefault();
}
