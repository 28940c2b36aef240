#include "platform/Queue.h"

#include "platform/Thread.h"

#include <algorithm>
#include <cerrno>
#include <deque>
#include <map>
#include <poll.h>
#include <sys/eventfd.h>
#include <system_error>
#include <unistd.h>
#include <utility>
#include <vector>

namespace platform {

struct WorkItem::State {
    std::mutex mutex;
    Closure body;
    Duration period{}; // above 0: runs again
    bool cancelled = false;
    Closure wake; // of a watch: the queue lets go of it at once
    bool isReady = false; // of a repeating timer, under the queue's lock: its last fire still waits for its turn

    bool isCancelled() {
        std::lock_guard guard(mutex);
        return cancelled;
    }

    void cancel() {
        Closure released, wakeQueue; // used after the lock is gone: a body may hold the last reference to anything
        {
            std::lock_guard guard(mutex);
            cancelled = true;
            released.swap(body);
            wakeQueue.swap(wake);
        }
        if (wakeQueue) wakeQueue();
    }

    void run() {
        Closure now;
        {
            std::lock_guard guard(mutex);
            if (period > Duration::zero())
                now = body;
            else
                now.swap(body);
        }
        if (now) now(); // a cancelled item has no body
    }
};

void WorkItem::cancel() const {
    if (state_) state_->cancel();
}

bool WorkItem::isCancelled() const { return state_ && state_->isCancelled(); }

// The thread shares the state, so that it can outlive its Queue by the closure that released it.
struct Queue::State {
    using Item = std::shared_ptr<WorkItem::State>;
    struct Watch {
        int descriptor;
        short events;
        std::function<void(short)> handler;
        Item item; // tells whether the watch was cancelled
    };

    State(std::string label, Clock& clock) : label(std::move(label)), clock(clock) {
        if (wakeDescriptor < 0) throw std::system_error(errno, std::generic_category(), "eventfd");
    }
    ~State() { ::close(wakeDescriptor); }

    const std::string label;
    Clock& clock;
    const int wakeDescriptor = ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::thread thread;
    std::shared_ptr<void> clockRegistration;

    std::mutex mutex;
    std::deque<Item> ready;
    std::multimap<Instant, Item> timers;
    std::vector<std::shared_ptr<Watch>> watches;
    bool waiting = false; // in poll, or about to: must be woken
    bool stopped = false;

    static thread_local State* current;

    template <class Change>
    void change(const Change& apply) {
        std::lock_guard guard(mutex);
        apply();
        if (waiting) ::eventfd_write(wakeDescriptor, 1);
    }
    void add(const Item& item) {
        add(item, [&] { ready.push_back(item); });
    }
    void add(Instant due, const Item& item) {
        add(item, [&] { timers.emplace(due, item); });
    }
    template <class Insert>
    void add(const Item& item, const Insert& insert) {
        bool dropped = false;
        change([&] {
            dropped = stopped;
            if (!dropped) insert();
        });
        if (dropped) item->cancel();
    }

    Instant nextTimer() { // with the lock held
        while (!timers.empty() && timers.begin()->second->isCancelled()) timers.erase(timers.begin());
        return timers.empty() ? never : timers.begin()->first;
    }

