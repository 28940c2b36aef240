/*
 * Carries IP packets between a tun device and VPN clients on several UDP ports, with one thread
 * for each direction. carryIn() decrypts datagrams and notes where each client was heard;
 * carryOut() finds the session for a packet's destination, encrypts and sends to the place noted.
 * The list of sessions is never changed in place: open(), close() and forgetPreviousKey() copy it
 * under `changing_` and store the new one, while the two threads go on with the list they loaded.
 * Only Whereabouts changes in place, through atomics.
 */
#include "peer/tunnel/VpnTunnel.h"

#include "platform/Dial.h"

#include <algorithm>
#include <cstring>
#include <poll.h>
#include <random>
#include <stdexcept>

namespace peer {

using namespace engine::crypto;
using platform::Context;
using platform::Descriptor;

namespace {

// Puts address and port into one number, so that a single atomic holds both and never a mix of two
// clients. Both stay in network order: the address 0x0100007F and the port 0x5C11 as stored give
// 0x0100007F5C11.
std::uint64_t packed(const sockaddr_in& address) {
    return std::uint64_t{address.sin_addr.s_addr} << 16 | address.sin_port;
}
sockaddr_in unpacked(std::uint64_t address) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_addr.s_addr = static_cast<std::uint32_t>(address >> 16);
    result.sin_port = static_cast<std::uint16_t>(address);
    return result;
}

/// The port of a flow, as the client picks it too.
std::size_t portOf(platform::ByteView packet, std::size_t count) {
    // The low half of the first byte counts words of four bytes: 0x45 means 20. The ports follow,
    // and their low bytes are added, which gives both directions of a flow the same result. Ports
    // 50001 and 443 have the low bytes 81 and 187; that is 268, then 12, and with five sockets
    // index 2. A packet too short for ports gets 0.
    const std::size_t ports = (packet[0] & 0x0F) * std::size_t{4};
    return count == 1 || packet.size() < ports + 4 ? 0 : (packet[ports + 1] + packet[ports + 3]) % 256 % count;
}

} // namespace

struct VpnTunnel::Keys {
    std::shared_ptr<Send> send;
    std::shared_ptr<Receive> receive;
    std::shared_ptr<const Keys> previous; // until the client has shown that it has these
};

/// Where a client was last heard.
struct VpnTunnel::Whereabouts {
    explicit Whereabouts(std::size_t ports) : clients(ports) {}

    std::vector<std::atomic<std::uint64_t>> clients; // on each port; 0 for nowhere
    // Where carryOut() turns when the client hasn't been heard on the port of a flow.
    std::atomic<std::size_t> lastPort = 0;
};

/// Never changes: another key makes another session. So a packet costs no lock.
struct VpnTunnel::Session {
    in_addr internal;
    std::shared_ptr<const Keys> keys;
    // Shared by all copies of the session, so a new key or a new list doesn't lose the client's
    // place.
    std::shared_ptr<Whereabouts> whereabouts;
};

/// Does to datagrams what bad networks do. For one thread.
class VpnTunnel::Spoiler {
public:
    explicit Spoiler(const std::atomic<int>& perThousand) : perThousand_(perThousand) {}

