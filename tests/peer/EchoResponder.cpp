#include "peer/EchoResponder.h"

#include "platform/packets/IpPacket.h"

#include <algorithm>
#include <poll.h>
#include <sys/socket.h>

namespace peer {

namespace {

void turnAround(std::span<std::uint8_t> packet) {
    std::swap_ranges(&packet[12], &packet[16], &packet[16]); // the checksum is a sum: it stays right
    const std::size_t header = (packet[0] & 0x0F) * std::size_t{4};
    constexpr std::uint8_t icmp = 1, echoRequest = 8, echoReply = 0;
    if (packet[9] != icmp || packet.size() < header + 8 || packet[header] != echoRequest) return;
    packet[header] = echoReply;
    platform::writeChecksum(packet.subspan(header), 2);
}

} // namespace

EchoResponder::EchoResponder() {
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, ends)) return;
    serversEnd_ = platform::Descriptor(ends[0]);
    auto tun = std::make_shared<platform::Tun>(platform::Descriptor(ends[1]));
    answering_ = platform::Task<>("echo", [tun](const platform::Context& context) {
        platform::TunReader reader(*tun);
        while (!context.done()) {
            pollfd waits[] = {{tun->descriptor(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
            ::poll(waits, 2, -1);
            if (waits[0].revents & POLLHUP) return;
            if (reader.fill() != 0) continue;
            for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) {
                if (packet.size() < 20 || packet[0] >> 4 != 4) continue;
                turnAround(packet);
                tun->write(packet);
            }
        }
    });
}

} // namespace peer
