#include "engine/quic/net/ConnRunner.h"

#include "platform/Background.h"

#include <bit>
#include <poll.h>
#include <sys/eventfd.h>

namespace engine::quic {

namespace {

// How much a turn may do before the others get theirs.
constexpr int maxDatagramsPerTurn = 32;

Endpoint<4> endpointOf(const sockaddr_in& address) {
    Endpoint<4> endpoint{.port = ntohs(address.sin_port)};
    std::copy_n(reinterpret_cast<const std::uint8_t*>(&address.sin_addr), 4, endpoint.address.begin());
    return endpoint;
}

} // namespace

Result<std::shared_ptr<ConnRunner>> ConnRunner::create(platform::Descriptor descriptor, const sockaddr_in& remote,
                                                       Connection::Settings settings, Clock& clock) {
    auto socket = UdpSocket::wrap(std::move(descriptor), remote, settings.logger);
    if (!socket) return fail(socket.error());
    platform::Descriptor wakeUp(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
    if (!wakeUp) return fail(platform::lastPosixError("eventfd"));
    settings.dontFragment = socket->dontFragment();
    settings.ecn = socket->ecn();
    settings.endpoints = {{.IPv4 = endpointOf(socket->localAddress())}, {.IPv4 = endpointOf(remote)}};
    auto connection = Connection::create(settings, clock.now());
    if (!connection) return fail(connection.error());
    std::shared_ptr<ConnRunner> runner(
        new ConnRunner(std::move(*socket), std::move(wakeUp), std::move(settings), clock));
    runner->connection_ = std::move(*connection);
    return runner;
}

void ConnRunner::start() {
    platform::runInBackground("quic", platform::AtExit::abandon,
                              [self = shared_from_this()](const Context& exit) { self->run(exit); });
}

// MARK: for callers

bool ConnRunner::wait(const Context& context, const std::function<bool()>& ready) {
    std::stop_callback wakeWaiter(context.token(), [this] {
        std::lock_guard guard(mutex_);
        changed_.notify_all();
    });
    std::unique_lock lock(mutex_);
    bool isReady = false;
    context.clock().waitUntil(lock, changed_, context.deadline(), [&] {
        isReady = ready();
        return isReady || ended_ || context.token().stop_requested();
    });
    return isReady;
}

bool ConnRunner::attempt(const Context& context, const std::function<bool(Connection&)>& action) {
    const bool done = wait(context, [&] {
        bool succeeded = false;
        guarded([&] { succeeded = action(*connection_); });
        return succeeded;
    });
    wake();
    return done;
}

Result<> ConnRunner::waitForHandshake(const Context& context, bool early) {
    std::optional<platform::Error> error;
    const bool settled = wait(context, [&] {
        error = connection_->Error();
        return error || connection_->HandshakeComplete() || (early && connection_->EarlyDataReady());
    });
    if (settled && !error) return {};
    if (!settled) error = context.error().value_or(platform::ErrDeadlineExceeded);
    with([&](Connection& connection) { connection.destroy(*error); });
    waitForEnd();
    return fail(*error);
}

void ConnRunner::waitForEnd() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ended_; });
}

// MARK: the thread

void ConnRunner::run(const Context& exit) {
    thread_ = std::this_thread::get_id();
    const auto registration =
        clock_.registerPoller({[this] { return deadline_.load(); }, [this] { return busy_.load(); }});
    work(exit);
    sayGoodbye(exit);
    socket_.close();
    busy_ = false;
    deadline_ = platform::never;
}

void ConnRunner::work(const Context& exit) {
    for (;;) {
        std::shared_ptr<Application> application; // released without the lock: it may hold the last handle
        Time deadline;
        {
            std::lock_guard guard(mutex_);
            application = application_.lock();
            bool hasMore = false;
            guarded([&] {
                if (auto received = receive(); !received) connection_->destroy(received.error());
                connection_->onTimer(clock_.now());
                if (application) application->Process();
                auto sent = send();
                if (!sent) connection_->destroy(sent.error());
                hasMore = sent.value_or(false);
            });
            if (exit.done()) connection_->destroy(*exit.error());
            if (connection_->Error() && !recreate()) return;
            deadline = hasMore ? clock_.now() : connection_->nextDeadline(unsent_.has_value());
            changed_.notify_all();
        }
        application.reset();
        sleep(deadline, exit, unsent_.has_value());
    }
}

Result<> ConnRunner::receive() {
    for (int i = 0; i < maxDatagramsPerTurn; ++i) {
        auto datagram = socket_.receive(clock_.now());
        if (!datagram) return fail(datagram.error());
        if (!*datagram) break;
        connection_->receive(std::move(**datagram));
        if (connection_->hasHandshakeDataToSend()) break;
    }
    return {};
}

/// Returns whether there may be more to send at once.
Result<bool> ConnRunner::send() {
    for (int i = 0; i < maxDatagramsPerTurn; ++i) {
        if (!unsent_) unsent_ = connection_->nextDatagram(clock_.now());
        if (!unsent_) return false;
        auto sent = socket_.send(*unsent_);
        if (!sent) return fail(sent.error());
        if (!*sent) return false;
        unsent_.reset();
    }
    return true;
}

/// Starts over when the server has asked for another version of QUIC.
bool ConnRunner::recreate() {
    const auto* next = connection_->Error()->as<CloseForRecreating>();
    if (!next) return false;
    settings_.version = next->nextVersion;
    settings_.initialPacketNumber = next->nextPacketNumber;
    settings_.versionNegotiated = true;
    auto connection = Connection::create(settings_, clock_.now());
    if (!connection) {
        connection_->destroy(connection.error());
        return false;
    }
    connection_ = std::move(*connection);
    wake(); // its first datagram waits
    return true;
}

void ConnRunner::sleep(Time deadline, const Context& exit, bool untilWritable) {
    std::array<pollfd, 3> events{
        {{socket_.descriptor(), static_cast<short>(untilWritable ? POLLIN | POLLOUT : POLLIN), 0},
         {wakeUp_.get(), POLLIN, 0},
         {exit.descriptor(), POLLIN, 0}}};
    deadline_ = deadline;
    busy_ = false;
    ::poll(events.data(), events.size(), clock_.pollTimeout(deadline));
    busy_ = true;
    std::uint64_t count;
    [[maybe_unused]] auto taken = ::read(wakeUp_.get(), &count, sizeof count);
}

/// Tells the server that the connection has ended, and reminds it when it goes on sending.
void ConnRunner::sayGoodbye(const Context& exit) {
    std::optional<OutgoingDatagram> goodbye;
    std::optional<platform::Error> error;
    Time end;
    {
        std::shared_ptr<Application> application;
        std::lock_guard guard(mutex_);
        application = application_.lock();
        guarded([&] {
            goodbye = connection_->finish(clock_.now());
            if (application) application->Process();
        });
        error = connection_->Error();
        end = clock_.now() + connection_->drainingTime();
    }
    if (goodbye) (void)socket_.send(*goodbye);
    context_.cancel(*error);
    {
        std::lock_guard guard(mutex_);
        ended_ = true;
        changed_.notify_all();
    }
    if (!goodbye) return;
    for (std::uint32_t latePackets = 0; clock_.now() < end && !exit.done(); sleep(end, exit, false)) {
        for (;;) {
            auto datagram = socket_.receive(clock_.now());
            if (!datagram) return;
            if (!*datagram) break;
            if (std::has_single_bit(++latePackets)) (void)socket_.send(*goodbye);
        }
    }
}

} // namespace engine::quic