    /// Calls `pass` for what arrives in place of `datagram`.
    template <class F>
    void operator()(std::span<std::uint8_t> datagram, F&& pass) {
        // Read anew for each datagram, as it may change while the tunnel runs.
        const int rate = perThousand_;
        if (rate == 0) return pass(datagram);
        // A datagram held back comes out before the 21st that follows it, so it arrives late and
        // out of order. It isn't counted or released while the rate is 0.
        if (!held_.empty() && ++age_ > 20) {
            auto late = std::exchange(held_, {});
            pass(std::span(late));
        }
        // With a rate of 20, the numbers 0 to 19 of 0 to 999 spoil a datagram, which is 2 in 100.
        // The kinds of damage then take turns.
        if (static_cast<int>(random_() % 1000) >= rate) return pass(datagram);
        switch (kind_++ % 4) {
        case 0: return; // lost
        case 1: {
            // Taken before the first pass, because carryIn() decrypts in place and would leave
            // nothing to repeat.
            platform::Bytes copy(datagram.begin(), datagram.end());
            pass(datagram);
            return pass(std::span(copy));
        }
        case 2: datagram[random_() % datagram.size()] ^= 0x10; return pass(datagram);
        default: held_.assign(datagram.begin(), datagram.end()); age_ = 0;
        }
    }

private:
    const std::atomic<int>& perThousand_;
    // Has its default seed, so each run draws the same numbers.
    std::minstd_rand random_;
    unsigned kind_ = 0;
    platform::Bytes held_;
    int age_ = 0;
};

VpnTunnel::VpnTunnel(Descriptor tun, const std::string& address, std::size_t ports)
    : tun_(std::move(tun)), sessions_(std::make_shared<const Sessions>()) {
    for (std::size_t i = 0; i < ports; ++i) {
        // The port stays 0, so the system picks a free one for each socket; ports() tells which.
        sockaddr_in local{};
        local.sin_family = AF_INET;
        local.sin_addr = platform::parseIPv4(address).value();
        sockets_.emplace_back(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        if (::bind(sockets_.back().get(), reinterpret_cast<const sockaddr*>(&local), sizeof local) != 0)
            throw std::runtime_error(platform::lastPosixError("bind " + address).text());
        platform::tuneDatagramSocket(sockets_.back().get());
    }
    // The threads start when `sockets_` is complete, as they go through it without a lock.
    in_ = platform::Task<>("server in", [this](const Context& context) { carryIn(context); });
    out_ = platform::Task<>("server out", [this](const Context& context) { carryOut(context); });
}

VpnTunnel::~VpnTunnel() = default;

// In the order of `sockets_`, so a position here is also the index that portOf() gives.
std::vector<std::uint32_t> VpnTunnel::ports() const {
    std::vector<std::uint32_t> ports;
    for (const Descriptor& socket : sockets_) {
        sockaddr_in local{};
        socklen_t size = sizeof local;
        ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&local), &size);
        ports.push_back(ntohs(local.sin_port));
    }
    return ports;
}

// Adds a client, or gives a known one a new key. Its old key stays valid beside the new one,
// because the client may go on using it for a while.
void VpnTunnel::open(const std::string& internalAddress, Algorithm algorithm, platform::ByteView key) {
    const in_addr internal = platform::parseIPv4(internalAddress).value();
    auto keys = std::make_shared<Keys>();
    // A key that is refused throws here, before anything has changed.
    keys->send = Send::NewSend(algorithm, true, key).value();
    keys->receive = Receive::NewReceive(algorithm, true, key).value();

    // Held from load to store; otherwise two changes at once could each start from the same list,
    // and one would be lost.
    std::lock_guard guard(changing_);
    Sessions sessions = *sessions_.load();
    const auto found = std::ranges::find(sessions, internal.s_addr, [](const Session& s) { return s.internal.s_addr; });
    if (found != sessions.end()) {
        // Made without the old `previous`, so there are never more than two keys. When B follows A
        // and then C comes, B and C are valid and A is gone.
        keys->previous = std::make_shared<const Keys>(found->keys->send, found->keys->receive);
        found->keys = std::move(keys);
    } else {
        sessions.push_back({internal, std::move(keys), std::make_shared<Whereabouts>(sockets_.size())});
    }
    sessions_.store(std::make_shared<const Sessions>(std::move(sessions)));
}

// Without such a session the list stays the same in content. A thread that still works with the
// old list keeps it alive through its pointer.
void VpnTunnel::close(const std::string& internalAddress) {
    const in_addr internal = platform::parseIPv4(internalAddress).value();
    std::lock_guard guard(changing_);
    Sessions sessions = *sessions_.load();
    std::erase_if(sessions, [&](const Session& session) { return session.internal.s_addr == internal.s_addr; });
    sessions_.store(std::make_shared<const Sessions>(std::move(sessions)));
}

