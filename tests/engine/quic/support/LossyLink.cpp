/*
 * Relays UDP datagrams between clients and one server on a thread of its own, losing, doubling or
 * holding some back. Every datagram read, from either side, goes through one function that decides
 * its fate and files it under the time it is due; the loop then sends what is due. Each client
 * gets its own socket towards the server, which lets the answers find their way back.
 */
#include "engine/quic/support/LossyLink.h"

#include "platform/Bytes.h"

#include <map>
#include <poll.h>
#include <random>
#include <sys/socket.h>

namespace engine::quic {

using namespace std::chrono_literals;
using platform::Bytes;

namespace {

struct Datagram {
    int socket;
    sockaddr_in destination;
    Bytes data;
};

std::optional<Bytes> receive(int socket, sockaddr_in& sender) {
    // Large enough for the biggest UDP datagram, so none is cut short. An empty datagram gives
    // empty data, while no value means that there is nothing to read now.
    Bytes data(65536);
    socklen_t length = sizeof sender;
    const ssize_t size =
        ::recvfrom(socket, data.data(), data.size(), MSG_DONTWAIT, reinterpret_cast<sockaddr*>(&sender), &length);
    if (size < 0) return std::nullopt;
    data.resize(static_cast<std::size_t>(size));
    return data;
}

} // namespace

LossyLink::LossyLink(const sockaddr_in& server, Settings settings)
    : server_(server), settings_(settings), clientSide_(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
    address_ = server;
    // Port 0 lets the system choose one, and getsockname() below reads it back. This is done
    // before the thread starts, so address_ does not change while it runs.
    address_.sin_port = 0;
    socklen_t length = sizeof address_;
    ::bind(clientSide_.get(), reinterpret_cast<sockaddr*>(&address_), sizeof address_);
    ::getsockname(clientSide_.get(), reinterpret_cast<sockaddr*>(&address_), &length);
    thread_ = platform::Task<>("lossy-link", [this](const platform::Context& context) { forward(context); });
}

// The thread is the last member and so is destroyed first, before the socket and the counter it
// uses.
LossyLink::~LossyLink() = default;

void LossyLink::forward(const platform::Context& context) {
    std::mt19937 random(settings_.seed);
    // Draws from 0 up to but not including 1, so a share of 0 never happens and a share of 1
    // always does.
    auto happens = [&](double share) { return std::uniform_real_distribution<>()(random) < share; };
    std::multimap<platform::Instant, Datagram> delayed;
    struct ServerSide {
        platform::Descriptor socket;
        int received = 0;
    };
    std::map<std::uint64_t, ServerSide> serverSides; // one for each client, so that answers find back
    std::map<int, sockaddr_in> clients; // by that socket
    auto& clock = context.clock();

    auto pass = [&](Datagram datagram, bool lost = false) {
        if (lost || happens(settings_.loss)) {
            ++dropped_;
            return;
        }
        // Each copy draws its own delay, so the two may arrive 10 ms apart with others between
        // them. Entries with equal times keep their order in a multimap.
        for (int copies = happens(settings_.repetition) ? 2 : 1; copies > 0; --copies)
            delayed.emplace(clock.after(happens(settings_.reordering) ? 10ms : 0ms), datagram);
    };
    while (!context.done()) {
        // The context's descriptor wakes the poll when the task is to end, which matters when
        // nothing is delayed and the wait has no time limit.
        std::vector<pollfd> events{{clientSide_.get(), POLLIN, 0}, {context.descriptor(), POLLIN, 0}};
        for (auto& [socket, client] : clients) events.push_back({socket, POLLIN, 0});
        ::poll(events.data(), events.size(), delayed.empty() ? -1 : clock.pollTimeout(delayed.begin()->first));
        sockaddr_in sender{};
        while (auto data = receive(clientSide_.get(), sender)) {
            auto& [socket, received] = serverSides[std::uint64_t(sender.sin_addr.s_addr) << 16 | sender.sin_port];
            if (!socket) {
                socket = platform::Descriptor(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
                clients[socket.get()] = sender;
            }
            // Datagrams are counted per client whether or not they get through, so the numbers in
            // lostAtFirst refer to what the client sent.
            pass({socket.get(), server_, std::move(*data)}, settings_.lostAtFirst.contains(received++));
        }
        for (auto& [socket, client] : clients)
            while (auto data = receive(socket, sender)) pass({clientSide_.get(), client, std::move(*data)});
        while (!delayed.empty() && delayed.begin()->first <= clock.now()) {
            const Datagram& due = delayed.begin()->second;
            ::sendto(due.socket, due.data.data(), due.data.size(), 0,
                     reinterpret_cast<const sockaddr*>(&due.destination), sizeof due.destination);
            delayed.erase(delayed.begin());
        }
    }
}

} // namespace engine::quic
