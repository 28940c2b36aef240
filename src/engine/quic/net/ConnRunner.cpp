/*
 * Drives one connection on a background thread while other threads use it. The transport leaves
 * datagrams in an inbox with its own lock, and callers act on the Connection under `mutex_`; both
 * then wake the thread through an eventfd. Each turn empties the inbox, fires timers, lets the
 * application run, sends, notifies those who wait and sleeps in poll. An error ends the turns
 * unless the dial can start over with another version. Then the goodbye is sent, the context is
 * cancelled and `ended_` is set, in this order.
 */
#include "engine/quic/net/ConnRunner.h"

#include "platform/Background.h"

#include <poll.h>
#include <sys/eventfd.h>

namespace engine::quic {

namespace {

// Holds for receiving and for sending separately. With 40 datagrams waiting, a turn takes at most
// 32, reports that more wait and so gets a deadline of now; the other 8 follow in the next turn,
// and callers can have the lock in between.
constexpr int maxDatagramsPerTurn = 32; // then the others get theirs
constexpr std::size_t maxWaitingDatagrams = 256;

/// A connection's part of its transport.
class TransportConnIDs final : public ConnIDRegistry {
public:
    /// The connection's runner holds `transport` until the connection has ended.
    TransportConnIDs(Transport& transport, std::weak_ptr<packetHandler> handler, const SocketAddress& remote)
        : transport_(transport), handler_(std::move(handler)), remote_(remote) {}

    Result<ConnectionID> AddConnectionID() override { return transport_.addConnectionID(handler_); }
    void RemoveConnectionID(const ConnectionID& id) override { transport_.handlers().Remove(id); }
    void ReplaceWithClosed(const std::vector<ConnectionID>& ids, ByteView closePacket, Duration expiry) override {
        transport_.replaceWithClosed(ids, closePacket, remote_, expiry);
    }
    StatelessResetToken GetStatelessResetToken(const ConnectionID& id) override {
        return transport_.resetter().GetStatelessResetToken(id);
    }
    void AddResetToken(const StatelessResetToken& token) override {
        transport_.handlers().AddResetToken(token, handler_);
    }
    void RemoveResetToken(const StatelessResetToken& token) override { transport_.handlers().RemoveResetToken(token); }

private:
    Transport& transport_;
    // Weak, because the runner owns this object through its settings: a strong pointer would keep
    // both alive for good.
    const std::weak_ptr<packetHandler> handler_;
    const SocketAddress remote_;
};

} // namespace

Result<std::shared_ptr<ConnRunner>> ConnRunner::create(std::shared_ptr<Transport> transport,
                                                       const SocketAddress& remote, Connection::Settings settings,
                                                       Clock& clock) {
    // Non-blocking, since sleep() reads it after every poll, even when a timer or the socket ended
    // the wait and there is nothing to read.
    platform::Descriptor wakeUp(::eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
    if (!wakeUp) return fail(platform::lastPosixError("eventfd"));
    const RawConn& socket = transport->socket();
    settings.dontFragment = socket.capabilities().DF;
    settings.ecn = socket.capabilities().ECN;
    settings.localAddr = socket.LocalAddr();
    settings.remoteAddr = remote;
    std::shared_ptr<ConnRunner> runner(
        new ConnRunner(transport, remote, std::move(wakeUp), std::move(settings), clock));
    // Needs a pointer to the finished runner, so it can't be among the settings given to the
    // constructor. It must be there before the Connection is created from them.
    runner->settings_.connIDs = std::make_shared<TransportConnIDs>(*transport, runner, remote);
    auto connection = Connection::create(runner->settings_, clock.now());
    if (!connection) {
        runner->markEnded(); // the transport may be closing, and wait for it
        return fail(connection.error());
    }
    runner->connection_ = std::move(*connection);
    return runner;
}

void ConnRunner::start() {
    // The thread's own reference keeps the runner alive until run() returns, even when no handle
    // is left.
    platform::runInBackground("quic", platform::AtExit::abandon,
                              [self = shared_from_this()](const Context& exit) { self->run(exit); });
}

// MARK: for callers

bool ConnRunner::wait(const Context& context, const std::function<bool()>& ready) {
    // Must come before the lock: if the stop was already requested, the callback runs right here
    // and takes `mutex_` itself. It takes it so that a stop can't slip in between a waiter's check
    // and its sleep, where the notification would be lost.
    std::stop_callback wakeWaiter(context.token(), [this] {
        std::lock_guard guard(mutex_);
        changed_.notify_all();
    });
    std::unique_lock lock(mutex_);
    bool isReady = false;
    context.clock().waitUntil(lock, changed_, context.deadline(), [&] {
        // Asked even after the end, so that what is left in the connection can still be fetched.
        isReady = isReady || ready(); // a virtual clock asks, too, but it succeeds only once
        return isReady || ended_ || context.token().stop_requested();
    });
    return isReady;
}

bool ConnRunner::attempt(const Context& context, const std::function<bool(Connection&)>& action) {
    // The action is tried at once and again after each notification, until it succeeds. A fault
    // inside it counts as no success and closes the connection.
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
        // Read afresh each time: an error that only asks for another version disappears when
        // recreate() replaces the connection.
        error = connection_->Error();
        if (error) return ended_; // only then it is final
        return connection_->HandshakeComplete() || (early && connection_->EarlyDataReady());
    });
    if (!settled) return fail(context.error().value_or(platform::ErrDeadlineExceeded));
    return error ? fail(*error) : Result<>();
}