void VpnTunnel::carryIn(const Context& context) {
    platform::DatagramReceiver receiver;
    platform::TunWriter writer(tun_);
    Spoiler spoil(faultsPerThousand);
    std::vector<pollfd> watched;
    // Sockets come first, so an index here is also that of the port; the descriptor that ends the
    // thread is last.
    for (const Descriptor& socket : sockets_) watched.push_back({socket.get(), POLLIN, 0});
    watched.push_back({context.descriptor(), POLLIN, 0});

    while (!context.done()) {
        ::poll(watched.data(), watched.size(), -1);
        // One list serves the whole round, and the pointer keeps it alive while openFor() refers
        // to its sessions.
        const auto sessions = sessions_.load();
        for (std::size_t port = 0; port < sockets_.size(); ++port) {
            if (!watched[port].revents || receiver.fill(sockets_[port].get()) != 0) continue;
            for (auto datagram = receiver.next(); !datagram.empty(); datagram = receiver.next())
                spoil(datagram, [&](std::span<std::uint8_t> arrived) {
                    const auto packet = openFor(*sessions, port, receiver.source(), arrived);
                    if (packet.empty()) return;
                    ++received;
                    // The packet lies inside `arrived`, as it was decrypted in place. In the
                    // receiver's own memory it can wait for the flush; a repeated or late one is
                    // in a buffer of the Spoiler's that ends with this call.
                    const bool isOwn = arrived.data() == datagram.data();
                    isOwn ? writer.add(packet) : static_cast<void>(tun_.write(packet)); // a copy doesn't last
                });
            // Before the receiver is filled again, since the packets waiting lie in its memory.
            writer.flush();
        }
    }
}

// Decrypts a datagram in place and gives the packet within it, or nothing when no key fits.
std::span<std::uint8_t> VpnTunnel::openFor(const Sessions& sessions, std::size_t port, const sockaddr_in& source,
                                           std::span<std::uint8_t> datagram) {
    const std::uint64_t client = packed(source);
    auto isKnown = [&](const Session& session) { return session.whereabouts->clients[port] == client; };
    const auto known = std::ranges::find_if(sessions, isKnown);
    // The usual case: this address is known on this port and its client has a single key. If that
    // fails the datagram is dropped, without a try at other sessions.
    if (known != sessions.end() && !known->keys->previous)
        return known->keys->receive->Decrypt(datagram).value_or(std::span<std::uint8_t>());

    // Any client may have moved here, or changed its key: opening spoils what doesn't fit, so it gets a copy.
    const platform::Bytes original(datagram.begin(), datagram.end());
    for (const Session& session : sessions) {
        // The newest key first, then the one before it.
        for (const Keys* candidate = session.keys.get(); candidate; candidate = candidate->previous.get()) {
            std::ranges::copy(original, datagram.begin());
            const auto packet = candidate->receive->Decrypt(datagram);
            if (!packet) continue;
            // The place is noted only after a key has fitted, so a datagram that doesn't open
            // can't move a client.
            session.whereabouts->clients[port] = client;
            session.whereabouts->lastPort = port;
            // The client has now used its new key, so the old one can go. One that opens with the
            // old key leaves both in place.
            if (candidate == session.keys.get() && candidate->previous) forgetPreviousKey(session.keys);
            return *packet;
        }
    }
    return {};
}

// Looks for the very keys that the caller saw. If open() has replaced them meanwhile, nothing
// matches and the newer pair stays. The copy refers to the same Send and Receive, so their state
// goes on.
void VpnTunnel::forgetPreviousKey(const std::shared_ptr<const Keys>& keys) {
    std::lock_guard guard(changing_);
    Sessions sessions = *sessions_.load();
    for (Session& session : sessions)
        if (session.keys == keys) session.keys = std::make_shared<const Keys>(keys->send, keys->receive);
    sessions_.store(std::make_shared<const Sessions>(std::move(sessions)));
}

