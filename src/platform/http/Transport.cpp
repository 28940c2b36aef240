#include "platform/http/Transport.h"

#include "platform/http/Exchange.h"

#include <algorithm>
#include <csignal>

namespace platform::http {

using namespace std::chrono_literals;

namespace {

void startLibrary() {
    static const bool started = [] {
        // A server that hangs up must not end the process. A host with a handler of its own keeps it.
        struct sigaction action{};
        if (::sigaction(SIGPIPE, nullptr, &action) == 0 && action.sa_handler == SIG_DFL) {
            action.sa_handler = SIG_IGN;
            ::sigaction(SIGPIPE, &action, nullptr);
        }
        return curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
    }();
    (void)started; // without memory the handles can't be made either, and that is reported
}

/// What one request at a time works with: a libcurl handle and the connections that it keeps.
struct Lane {
    std::unique_ptr<CURLM, CURLMcode (*)(CURLM*)> multi{curl_multi_init(), curl_multi_cleanup};
    std::unique_ptr<CURL, void (*)(CURL*)> easy{curl_easy_init(), curl_easy_cleanup};
    Instant idleSince;
    Route route; // of the last request
};

constexpr Duration idleLimit = 90s;

} // namespace

struct Transport::State {
    TransportOptions options;
    std::mutex mutex;
    std::condition_variable released;
    std::vector<std::unique_ptr<Lane>> idle; // longest idle first
    std::size_t busy = 0;

    Result<std::unique_ptr<Lane>> acquire(const Context&);
    void release(std::unique_ptr<Lane>, const Context&);
};

Result<std::unique_ptr<Lane>> Transport::State::acquire(const Context& context) {
    std::vector<std::unique_ptr<Lane>> stale; // closes its connections without the lock
    std::stop_callback wake(context.token(), [this] {
        std::lock_guard guard(mutex);
        released.notify_all();
    });
    std::unique_lock lock(mutex);
    context.clock().waitUntil(lock, released, context.deadline(),
                              [&] { return busy < options.maxConnections || context.token().stop_requested(); });
    if (busy >= options.maxConnections || context.token().stop_requested()) {
        lock.unlock();
        return fail(context.error().value_or(ErrDeadlineExceeded));
    }
    ++busy;
    auto fresh = std::find_if(idle.begin(), idle.end(), [now = context.clock().now()](const auto& lane) {
        return now - lane->idleSince < idleLimit;
    });
    stale.assign(std::move_iterator(idle.begin()), std::move_iterator(fresh));
    idle.erase(idle.begin(), fresh);
    if (idle.empty()) return std::make_unique<Lane>();
    std::unique_ptr<Lane> lane = std::move(idle.back());
    idle.pop_back();
    return lane;
}

void Transport::State::release(std::unique_ptr<Lane> lane, const Context& context) {
    std::lock_guard guard(mutex);
    --busy;
    released.notify_one();
    if (!lane || idle.size() >= options.maxIdleConnections) return;
    lane->idleSince = context.clock().now();
    idle.push_back(std::move(lane));
}

Transport::Transport(TransportOptions options) : state_(std::make_unique<State>()) {
    startLibrary();
    state_->options = std::move(options);
}

Transport::~Transport() = default;

Result<Response> Transport::roundTrip(const Request& request) {
    auto lane = state_->acquire(request.context);
    if (!lane) return fail(lane.error());
    if (const Route& route = (*lane)->route; route.sourceNow() != route.source) *lane = std::make_unique<Lane>();
    Result<Response> response = fail("out of memory");
    if ((*lane)->multi && (*lane)->easy) {
        Exchange exchange((*lane)->multi.get(), (*lane)->easy.get(), state_->options, request);
        response = exchange.run();
        (*lane)->route = exchange.route();
    }
    if (!response) lane->reset(); // and whatever state its connection is in
    state_->release(std::move(*lane), request.context);
    return response;
}

void Transport::closeIdleConnections() {
    std::vector<std::unique_ptr<Lane>> closed;
    std::lock_guard guard(state_->mutex);
    closed.swap(state_->idle);
}

} // namespace platform::http
