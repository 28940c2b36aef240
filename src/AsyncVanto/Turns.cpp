#include "AsyncVanto/Turns.h"

#include <deque>
#include <mutex>

namespace kestovane {

struct Turns::State {
    std::mutex mutex;
    std::deque<platform::Closure> steps;
    bool isRunning = false, isOver = false;
};

Turns::Turns() : state_(std::make_shared<State>()) {}

void Turns::add(platform::Closure step) const {
    std::lock_guard guard(state_->mutex);
    if (!state_->isOver) state_->steps.push_back(std::move(step));
}

void Turns::run() const {
    const auto state = state_; // a step may release these turns
    std::unique_lock lock(state->mutex);
    if (state->isRunning) return;
    state->isRunning = true;
    while (!state->steps.empty()) {
        platform::Closure step = std::move(state->steps.front());
        state->steps.pop_front();
        lock.unlock();
        step();
        step = nullptr; // what it holds may have steps of its own to add when it goes
        lock.lock();
    }
    state->isRunning = false;
}

void Turns::end() const {
    std::deque<platform::Closure> dropped; // go without the lock
    std::lock_guard guard(state_->mutex);
    state_->isOver = true;
    dropped.swap(state_->steps);
}

} // namespace kestovane
