/*
 * Keeps one plaintext gRPC channel alive over a socket that it dials itself, and lends that
 * channel to callers. A single thread dials, publishes the channel, waits until the socket is
 * lost, withdraws the channel and dials again. Callers of `channel` meet that thread only through
 * the state, the channel and the socket, which share one mutex; each change of state wakes them.
 */
#include "KRAPI/dare/GrpcConnection.h"

#include "platform/Dial.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <grpcpp/create_channel_posix.h>
#include <grpcpp/grpcpp.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>

namespace kestovane {

using namespace std::chrono_literals;
using platform::Context;
using platform::Descriptor;
using platform::fail;
using platform::Result;

namespace {

constexpr auto connectTimeout = 20s;
constexpr platform::Duration firstPause = 1s, longestPause = 30s;
constexpr int failuresBeforeFreshStart = 3;

/// A peer that falls silent ends its calls after some ten seconds; the library's own pings don't see to that.
Result<> prepare(int socket, const std::optional<std::string>& interface) {
    if (interface && ::setsockopt(socket, SOL_SOCKET, SO_BINDTODEVICE, interface->c_str(), interface->size()) != 0)
        return fail(platform::lastPosixError("bind to " + *interface));
    // A silent idle peer is probed after 5 s and then every 2 s; with 3 probes unanswered it is
    // given up after about 5 + 3 × 2 = 11 s. Unacknowledged data gets 10'000 ms.
    const struct {
        int level, name, value;
    } options[] = {{IPPROTO_TCP, TCP_NODELAY, 1},  {SOL_SOCKET, SO_KEEPALIVE, 1},
                   {IPPROTO_TCP, TCP_KEEPIDLE, 5}, {IPPROTO_TCP, TCP_KEEPINTVL, 2},
                   {IPPROTO_TCP, TCP_KEEPCNT, 3},  {IPPROTO_TCP, TCP_USER_TIMEOUT, 10'000}};
    for (const auto& option : options) ::setsockopt(socket, option.level, option.name, &option.value, sizeof(int));
    return {};
}

} // namespace

std::string description(ConnectivityState state) {
    constexpr const char* names[] = {"idle", "connecting", "ready", "transientFailure", "shutdown"};
    return names[static_cast<int>(state)];
}

GrpcConnection::GrpcConnection(Options options)
    : options_(std::move(options)), thread_("dare", [this](const Context& context) { run(context); }) {}

GrpcConnection::~GrpcConnection() {
    // Cancelled first, so that the loop ends instead of dialling again once the socket is shut
    // down.
    thread_.cancel();
    std::lock_guard guard(mutex_);
    if (socket_) ::shutdown(socket_.get(), SHUT_RDWR);
}

void GrpcConnection::run(const Context& context) {
    int failures = 0;
    platform::Duration pause = firstPause;
    while (!context.done()) {
        moveTo(ConnectivityState::connecting);
        if (connect(context)) {
            failures = 0;
            pause = firstPause;
            const platform::Instant nextDial = context.clock().after(firstPause);
            waitForLoss(context);
            // A service may accept only to hang up: calls need not wait for it to do so again.
            const bool hungUp = context.clock().now() < nextDial;
            // Lost after 0.3 s, callers of `channel` fail at once and the next dial waits the
            // other 0.7 s; lost after a minute, they wait and the dial follows immediately.
            moveTo(hungUp ? ConnectivityState::transientFailure : ConnectivityState::idle);
            context.clock().sleepUntil(nextDial, context.token());
            continue;
        }
        if (context.done()) break;
        moveTo(ConnectivityState::transientFailure);
        // The first failure pauses 1 s, the second 8/5 of that; the third starts the count over
        // and dials without a pause.
        if (++failures < failuresBeforeFreshStart) {
            context.sleep(pause);
            pause = std::min(pause * 8 / 5, longestPause);
        } else {
            failures = 0;
            pause = firstPause;
            options_.log("DARE init new connection... bindToInterface: " + options_.bindToInterface.value_or("none"));
        }
    }
    moveTo(ConnectivityState::shutdown);
}

Result<> GrpcConnection::connect(const Context& context) {
    const auto host = platform::parseIPv4(options_.host);
    if (!host) return fail("\"" + options_.host + "\" is no IPv4 address");
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(options_.port);
    address.sin_addr = *host;
    platform::DialOptions dial;
    dial.control = [this](int socket) { return prepare(socket, options_.bindToInterface); };
    auto socket = platform::dialTcp(address, dial, context.withTimeout(connectTimeout));
    if (!socket) return fail(socket.error());

    // Duplicated before `release` gives the first descriptor to the library. Both name one
    // connection, so a shutdown through ours also ends the library's calls.
    Descriptor ours(::fcntl(socket->get(), F_DUPFD_CLOEXEC, 0));
    auto channel = grpc::experimental::CreateCustomInsecureChannelWithInterceptorsFromFd(
        options_.host, socket->release(), {}, options_.interceptors ? options_.interceptors() : Interceptors());
    {
        std::lock_guard guard(mutex_);
        socket_ = std::move(ours);
        channel_ = std::move(channel);
    }
    // `moveTo` locks the same mutex, so the block above must have ended. Waiters wake with the
    // channel already in place.
    moveTo(ConnectivityState::ready);
    return {};
}

void GrpcConnection::waitForLoss(const Context& context) {
    // Only this thread replaces `socket_`, so it may read it without the lock. POLLRDHUP tells of
    // a hang-up without taking bytes from the library.
    pollfd watched[] = {{socket_.get(), POLLRDHUP, 0}, {context.descriptor(), POLLIN, 0}};
    while (::poll(watched, 2, -1) < 0 && errno == EINTR) {
    }
    std::lock_guard guard(mutex_);
    ::shutdown(socket_.get(), SHUT_RDWR);
    channel_ = nullptr;
    socket_.reset();
}

void GrpcConnection::moveTo(ConnectivityState state) {
    std::lock_guard guard(mutex_);
    if (state_ == state) return;
    // Logged with the mutex held: a `log` that calls `channel` would deadlock.
    options_.log("DARE connection status changed from " + description(state_) + " to " + description(state));
    state_ = state;
    changed_.notify_all();
}

Result<std::shared_ptr<grpc::Channel>> GrpcConnection::channel(const Context& context) {
    // Made before the lock is taken: with a stop already requested the callback runs right here,
    // and needs the mutex itself. Its lock keeps the wake-up from slipping between a waiter's
    // check and its sleep.
    std::stop_callback wake(context.token(), [this] {
        std::lock_guard guard(mutex_);
        changed_.notify_all();
    });
    std::unique_lock lock(mutex_);
    context.clock().waitUntil(lock, changed_, context.deadline(), [&] {
        return context.token().stop_requested() || channel_ || state_ == ConnectivityState::transientFailure ||
               state_ == ConnectivityState::shutdown;
    });
    if (channel_) return channel_;
    lock.unlock();
    if (auto ended = context.error()) return fail(*ended);
    return fail("unavailable (14): not connected");
}

} // namespace kestovane
