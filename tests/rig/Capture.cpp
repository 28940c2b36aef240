/*
 * Records the IP packets of one interface through a packet socket that is opened inside the host's
 * network namespace. A background task moves them from the socket into a list, reduced to
 * addresses, ports and the start of UDP content, and take hands that list over. The mutex guards
 * the list and also covers the reading from the socket, on which take relies to miss nothing.
 */
#include "rig/Capture.h"

#include <arpa/inet.h>
#include <array>
#include <fmt/format.h>
#include <linux/if_ether.h>
#include <linux/if_packet.h>
#include <net/if.h>
#include <netinet/in.h>
#include <poll.h>
#include <span>
#include <stdexcept>

namespace rig {

using namespace std::chrono_literals;

namespace {

Capture::Packet describe(std::span<const std::uint8_t> packet) {
    Capture::Packet result;
    const bool isV4 = packet[0] >> 4 == 4;
    // An IPv4 header gives its length in words of four bytes: a first byte of 0x45 means version 4
    // and 5 * 4 = 20 bytes. The IPv6 header always has 40; extension headers are not followed.
    const std::size_t header = isV4 ? (packet[0] & 15u) * 4u : 40;
    if (packet.size() < (isV4 ? 20u : 40u)) return result;
    char text[INET6_ADDRSTRLEN];
    const int family = isV4 ? AF_INET : AF_INET6;
    result.source = ::inet_ntop(family, &packet[isV4 ? 12 : 8], text, sizeof text);
    result.destination = ::inet_ntop(family, &packet[isV4 ? 16 : 24], text, sizeof text);
    result.protocol = packet[isV4 ? 9 : 6];
    if ((result.protocol == IPPROTO_UDP || result.protocol == IPPROTO_TCP) && packet.size() >= header + 4) {
        // Ports are in network byte order, high byte first: 0x01 0xBB is 1 * 256 + 187 = 443.
        result.sourcePort = packet[header] << 8 | packet[header + 1];
        result.destinationPort = packet[header + 2] << 8 | packet[header + 3];
    }
    if (result.protocol == IPPROTO_UDP && packet.size() > header + 8)
        result.content.assign(packet.begin() + header + 8, packet.end());
    return result;
}

} // namespace

std::string Capture::Packet::text() const {
    return fmt::format("{}:{} > {}:{} protocol {}", source, sourcePort, destination, destinationPort, protocol);
}

Capture::Capture(const Host& host, const std::string& interface) {
    host.run([&] {
        // SOCK_DGRAM strips the link header, so a packet starts with its IP header. Protocol 0
        // receives nothing until bind names the interface and the protocols.
        socket_ = platform::Descriptor(::socket(AF_PACKET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        int size = 32 << 20;
        ::setsockopt(socket_.get(), SOL_SOCKET, SO_RCVBUFFORCE, &size, sizeof size);
        sockaddr_ll address{};
        address.sll_family = AF_PACKET;
        address.sll_protocol = htons(ETH_P_ALL);
        address.sll_ifindex = static_cast<int>(::if_nametoindex(interface.c_str()));
        if (::bind(socket_.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
            throw std::runtime_error("can't capture on " + interface);
    });
    reader_ = platform::Task<>("capture", [this](const platform::Context& context) { read(context); });
}

void Capture::read(const platform::Context& context) {
    std::array<std::uint8_t, 128> head;
    // The context's descriptor wakes the poll when the task is to stop, since there is no timeout.
    pollfd events[] = {{socket_.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
    while (!context.done()) {
        ::poll(events, 2, -1);
        // Taken before the first recvfrom and held until the socket is empty, so no packet is ever
        // out of the socket but not yet in the list while the lock is free.
        std::lock_guard guard(mutex_);
        for (;;) {
            sockaddr_ll from{};
            socklen_t length = sizeof from;
            const ssize_t size =
                ::recvfrom(socket_.get(), head.data(), head.size(), 0, reinterpret_cast<sockaddr*>(&from), &length);
            if (size < 0) break;
            const auto kind = ntohs(from.sll_protocol);
            if (size >= 20 && (kind == ETH_P_IP || kind == ETH_P_IPV6))
                packets_.push_back(describe({head.data(), static_cast<std::size_t>(size)}));
        }
    }
}

std::vector<Capture::Packet> Capture::take() {
    // The kernel hands a packet to the capture before the call that sent it returns: one look empties the socket.
    for (pollfd event{socket_.get(), POLLIN, 0}; ::poll(&event, 1, 0) > 0;) std::this_thread::yield();
    // If the reader has just emptied the socket, it still holds the lock, and waiting for it here
    // brings in its last packets.
    std::lock_guard guard(mutex_);
    return std::exchange(packets_, {});
}

} // namespace rig