void VpnTunnel::carryOut(const Context& context) {
    platform::TunReader reader(tun_);
    platform::DatagramSender sender;
    // Room for the largest IP packet and what encryption adds; used only while faults are on.
    platform::Bytes sealed(65536 + 64);
    Spoiler spoil(faultsPerThousand);
    // What `sender` holds goes to one client, through one port.
    std::size_t port = 0;
    // No client has the value 0, so the first packet always sets both variables, and the send()
    // before that finds nothing to do.
    std::uint64_t client = 0;
    auto send = [&] {
        const sockaddr_in peer = unpacked(client);
        if (!sender.empty()) sender.send(sockets_[port].get(), &peer);
    };

    while (!context.done()) {
        // Nothing to read: sleep until the device has a packet or the thread is to end.
        if (reader.fill() != 0) {
            pollfd watched[] = {{tun_.descriptor(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
            ::poll(watched, 2, -1);
            continue;
        }
        const auto sessions = sessions_.load();
        for (auto packet = reader.next(); !packet.empty(); packet = reader.next()) {
            const Session* session = sessionFor(packet, *sessions);
            if (!session) continue;
            const Whereabouts& whereabouts = *session->whereabouts;
            std::size_t wantedPort = portOf(packet, sockets_.size());
            // With four ports, a flow may belong to port 2 while the client was heard only on port
            // 1; then port 1 is used.
            if (whereabouts.clients[wantedPort] == 0) wantedPort = whereabouts.lastPort;
            const std::uint64_t wantedClient = whereabouts.clients[wantedPort];
            if (wantedClient == 0) continue; // never heard
            // What has gathered is for the old destination and must leave before the variables
            // change.
            if (wantedPort != port || wantedClient != client) {
                send();
                port = wantedPort;
                client = wantedClient;
            }
            const Keys& keys = *session->keys;
            // The old key until the client has shown the new one, as it might not be able to open
            // anything else yet.
            Send& key = keys.previous ? *keys.previous->send : *keys.send;
            ++sent;
            auto add = [&](std::size_t size, auto write) {
                auto room = sender.room(size);
                // No room means that the batch is full; sending it makes room, and the second
                // request gets it.
                if (room.empty()) {
                    send();
                    room = sender.room(size);
                }
                write(room);
                sender.add(size);
            };
            const std::size_t size = packet.size() + key.overhead();
            // Without faults the packet is encrypted straight into the sender's memory. With them
            // it goes through `sealed`, because it may be altered, repeated or left out.
            if (faultsPerThousand == 0) {
                add(size, [&](std::span<std::uint8_t> room) { key.Encrypt(room, packet); });
                continue;
            }
            spoil(key.Encrypt(sealed, packet), [&](std::span<const std::uint8_t> datagram) {
                add(datagram.size(), [&](std::span<std::uint8_t> room) { std::ranges::copy(datagram, room.begin()); });
            });
        }
        // Nothing may stay behind here, as the loop could now sleep until the next packet.
        send();
    }
}

// 20 bytes is the shortest IPv4 header, and its destination is in bytes 16 to 19, in network order
// like `internal`. With two clients or none, a packet that matches no session is dropped.
const VpnTunnel::Session* VpnTunnel::sessionFor(platform::ByteView packet, const Sessions& sessions) {
    if (packet.size() >= 20 && packet[0] >> 4 == 4)
        for (const Session& session : sessions)
            if (std::memcmp(&packet[16], &session.internal, 4) == 0) return &session;
    return sessions.size() == 1 ? &sessions.front() : nullptr; // IPv6, or networks behind the only client
}

} // namespace peer
