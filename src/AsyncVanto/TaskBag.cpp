/*
 * Keeps tasks in a numbered map behind a mutex, in state that completion callbacks reach only
 * through a weak pointer. Tasks are taken out under the lock but cancelled or destroyed after it
 * is released.
 */
#include "AsyncVanto/TaskBag.h"

namespace kestovane {

TaskBag::TaskBag() : state_(std::make_shared<State>()) {}

TaskBag::~TaskBag() {
    std::map<std::size_t, std::unique_ptr<AnyTask>> tasks;
    {
        std::lock_guard guard(state_->mutex);
        // With the map emptied first, a callback that arrives during the joins can take the mutex
        // and finds nothing to remove.
        tasks.swap(state_->tasks);
    }
    for (auto& [number, task] : tasks) task->cancel(); // all of them before the first is joined
}

std::size_t TaskBag::count() const {
    std::lock_guard guard(state_->mutex);
    return state_->tasks.size();
}

std::size_t TaskBag::add(std::unique_ptr<AnyTask> task) {
    std::lock_guard guard(state_->mutex);
    state_->tasks.emplace(++state_->lastNumber, std::move(task));
    return state_->lastNumber;
}

void TaskBag::remove(const std::weak_ptr<State>& bag, std::size_t number) {
    std::shared_ptr<State> state = bag.lock();
    if (!state) return;
    // Declared before the guard, so destroyed after it has unlocked.
    std::unique_ptr<AnyTask> task; // joined without the lock
    std::lock_guard guard(state->mutex);
    if (auto found = state->tasks.find(number); found != state->tasks.end()) {
        task = std::move(found->second);
        state->tasks.erase(found);
    }
}

platform::Result<> Tasks::sleep(const platform::Context& context, double seconds) {
    context.sleep(platform::fromSeconds(seconds));
    if (auto ended = context.error()) return platform::fail(*ended);
    return {};
}

} // namespace kestovane
