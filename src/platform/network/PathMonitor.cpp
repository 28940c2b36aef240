/*
 * Watches the kernel's routing messages and reports a new NetworkPath when the configuration has
 * really changed. A message only starts or moves a timer; when that fires, the whole configuration
 * is read again and compared with the last path. The callbacks on the queue hold State weakly, so
 * none of them keeps it alive once the monitor is gone.
 */
#include "platform/network/PathMonitor.h"

#include "platform/network/Netlink.h"

#include <atomic>
#include <linux/rtnetlink.h>
#include <mutex>
#include <poll.h>

namespace platform {

using namespace std::chrono_literals;

namespace {

constexpr auto quietTime = 100ms;   // after the last message of a change
constexpr auto longestDelay = 400ms; // when messages don't end

// Neighbours are not watched: a NetworkPath holds no hardware addresses.
constexpr unsigned watchedGroups =
    RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_ROUTE;

} // namespace

struct PathMonitor::State : std::enable_shared_from_this<State> {
    State(Queue& queue, Handler handler, Descriptor socket)
        : queue(queue), handler(std::move(handler)), socket(std::move(socket)) {}

    Queue& queue;
    const Handler handler;
    const Descriptor socket;
    Source messages; // cancelled before the socket closes

    std::mutex mutex;
    NetworkPath path;
    std::atomic<bool> released = false;

    // On the queue.
    WorkItem reading;
    std::optional<Instant> firstMessage; // since the last reading

    /// What the messages say does not matter: the configuration is read when they end.
    void takeMessages() {
        netlink::takeMessages(socket);
        if (!firstMessage) firstMessage = queue.clock().now();
        // Each message moves the reading to 100 ms from now, but not past 400 ms after the first.
        // With messages at 0 and 350 ms the second delay is min(100, 50), so the reading comes at
        // 400 ms.
        readAfter(std::min<Duration>(quietTime, *firstMessage + longestDelay - queue.clock().now()));
    }

    void readAfter(Duration delay) {
        reading.cancel();
        reading = queue.after(delay, [weak = weak_from_this()] {
            if (auto state = weak.lock()) state->read();
        });
    }

    void read() {
        firstMessage.reset();
        auto configuration = NetworkConfiguration::current();
        // Tries again later and keeps the old path meanwhile; a new message replaces this timer
        // with its own.
        if (!configuration) return readAfter(longestDelay);
        NetworkPath next = configuration->path();
        {
            // Guards the path against currentPath() on other threads. It is released before the
            // handler runs, so the handler may call currentPath() itself.
            std::lock_guard guard(mutex);
            if (next == path) return;
            path = next;
        }
        report(next);
    }

    void report(const NetworkPath& next) {
        if (!released) handler(next);
    }
};

Result<std::unique_ptr<PathMonitor>> PathMonitor::start(Queue& queue, Handler handler) {
    auto socket = netlink::subscribe(watchedGroups);
    if (!socket) return fail(socket.error());
    auto configuration = NetworkConfiguration::current(); // after subscribing: no change falls between
    if (!configuration) return fail(configuration.error());

    auto state = std::make_shared<State>(queue, std::move(handler), std::move(*socket));
    state->path = configuration->path();
    std::weak_ptr weak = state;
    // Queued before the watch starts, with its own copy of the path, so that the state at the
    // start is what gets reported first.
    queue.async([weak, path = state->path] {
        if (auto state = weak.lock()) state->report(path);
    });
    state->messages = queue.watch(state->socket.get(), POLLIN, [weak](short) {
        if (auto state = weak.lock()) state->takeMessages();
    });
    return std::unique_ptr<PathMonitor>(new PathMonitor(std::move(state)));
}

PathMonitor::~PathMonitor() {
    // Set before cancelling, so that a callback already under way finds it and does not call the
    // handler.
    state_->released = true;
    state_->messages.cancel();
}

NetworkPath PathMonitor::currentPath() const {
    std::lock_guard guard(state_->mutex);
    return state_->path;
}

} // namespace platform
