#include "platform/network/InterfaceUdpSession.h"

#include "platform/Channel.h"
#include "platform/Descriptor.h"
#include "rig/Network.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace platform {

using namespace std::chrono_literals;
using Session = tunnel::UdpSession;

TEST(InterfaceUdpSession, ExchangesDatagramsOnceItsInterfaceIsThere) {
    RIG_OR_SKIP();
    const Context limit = Context().withTimeout(10s);
    rig::Host client, server;
    rig::connect(client, "later0", "10.1.0.2/24", server, "eth0", "10.1.0.1/24");

    Channel<Session::State> states(9);
    Channel<std::string> received(9);
    auto session = client.run([] { return openUdpSession("tun0", "10.1.0.1", "53"); });
    session->observeState([&](Session::State state) { states.tryPut(state); });
    session->setReadHandler([&](const Bytes& datagram) { received.tryPut(std::string(textOf(datagram))); });
    while (states.take(limit) != Session::State::waiting) ASSERT_FALSE(limit.done());
    EXPECT_FALSE(session->isViable());

    client.ip("link set later0 down name tun0");
    client.ip("link set tun0 up");
    EXPECT_EQ(states.take(limit), Session::State::ready);
    EXPECT_TRUE(session->isViable());

    server.run([&] {
        Descriptor socket(::socket(AF_INET, SOCK_DGRAM, 0));
        const timeval patience{.tv_sec = 10};
        ::setsockopt(socket.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(53)};
        ASSERT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        session->write({'h', 'i'}, [](const Result<>& written) { EXPECT_TRUE(written); });
        char text[9];
        socklen_t length = sizeof address;
        EXPECT_EQ(::recvfrom(socket.get(), text, sizeof text, 0, reinterpret_cast<sockaddr*>(&address), &length), 2);
        ::sendto(socket.get(), "there", 5, 0, reinterpret_cast<const sockaddr*>(&address), length);
    });
    EXPECT_EQ(received.take(limit), "there");
}

TEST(InterfaceUdpSession, FailsWithoutAnAddress) {
    for (auto [host, port] : {std::pair("host.example", "53"), {"192.0.2.1", "dns"}}) {
        Channel<Session::State> states(9);
        auto session = openUdpSession("lo", host, port);
        session->observeState([&](Session::State state) { states.tryPut(state); });
        EXPECT_EQ(states.take(), Session::State::failed);
    }
}

} // namespace platform
