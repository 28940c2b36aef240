#include "peer/DataPlane.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

namespace peer {

using platform::fail;

platform::Result<std::unique_ptr<DataPlane>> DataPlane::start(const std::string& address, unsigned count) {
    auto plane = std::make_unique<DataPlane>();
    for (unsigned i = 0; i < count; ++i) {
        platform::Descriptor socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        sockaddr_in own{};
        own.sin_family = AF_INET;
        inet_pton(AF_INET, address.c_str(), &own.sin_addr);
        socklen_t length = sizeof own;
        if (::bind(socket.get(), reinterpret_cast<sockaddr*>(&own), length) ||
            ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &length))
            return fail(platform::lastPosixError("data plane on " + address));
        plane->ports_.push_back(ntohs(own.sin_port));
        plane->sockets_.push_back(std::move(socket));
    }
    plane->serving_ = platform::Task<>(
        "data plane", [plane = plane.get()](const platform::Context& context) { plane->serve(context); });
    return plane;
}

void DataPlane::sessionChanged(const Session& session, SessionChange change) {
    if (change == SessionChange::updated) return;
    auto send = engine::crypto::Send::NewSend(session.algorithm, true, session.key);
    auto receive = engine::crypto::Receive::NewReceive(session.algorithm, true, session.key);
    std::lock_guard guard(mutex_);
    int kept = 0; // datagrams under the last key may still be on their way
    std::erase_if(keys_, [&](const Keys& keys) {
        return keys.client == session.address && (change != SessionChange::rekeyed || kept++ > 0);
    });
    if (change != SessionChange::closed && send && receive) keys_.push_front({session.address, *send, *receive});
}

void DataPlane::serve(const platform::Context& context) {
    std::vector<pollfd> waits{{context.descriptor(), POLLIN, 0}};
    for (const auto& socket : sockets_) waits.push_back({socket.get(), POLLIN, 0});
    while (!context.done()) {
        ::poll(waits.data(), waits.size(), -1);
        for (std::size_t i = 1; i < waits.size(); ++i)
            if (waits[i].revents) answer(waits[i].fd);
    }
}

void DataPlane::answer(int socket) {
    std::array<std::uint8_t, 2048> received, attempt, sealed;
    sockaddr_storage client{};
    socklen_t length = sizeof client;
    ssize_t size =
        ::recvfrom(socket, received.data(), received.size(), 0, reinterpret_cast<sockaddr*>(&client), &length);
    if (size <= 0) return;
    std::lock_guard guard(mutex_);
    for (const Keys& keys : keys_) {
        attempt = received; // a failed attempt leaves nothing behind
        auto packet = keys.receive->Decrypt(std::span(attempt).first(static_cast<std::size_t>(size)));
        if (!packet) continue;
        auto datagram = keys.send->Encrypt(sealed, *packet);
        ::sendto(socket, datagram.data(), datagram.size(), 0, reinterpret_cast<sockaddr*>(&client), length);
        return;
    }
}

} // namespace peer