Result<> ConnRunner::finishDial(const Context& context, bool early) {
    auto done = waitForHandshake(context, early);
    with([&](Connection& connection) {
        // Cleared under the lock, so from here on recreate() can't swap the connection beneath a
        // caller who has it.
        isDialling_ = false;
        if (!done) connection.destroy(asError(ApplicationError{}));
    });
    if (!done) waitForEnd();
    return done;
}

void ConnRunner::waitForEnd() {
    // `ended_` is set by this very thread as its last act; waiting for it here would never end.
    if (thread_ == std::this_thread::get_id()) return;
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ended_; });
}

// MARK: for the transport

void ConnRunner::handlePacket(receivedPacket packet) {
    if (packet.remoteAddr != remoteAddress_) return; // nobody but the server has a say in the connection
    {
        std::lock_guard guard(inboxMutex_);
        // With 256 waiting, the next datagram is dropped and only counted; receive() hands the
        // count to the connection.
        if (inbox_.datagrams.size() < maxWaitingDatagrams)
            inbox_.datagrams.push_back({std::move(packet.data), packet.ecn, clock_.now()});
        else
            ++inbox_.missed;
    }
    wake();
}

void ConnRunner::destroy(const platform::Error& error) {
    {
        // Only leaves the error for the next turn, so the transport never waits for `mutex_`.
        std::lock_guard guard(inboxMutex_);
        inbox_.end = error;
    }
    wake();
}

// MARK: the thread

void ConnRunner::run(const Context& exit) {
    thread_ = std::this_thread::get_id();
    const auto registration =
        clock_.registerPoller({[this] { return deadline_.load(); }, [this] { return busy_.load(); }});
    work(exit);
    finish();
    busy_ = false;
    deadline_ = platform::never;
}

void ConnRunner::work(const Context& exit) {
    for (;;) {
        std::shared_ptr<Application> application; // released without the lock: it may hold the last handle
        Time deadline;
        {
            std::unique_lock lock(mutex_);
            application = application_.lock();
            bool hasMore = false;
            guarded([&] {
                // Arrivals go first, so that timers see what they have changed. The application
                // comes before send(), so that what it writes leaves in the same turn.
                hasMore = receive();
                connection_->onTimer(clock_.now());
                if (application) application->Process();
                auto sent = send();
                if (!sent) connection_->destroy(sent.error());
                hasMore = sent.value_or(false) || hasMore;
            });
            if (exit.done()) connection_->destroy(*exit.error());
            if (connection_->Error() && !recreate()) return release(lock);
            deadline = hasMore ? clock_.now() : connection_->nextDeadline(unsent_.has_value());
            if (application) deadline = std::min(deadline, application->NextDeadline());
            changed_.notify_all();
            release(lock);
        }
        // Otherwise the sleeping thread would keep the application alive.
        application.reset();
        sleep(deadline, exit);
    }
}

