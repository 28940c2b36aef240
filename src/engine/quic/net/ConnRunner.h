#pragma once
// The thread of a connection: datagrams in, timers, the application, datagrams out, and sleep until the next
// deadline. For Conn.cpp only; Conn.h is what callers use.

#include "engine/quic/net/Conn.h"
#include "engine/quic/net/UdpSocket.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace engine::quic {

using platform::Clock;
using platform::Context;

/// The connection's thread, and what it shares with the callers.
class ConnRunner : public std::enable_shared_from_this<ConnRunner> {
public:
    static Result<std::shared_ptr<ConnRunner>> create(platform::Descriptor socket, const sockaddr_in& remote,
                                                      Connection::Settings settings, Clock& clock);

    void start();

    void with(const std::function<void(Connection&)>& body) {
        std::lock_guard guard(mutex_);
        guarded([&] { body(*connection_); });
        wake();
    }
    bool wait(const Context& context, const std::function<bool()>& ready);
    bool attempt(const Context& context, const std::function<bool(Connection&)>& action);
    /// Or, with `early`, until data can be sent.
    Result<> waitForHandshake(const Context& context, bool early);
    /// Until the last datagram has left.
    void waitForEnd();
    bool isOwnThread() const { return thread_ == std::this_thread::get_id(); }

    void setApplication(std::weak_ptr<Application> application) {
        std::lock_guard guard(mutex_);
        application_ = std::move(application);
        wake();
    }
    const Context& context() const { return context_; }
    const sockaddr_in& localAddress() const { return localAddress_; }
    const sockaddr_in& remoteAddress() const { return remoteAddress_; }

private:
    ConnRunner(UdpSocket socket, platform::Descriptor wakeUp, Connection::Settings settings, Clock& clock)
        : clock_(clock), context_(clock), settings_(std::move(settings)), localAddress_(socket.localAddress()),
          remoteAddress_(socket.remoteAddress()), socket_(std::move(socket)), wakeUp_(std::move(wakeUp)) {}

    void run(const Context& exit);
    void work(const Context& exit);
    Result<> receive();
    Result<bool> send();
    bool recreate();
    void sayGoodbye(const Context& exit);
    void sleep(Time deadline, const Context& exit, bool untilWritable);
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
    const sockaddr_in localAddress_;
    const sockaddr_in remoteAddress_;
    UdpSocket socket_; // the thread's own
    const platform::Descriptor wakeUp_;
    std::atomic<std::thread::id> thread_;
    std::optional<OutgoingDatagram> unsent_; // the socket was full
    std::atomic<Time> deadline_{platform::never}; // for virtual clocks
    std::atomic<bool> busy_{true};

    std::mutex mutex_; // guards what follows
    std::condition_variable changed_;
    std::unique_ptr<Connection> connection_;
    std::weak_ptr<Application> application_;
    bool ended_ = false;
};

} // namespace engine::quic
