#pragma once
// The thread of a connection: datagrams in, timers, the application, datagrams out, and sleep until the next
// deadline. For Transport.cpp and Conn.cpp only; Conn.h is what callers use.

#include "engine/quic/net/Transport.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace engine::quic {

using platform::Clock;
using platform::Context;

/// The connection's thread, and what it shares with the callers and the transport.
class ConnRunner final : public packetHandler, public std::enable_shared_from_this<ConnRunner> {
public:
    static Result<std::shared_ptr<ConnRunner>> create(std::shared_ptr<Transport> transport, const SocketAddress& remote,
                                                      Connection::Settings settings, Clock& clock);

    void start();

    void with(const std::function<void(Connection&)>& body) {
        std::unique_lock lock(mutex_);
        guarded([&] { body(*connection_); });
        wake();
        release(lock);
    }
    bool wait(const Context& context, const std::function<bool()>& ready);
    bool attempt(const Context& context, const std::function<bool(Connection&)>& action);
    /// The end of a dial: until the handshake is complete or, with `early`, data can be sent. Ends the connection when
    /// it fails.
    Result<> finishDial(const Context& context, bool early);
    Result<> waitForHandshake(const Context& context, bool early);
    /// Until the last datagram has left; returns at once on the connection's own thread.
    void waitForEnd() override;

    // For the transport.
    void handlePacket(receivedPacket packet) override;
    void destroy(const platform::Error& error) override;

    void setApplication(std::weak_ptr<Application> application) {
        std::lock_guard guard(mutex_);
        application_ = std::move(application);
        wake();
    }
    const Context& context() const { return context_; }
    const SocketAddress& localAddress() const { return *settings_.localAddr; }
    const SocketAddress& remoteAddress() const { return remoteAddress_; }

private:
    ConnRunner(std::shared_ptr<Transport> transport, const SocketAddress& remote, platform::Descriptor wakeUp,
               Connection::Settings settings, Clock& clock)
        : clock_(clock), context_(clock), settings_(std::move(settings)), remoteAddress_(remote),
          transport_(std::move(transport)), wakeUp_(std::move(wakeUp)) {}

    /// Releases `mutex_` and tells of the streams that have ended: who hears of it may call back. Whatever may end
    /// streams must do this itself: another thread might be in the middle of a write when it hears of them.
    void release(std::unique_lock<std::mutex>& lock) {
        const auto ended = connection_->Streams().TakeEndedContexts();
        lock.unlock();
        for (const auto& [context, cause] : ended) context.cancel(cause);
    }
    void run(const Context& exit);
    void work(const Context& exit);
    bool receive();
    Result<bool> send();
    Result<bool> write(const OutgoingDatagram& datagram) const {
        return transport_->socket().WritePacket(datagram.data, remoteAddress_, datagram.ecn);
    }
    bool recreate();
    void finish();
    void markEnded() {
        transport_.reset(); // handles on the connection may live on, but need no socket
        std::lock_guard guard(mutex_);
        ended_ = true;
        changed_.notify_all();
    }
    void sleep(Time deadline, const Context& exit);
    void wake() {
        busy_ = true;
        const std::uint64_t one = 1;
        [[maybe_unused]] auto written = ::write(wakeUp_.get(), &one, sizeof one); // a full counter wakes as well
    }
    /// A broken invariant ends this connection, and nothing else.
    template <class F>
    void guarded(F&& body) {
        try {
            body();
        } catch (const InternalFault& fault) {
            defaultLogger().Errorf("{}", fault.what());
            connection_->closeLocal(transportError(TransportErrorCode::INTERNAL_ERROR, fault.what()));
        }
    }

    Clock& clock_;
    const Context context_;
    Connection::Settings settings_;
    const SocketAddress remoteAddress_;
    std::shared_ptr<Transport> transport_; // until the connection has ended
    const platform::Descriptor wakeUp_;
    std::atomic<std::thread::id> thread_;
    std::optional<OutgoingDatagram> unsent_; // the socket was full
    std::atomic<Time> deadline_{platform::never}; // for virtual clocks
    std::atomic<bool> busy_{true};

    /// What the transport has left here for the next turn. Has a lock of its own: the transport must not wait.
    struct Inbox {
        std::deque<ReceivedDatagram> datagrams;
        std::size_t missed = 0;
        std::optional<platform::Error> end;
    };
    std::mutex inboxMutex_;
    Inbox inbox_;

    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    std::unique_ptr<Connection> connection_;
    std::weak_ptr<Application> application_;
    bool isDialling_ = true; // nobody has seen the connection yet
    bool ended_ = false;
};

} // namespace engine::quic
