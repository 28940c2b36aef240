#include "clock/VirtualClock.h"

#include <algorithm>
#include <fstream>
#include <list>
#include <set>
#include <string>
#include <thread>
#include <unistd.h>
#include <utility>

namespace platform {

using namespace std::chrono_literals;

// Waiters look at the virtual time every millisecond of real time. That needs no wake-up protocol between
// the clock and everybody's locks, and a test only ever has a handful of them. Time moves on when all of them
// have come to rest: however busy the machine is, a test sees the same.

namespace {

/// False while the thread sleeps in a system call, or is gone.
bool isRunnable(pid_t thread) {
    std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
    std::string line;
    std::getline(file, line); // "123 (name) R …"
    std::size_t nameEnd = line.rfind(')');
    return nameEnd != line.npos && line.compare(nameEnd, 3, ") R") == 0;
}

} // namespace

struct VirtualClock::State {
    std::mutex mutex;
    Instant now{1h};
    Date date;
    std::multiset<Instant> deadlines; // of threads inside waitUntil
    std::list<Poller> pollers;
    std::set<pid_t> running; // threads that entered and are not waiting

    // Conditions may ask the time, so they have a lock of their own.
    struct Waiter {
        std::mutex& mutex;
        const std::function<bool()>& ready;
    };
    std::mutex waitersMutex;
    std::list<Waiter> waiters;

    /// Whether a thread inside waitUntil has what it waits for, and is only yet to notice.
    bool isAnyoneReady() {
        std::lock_guard guard(waitersMutex);
        return std::any_of(waiters.begin(), waiters.end(), [](const Waiter& waiter) {
            std::unique_lock lock(waiter.mutex, std::try_to_lock);
            return lock && waiter.ready();
        });
    }

    Instant nextDeadline() {
        Instant next = deadlines.empty() ? never : *deadlines.begin();
        for (const Poller& poller : pollers) next = std::min(next, poller.nextDeadline());
        return next;
    }
    bool overdue() {
        return nextDeadline() <= now || std::any_of(pollers.begin(), pollers.end(), [](auto& p) { return p.busy(); });
    }
    bool isRestless(Duration waited) {
        if (waited > 2s) return false;
        if (isAnyoneReady()) return true;
        std::lock_guard guard(mutex);
        if (overdue()) return true;
        if (waited < 20ms) return !running.empty();
        return std::any_of(running.begin(), running.end(), isRunnable);
    }
    void moveTo(Instant target) {
        date = date + std::chrono::duration<double>(target - now).count();
        now = target;
    }
};

namespace {
thread_local pid_t entered = 0; // this thread's number while it counts as running on some virtual clock
}

VirtualClock::VirtualClock(Date start) : state_(std::make_shared<State>()) { state_->date = start; }
VirtualClock::~VirtualClock() = default;

Instant VirtualClock::now() const {
    std::lock_guard guard(state_->mutex);
    return state_->now;
}

Date VirtualClock::date() const {
    std::lock_guard guard(state_->mutex);
    return state_->date;
}

void VirtualClock::setDate(Date date) {
    std::lock_guard guard(state_->mutex);
    state_->date = date;
}

int VirtualClock::pollTimeout(Instant deadline) const {
    if (deadline == never) return -1;
    return deadline <= now() ? 0 : 1;
}

bool VirtualClock::waitUntil(std::unique_lock<std::mutex>& lock, std::condition_variable& condition, Instant deadline,
                             const std::function<bool()>& ready) {
    if (ready()) return true;
    std::list<State::Waiter>::iterator waiter;
    {
        std::lock_guard guard(state_->waitersMutex);
        waiter = state_->waiters.insert(state_->waiters.end(), {*lock.mutex(), ready});
    }
    std::multiset<Instant>::iterator place;
    {
        std::lock_guard guard(state_->mutex);
        place = state_->deadlines.insert(deadline);
        state_->running.erase(entered);
    }
    bool result = false;
    while (!(result = ready()) && now() < deadline) condition.wait_for(lock, 1ms);
    {
        std::lock_guard guard(state_->mutex);
        state_->deadlines.erase(place);
        if (entered) state_->running.insert(entered);
    }
    std::lock_guard guard(state_->waitersMutex);
    state_->waiters.erase(waiter);
    return result;
}

std::shared_ptr<void> VirtualClock::registerPoller(Poller poller) {
    std::lock_guard guard(state_->mutex);
    auto place = state_->pollers.insert(state_->pollers.end(), std::move(poller));
    return {nullptr, [state = state_, place](void*) {
                std::lock_guard guard(state->mutex);
                state->pollers.erase(place);
            }};
}

std::shared_ptr<void> VirtualClock::enterThread() {
    if (entered) return nullptr;
    std::lock_guard guard(state_->mutex);
    entered = ::gettid();
    state_->running.insert(entered);
    return {nullptr, [state = state_](void*) {
                std::lock_guard guard(state->mutex);
                state->running.erase(std::exchange(entered, 0));
            }};
}

void VirtualClock::settle() {
    auto start = std::chrono::steady_clock::now();
    for (int quiet = 0; quiet < 2;) { // twice: what ran last may just be handing work to another queue
        bool isRestless = state_->isRestless(std::chrono::steady_clock::now() - start);
        quiet = isRestless ? 0 : quiet + 1;
        std::this_thread::sleep_for(isRestless ? 200us : 100us);
    }
}

void VirtualClock::advance(Duration delay) {
    Instant target = after(delay);
    for (;;) {
        settle();
        std::lock_guard guard(state_->mutex);
        Instant next = std::max(state_->nextDeadline(), state_->now);
        if (next > target || next == state_->now) {
            state_->moveTo(target);
            break;
        }
        state_->moveTo(next);
    }
    settle();
}

bool VirtualClock::advanceUntil(const std::function<bool()>& done, Duration limit) {
    Instant end = after(limit);
    auto start = std::chrono::steady_clock::now();
    for (;;) {
        settle();
        if (done()) return true;
        std::lock_guard guard(state_->mutex);
        Instant next = state_->nextDeadline();
        if (next > end && next != never) return false;
        if (next == never) { // nobody waits for time: somebody must be waiting for the outside world
            if (std::chrono::steady_clock::now() - start > 10s) return false;
        } else if (next > state_->now) {
            state_->moveTo(next);
        }
    }
}

} // namespace platform
