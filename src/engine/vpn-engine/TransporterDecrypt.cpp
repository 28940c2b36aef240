#include "engine/vpn-engine/TransporterDecrypt.h"

#include "engine/log/Logger.h"

#include <cerrno>
#include <sys/eventfd.h>

namespace engine::vpn_engine {

using namespace std::chrono_literals;

namespace {

constexpr auto flowing = 1ms; // between two arrivals
constexpr auto gathering = 50us;

} // namespace

TransporterDecrypt::TransporterDecrypt(const Tunnel& tunnel, const Connections& connections,
                                       const platform::Published<crypto::Receive>& encryption)
    : tunnel_(tunnel), connections_(connections), encryption_(encryption),
      wakeUp_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void TransporterDecrypt::connectionsChanged() {
    isChanged_ = true;
    ::eventfd_write(wakeUp_.get(), 1);
}

void TransporterDecrypt::work() {
    platform::DatagramReceiver receiver;
    platform::TunWriter writer(tunnel_.tun);
    while (true) {
        std::unique_lock reading(workers_.reading);
        if (!read(receiver)) break;
        const std::uint32_t ticket = workers_.draw();
        reading.unlock();

        const auto encryption = encryption_.load();
        for (auto datagram = receiver.next(); !datagram.empty(); datagram = receiver.next())
            if (const auto packet = encryption->Decrypt(datagram); packet && !packet->empty()) writer.add(*packet);
        workers_.await(ticket);
        writer.flush();
        workers_.pass();
    }
    log::Debug("Stopped TransporterDecrypt worker");
}

/// Waits for datagrams and takes in those of one connection; false when there will be none any more.
bool TransporterDecrypt::read(platform::DatagramReceiver& receiver) {
    const std::stop_token stop = workers_.context().token();
    while (!stop.stop_requested()) {
        if (isChanged_.exchange(false)) watchSockets();

        for (std::size_t i = 0; i < sockets_.size(); ++i) {
            pollfd& socket = watched_[next_];
            next_ = (next_ + 1) % sockets_.size();
            if (socket.revents == 0) continue;
            const int error = receiver.fill(socket.fd);
            if (error != 0 || !receiver.isFull())
                socket.revents = 0;
            else if (sockets_.size() > 1) // it may never run dry, and would hide what arrives at the others
                ::poll(watched_.data(), sockets_.size(), 0);
            if (error == 0) {
                failures_ = 0;
                return true;
            }
            // Reading has cleared an error that came with an ICMP message. Other ones may stay for a while.
            if (error != EAGAIN && ++failures_ > 16) workers_.context().sleep(std::chrono::milliseconds(10));
        }
        ::poll(watched_.data(), watched_.size(), -1);
        // While traffic flows, a wake-up for nearly every datagram would cost more than the datagrams themselves.
        if (const auto now = std::chrono::steady_clock::now(); now - std::exchange(lastArrival_, now) < flowing)
            std::this_thread::sleep_for(gathering);
        eventfd_t count;
        if (watched_[sockets_.size()].revents) ::eventfd_read(wakeUp_.get(), &count);
    }
    return false;
}

void TransporterDecrypt::watchSockets() {
    watched_.clear();
    sockets_.resize(connections_.size());
    for (std::size_t i = 0; i < sockets_.size(); ++i) {
        auto current = connections_[i]->socket();
        if (sockets_[i] != current) {
            if (sockets_[i]) log::Debug("Stopped CONN reader (reason - closed)");
            log::Debug("Starting CONN reader");
        }
        watched_.push_back({current->get(), POLLIN, POLLIN});
        sockets_[i] = std::move(current);
    }
    watched_.push_back({wakeUp_.get(), POLLIN, 0});
    watched_.push_back({workers_.context().descriptor(), POLLIN, 0});
}

} // namespace engine::vpn_engine
