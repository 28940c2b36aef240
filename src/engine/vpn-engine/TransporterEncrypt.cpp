/*
 * Carries packets from the tunnel interface to the server. Each worker reads a batch under the
 * lock and draws a ticket, then offers DNS queries to the handler and seals the other packets in
 * parallel with other workers. It sends when its ticket comes up, which keeps the order of
 * reading. Keys and handler are loaded once per batch, sockets at each send. `send` and
 * `sendOverAll` go past the tickets, for callers outside the workers.
 */
#include "engine/vpn-engine/TransporterEncrypt.h"

#include "engine/dns-filter/dnspacket/DNSPacket.h"
#include "engine/log/Logger.h"
#include "platform/packets/Datagrams.h"

#include <cerrno>
#include <poll.h>

namespace engine::vpn_engine {

std::size_t connectionOf(platform::ByteView packet, std::size_t connections) {
    if (connections <= 1 || packet.empty()) return 0;
    // The low bytes of both ports, after an IPv4 header. Their sum is the same for the answers.
    const std::size_t ports = (packet[0] & 0x0F) * std::size_t{4};
    if (packet.size() < ports + 4) return 0;
    // A first byte of 0x45 puts the ports at byte 20. Ports 50000 and 443 end in 0x50 and 0xBB, 80
    // + 187 = 267, cut to 11 in 8 bits; of 3 connections that picks number 2. A flow thus stays on
    // one connection and in order.
    return static_cast<std::uint8_t>(packet[ports + 1] + packet[ports + 3]) % connections;
}

TransporterEncrypt::TransporterEncrypt(const Tunnel& tunnel, const Connections& connections,
                                       const platform::Published<crypto::Send>& encryption,
                                       const platform::Published<DNSPacketHandler>& dnsHandler)
    : tunnel_(tunnel), connections_(connections), encryption_(encryption), dnsHandler_(dnsHandler),
      queue_(tunnel.ifName) {}

void TransporterEncrypt::work() {
    platform::TunReader reader(tunnel_.tun);
    std::vector<platform::DatagramSender> senders(connections_.size());

    while (true) {
        std::unique_lock reading(workers_.reading);
        // No ticket has been drawn yet, so leaving here makes nobody wait; the lock is released on
        // the way out, and the next worker can see the end too.
        if (!read(reader)) break;
        const std::uint32_t ticket = workers_.draw();
        reading.unlock();

        const auto encryption = encryption_.load();
        const auto dnsHandler = dnsHandler_.load();
        platform::Duration waited{};
        for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) {
            if (dnsHandler && isTaken(packet, dnsHandler.get())) continue;
            const std::size_t index = connectionOf(packet, connections_.size());
            platform::DatagramSender& sender = senders[index];
            const std::size_t size = packet.size() + encryption->overhead();
            auto room = sender.room(size);
            // The sender is full before the batch is done. What it holds may go out only in this
            // worker's turn, or it would overtake earlier batches. The turn is then kept until
            // `pass`, so awaiting the same ticket again returns at once.
            if (room.empty()) {
                workers_.await(ticket);
                waited += sender.send(connections_[index]->socket()->get());
                room = sender.room(size);
            }
            if (const auto datagram = encryption->Encrypt(room, packet); !datagram.empty()) sender.add(datagram.size());
        }
        // This is reached even when the handler took every packet: a ticket that is not passed on
        // would block all later ones.
        workers_.await(ticket);
        for (std::size_t i = 0; i < senders.size(); ++i)
            if (!senders[i].empty()) waited += senders[i].send(connections_[i]->socket()->get());
        // Reported before the turn is passed on, so that two workers never do it at the same time.
        queue_.sent(waited);
        workers_.pass();
    }
    log::Debug("Stopped TransporterEncrypt worker");
}

/// Waits for packets and takes them in; false when there will be none any more.
bool TransporterEncrypt::read(platform::TunReader& reader) {
    const platform::Context& context = workers_.context();
    const std::stop_token stop = context.token();
    // After a batch that filled the reader, more is probably waiting, so the first attempt skips
    // the poll. Every further one polls, which also wakes up when the context ends.
    for (bool mayHaveMore = reader.isFull(); !stop.stop_requested(); mayHaveMore = false) {
        if (!mayHaveMore) {
            pollfd watched[] = {{tunnel_.tun.descriptor(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
            ::poll(watched, 2, -1);
        }
        const int error = reader.fill();
        if (error == 0) return true;
        if (error == EAGAIN) continue;
        // Some errors mean that the interface is gone for good, and the worker ends; others are
        // retried after a pause, which keeps the loop from spinning.
        if (tunnel_.StopReading(error)) {
            log::Debug("Stopping TUN reader (reason - external) error: {}", platform::posixError(error).text());
            return false;
        }
        context.sleep(std::chrono::milliseconds(10)); // it may take a while to pass
    }
    log::Debug("Stopped TUN reader (reason - closed)");
    return false;
}

bool TransporterEncrypt::isTaken(platform::ByteView packet, DNSPacketHandler* handler) const {
    const std::ptrdiff_t offset = dnspacket::IndexDNSMessage(packet);
    return offset >= 0 && handler->HandleDNSPacket(packet, static_cast<std::size_t>(offset));
}

void TransporterEncrypt::send(platform::ByteView packet) const {
    send(packet, *connections_[connectionOf(packet, connections_.size())]);
}

void TransporterEncrypt::sendOverAll(platform::ByteView packet) const {
    for (const auto& connection : connections_) send(packet, *connection);
}

// Uses a sender of its own and takes no ticket, so the packet may overtake those of the workers.
// The DNS handler is not asked, or a query that it has let pass would come back to it.
void TransporterEncrypt::send(platform::ByteView packet, const ConnClient& connection) const {
    const auto encryption = encryption_.load();
    platform::DatagramSender sender;
    const auto sealed = encryption->Encrypt(sender.room(packet.size() + encryption->overhead()), packet);
    if (sealed.empty()) return;
    sender.add(sealed.size());
    sender.send(connection.socket()->get());
}

} // namespace engine::vpn_engine