/// Returns whether more datagrams wait.
bool ConnRunner::receive() {
    std::unique_lock lock(inboxMutex_);
    if (inbox_.end) connection_->destroy(*inbox_.end);
    connection_->missed(std::exchange(inbox_.missed, 0));
    for (int i = 0; i < maxDatagramsPerTurn && !inbox_.datagrams.empty(); ++i) {
        ReceivedDatagram datagram = std::move(inbox_.datagrams.front());
        inbox_.datagrams.pop_front();
        // The transport can add datagrams while the connection works on this one.
        lock.unlock();
        connection_->receive(std::move(datagram));
        lock.lock();
        // The handshake's answer goes out before more is read. What remains makes the result true,
        // so the next turn follows at once.
        if (connection_->hasHandshakeDataToSend()) break;
    }
    return !inbox_.datagrams.empty();
}

/// Returns whether there may be more to send at once.
Result<bool> ConnRunner::send() {
    for (int i = 0; i < maxDatagramsPerTurn; ++i) {
        if (!unsent_) unsent_ = connection_->nextDatagram(clock_.now());
        if (!unsent_) return false;
        auto sent = write(*unsent_);
        if (!sent) return fail(sent.error());
        // The socket is full. The datagram stays in `unsent_`, sleep() waits until the socket is
        // writable, and the next send() begins with it.
        if (!*sent) return false;
        unsent_.reset();
        // What has arrived meanwhile may change what should be sent.
        if (std::lock_guard guard(inboxMutex_); !inbox_.datagrams.empty()) break;
    }
    return true;
}

/// Starts over when the server has asked for another version of QUIC.
bool ConnRunner::recreate() {
    const auto* next = connection_->Error()->as<CloseForRecreating>();
    if (!next || !isDialling_) return false;
    (void)connection_->finish();
    // The new connection is built from the kept settings, including the same registry, so its IDs
    // lead to this runner too.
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

void ConnRunner::sleep(Time deadline, const Context& exit) {
    // poll ignores a descriptor of -1. The socket is watched only while a datagram is stuck, as it
    // is writable most of the time and would end each sleep at once.
    std::array<pollfd, 3> events{{{wakeUp_.get(), POLLIN, 0},
                                  {exit.descriptor(), POLLIN, 0},
                                  {unsent_ ? transport_->socket().descriptor() : -1, POLLOUT, 0}}};
    deadline_ = deadline;
    busy_ = false;
    ::poll(events.data(), events.size(), clock_.pollTimeout(deadline));
    busy_ = true;
    std::uint64_t count;
    // Sets the counter back to zero, however many wakes it holds; otherwise poll would return at
    // once from then on. A wake after this read ends the next sleep.
    [[maybe_unused]] auto taken = ::read(wakeUp_.get(), &count, sizeof count);
}

/// Tells the server that the connection has ended; from here on, the transport reminds it.
void ConnRunner::finish() {
    std::optional<OutgoingDatagram> goodbye;
    std::optional<platform::Error> error;
    {
        std::shared_ptr<Application> application;
        std::unique_lock lock(mutex_);
        application = application_.lock();
        guarded([&] {
            goodbye = connection_->finish();
            if (application) application->Process();
        });
        error = connection_->Error();
        changed_.notify_all();
        release(lock);
    }
    // Written without the lock, but before markEnded(), which gives up the transport. A failure is
    // only logged, as the connection is over anyway.
    if (goodbye)
        if (auto sent = write(*goodbye); !sent)
            settings_.logger.Debugf("Error sending CONNECTION_CLOSE: {}", sent.error().text());
    // work() returns only with an error set, so there is one here. Cancelling first means that
    // whoever waitForEnd() releases finds the context already ended.
    context_.cancel(*error);
    markEnded();
}

} // namespace engine::quic
