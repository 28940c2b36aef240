/*
 * Sends datagrams with a DatagramSender over real UDP sockets and checks that a DatagramReceiver
 * gives them back one by one, in order and in their sizes. The bytes of a datagram all hold its
 * number, which shows the receiving side what was lost, swapped or cut wrongly. One test crosses a
 * link between two hosts at two MTUs, the other stays on loopback.
 */
#include "platform/packets/Datagrams.h"

#include "platform/Dial.h"
#include "rig/Network.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <poll.h>

using namespace platform;

namespace {

sockaddr_in addressOf(const char* text, int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(port));
    address.sin_addr = parseIPv4(text).value();
    return address;
}

Descriptor listener(const sockaddr_in& address) {
    Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    EXPECT_EQ(::bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    tuneDatagramSocket(socket.get());
    return socket;
}

// Room is reserved, filled and only then committed. A sender without enough room gives an empty
// span and fails the assertion, so a caller that may fill it up has to send first.
void add(DatagramSender& sender, std::size_t size, std::uint8_t content) {
    const auto room = sender.room(size);
    ASSERT_EQ(room.size(), size);
    std::ranges::fill(room, content);
    sender.add(size);
}

/// The sizes of the datagrams, as long as each holds its number.
std::vector<std::size_t> receive(int socket, std::size_t count) {
    std::vector<std::size_t> sizes;
    DatagramReceiver receiver;
    pollfd readable{socket, POLLIN, 0};
    // Each wait ends after two seconds, so a lost datagram gives a shorter list instead of a test
    // that hangs.
    while (sizes.size() < count && ::poll(&readable, 1, 2000) > 0 && receiver.fill(socket) == 0)
        for (auto datagram = receiver.next(); !datagram.empty(); datagram = receiver.next()) {
            // The count so far is the number expected next. It is compared with a single byte, so
            // no more than 256 datagrams can be told apart.
            EXPECT_EQ(datagram.front(), sizes.size());
            EXPECT_EQ(datagram.back(), sizes.size());
            sizes.push_back(datagram.size());
        }
    return sizes;
}

} // namespace

TEST(DatagramTest, ArriveSinglyAndInOrderWhateverTheLinkTakes) {
    RIG_OR_SKIP();
    rig::Host a, b;
    rig::connect(a, "eth0", "10.1.0.1/24", b, "eth0", "10.1.0.2/24");
    const sockaddr_in address = addressOf("10.1.0.2", 4000);
    const Descriptor receiver = b.run([&] { return listener(address); });
    const Descriptor socket = a.run([&] { return dialUdp(address, {}).value(); });
    tuneDatagramSocket(socket.get());

    // 1472 bytes, 8 of UDP header and 20 of IPv4 header fill an MTU of 1500 exactly. The long row
    // of equal sizes can be joined, while the sizes after it go up and down and force bundles to
    // end.
    std::vector<std::size_t> sizes(100, 1472);
    for (const std::size_t size : {900, 900, 20, 1472, 1, 1472, 1472, 60}) sizes.push_back(size);
    for (const bool joins : {canJoinDatagrams(), false}) {
        for (const int mtu : {1500, 1000}) { // the smaller one refuses bundles and fragments datagrams
            a.ip("link set eth0 mtu " + std::to_string(mtu));
            DatagramSender sender(joins);
            for (std::size_t i = 0; i < sizes.size(); ++i) {
                // An empty room means that the sender is full; sending empties it, and the add
                // below finds room again.
                if (sender.room(sizes[i]).empty()) sender.send(socket.get());
                add(sender, sizes[i], static_cast<std::uint8_t>(i));
            }
            sender.send(socket.get());
            EXPECT_TRUE(sender.empty());
            EXPECT_EQ(receive(receiver.get(), sizes.size()), sizes) << "mtu " << mtu << ", joins " << joins;
        }
    }
}

TEST(DatagramTest, AreSentDespiteAnEarlierRefusal) {
    const sockaddr_in address = addressOf("127.77.3.1", 4001);
    const Descriptor socket = dialUdp(address, {}).value();
    DatagramSender sender;
    add(sender, 100, 0);
    sender.send(socket.get()); // nobody listens: the refusal comes with the next send
    const Descriptor receiver = listener(address);
    for (std::uint8_t i = 0; i < 3; ++i) add(sender, 100, i);
    // On a connected socket the kernel reports the earlier refusal as the error of this send and
    // transmits nothing in that call. All three arrive only if the sender tries again.
    sender.send(socket.get());
    EXPECT_EQ(receive(receiver.get(), 3), std::vector<std::size_t>(3, 100));
}