    void serve();
    void takeDueTimers();
    void waitForWork();
};

thread_local Queue::State* Queue::State::current = nullptr;

void Queue::State::serve() {
    current = this;
    for (;;) {
        takeDueTimers();
        std::unique_lock lock(mutex);
        if (stopped) break;
        if (ready.empty()) {
            lock.unlock();
            waitForWork();
            continue;
        }
        Item item = std::move(ready.front());
        ready.pop_front();
        item->isReady = false;
        lock.unlock();
        item->run();
    }
    current = nullptr;
}

void Queue::State::takeDueTimers() {
    Instant now = clock.now();
    std::lock_guard guard(mutex);
    while (nextTimer() <= now) {
        Item item = std::move(timers.begin()->second);
        timers.erase(timers.begin());
        if (item->period > Duration::zero()) {
            timers.emplace(now + item->period, item);
            if (std::exchange(item->isReady, true)) continue;
        }
        ready.push_back(std::move(item));
    }
}

void Queue::State::waitForWork() {
    std::vector<std::shared_ptr<Watch>> watched;
    std::vector<pollfd> descriptors{{wakeDescriptor, POLLIN, 0}};
    Instant deadline;
    {
        std::lock_guard guard(mutex);
        if (stopped || !ready.empty()) return;
        std::erase_if(watches, [](const auto& watch) { return watch->item->isCancelled(); });
        watched = watches;
        deadline = nextTimer();
        waiting = true;
    }
    for (const auto& watch : watched) descriptors.push_back({watch->descriptor, watch->events, 0});
    int count = ::poll(descriptors.data(), descriptors.size(), clock.pollTimeout(deadline));
    {
        std::lock_guard guard(mutex);
        waiting = false;
        eventfd_t ignored;
        if (count > 0 && descriptors[0].revents) ::eventfd_read(wakeDescriptor, &ignored);
    }
    if (count <= 0) return;
    for (size_t i = 0; i < watched.size(); ++i)
        if (short events = descriptors[i + 1].revents; events && !watched[i]->item->isCancelled())
            watched[i]->handler(events);
}

Queue::Queue(std::string label, Clock& clock) : state_(std::make_shared<State>(std::move(label), clock)) {
    std::weak_ptr<State> weak = state_;
    state_->clockRegistration = clock.registerPoller({
        [state = state_.get()] {
            std::lock_guard guard(state->mutex);
            return state->nextTimer();
        },
        [state = state_.get()] {
            std::lock_guard guard(state->mutex);
            return !state->stopped && (!state->waiting || !state->ready.empty());
        },
    });
    state_->thread = startThread(state_->label, [state = state_] { state->serve(); });
}

Queue::~Queue() {
    state_->clockRegistration.reset();
    stop();
    joinOrLeave(std::move(state_->thread));
}

void Queue::stop() {
    std::deque<State::Item> dropped;
    std::multimap<Instant, State::Item> timers;
    std::vector<std::shared_ptr<State::Watch>> watches;
    state_->change([&] {
        state_->stopped = true;
        dropped.swap(state_->ready);
        timers.swap(state_->timers);
        watches.swap(state_->watches);
    });
    // Handles on them may live on: cancelling releases what the closures hold, here and without the lock.
    for (const auto& [due, item] : timers) dropped.push_back(item);
    for (const auto& watch : watches) dropped.push_back(watch->item);
    for (const State::Item& item : dropped) item->cancel();
}

WorkItem Queue::async(Closure body) {
    auto item = std::make_shared<WorkItem::State>();
    item->body = std::move(body);
    state_->add(item);
    return WorkItem(item);
}

WorkItem Queue::after(Duration delay, Closure body) {
    auto item = std::make_shared<WorkItem::State>();
    item->body = std::move(body);
    state_->add(state_->clock.after(delay), item);
    return WorkItem(item);
}

Source Queue::every(Duration first, Duration period, Closure body) {
    auto item = std::make_shared<WorkItem::State>();
    item->body = std::move(body);
    item->period = std::max(period, Duration(1));
    state_->add(state_->clock.after(first), item);
    return Source(WorkItem(item));
}

Source Queue::watch(int descriptor, short events, std::function<void(short)> handler) {
    auto item = std::make_shared<WorkItem::State>();
    item->wake = [weak = std::weak_ptr(state_)] {
        if (auto state = weak.lock()) state->change([] {});
    };
    auto watch = std::make_shared<State::Watch>(State::Watch{descriptor, events, std::move(handler), item});
    state_->add(item, [&] { state_->watches.push_back(std::move(watch)); });
    return Source(WorkItem(item));
}

void Queue::runAndWait(const Closure& body) {
    if (isCurrent()) return body();
    std::mutex mutex;
    std::condition_variable condition;
    bool done = false;
    async([&] {
        body();
        std::lock_guard guard(mutex);
        done = true;
        condition.notify_all();
    });
    std::unique_lock lock(mutex);
    state_->clock.waitUntil(lock, condition, never, [&] { return done; });
}

bool Queue::isCurrent() const { return State::current == state_.get(); }
const std::string& Queue::label() const { return state_->label; }
Clock& Queue::clock() const { return state_->clock; }

Queue& Queue::main() {
    static auto* queue = new Queue("main"); // never destroyed: it serves until the process is gone
    return *queue;
}

std::string Queue::currentLabel() { return State::current ? State::current->label : ""; }

bool Queue::asyncOnCurrent(Closure body) {
    if (!State::current) return false;
    auto item = std::make_shared<WorkItem::State>();
    item->body = std::move(body);
    State::current->add(item);
    return true;
}

} // namespace platform
