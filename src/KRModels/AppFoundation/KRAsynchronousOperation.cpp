/*
 * Runs operations up to a limit and begins one only after the promises it depends on have settled.
 * An operation guards its state with its own mutex and announces its end through a promise. The
 * queue keeps its waiting list and count on one platform queue, where adding, finishing and a
 * settled dependency each lead to a new search for something to begin.
 */
#include "KRModels/AppFoundation/KRAsynchronousOperation.h"

#include <algorithm>

namespace kestovane {

void KRAsynchronousOperation::main() {
    {
        std::lock_guard guard(mutex_);
        if (state_ != State::finished && !isCancelled_) state_ = State::executing;
    }
    // One that was cancelled while it waited has yet to finish, or its queue would wait for it for ever.
    isExecuting() ? executeAsyncronousBlock() : finish();
}

void KRAsynchronousOperation::finish() {
    {
        std::lock_guard guard(mutex_);
        state_ = State::finished;
    }
    // Resolved after the lock is released: a continuation that asks for the state here would
    // otherwise block on the same mutex, which isn't recursive.
    finished_.resolve();
}

void KRAsynchronousOperation::cancel() {
    {
        std::lock_guard guard(mutex_);
        if (state_ == State::finished) return;
        isCancelled_ = true;
    }
    // One held back by a dependency only gets its flag: ending it now would let those that depend
    // on it go ahead too early.
    if (isReady() || isExecuting()) finish();
}

KRAsynchronousOperation::State KRAsynchronousOperation::state() const {
    std::lock_guard guard(mutex_);
    return state_;
}
bool KRAsynchronousOperation::isCancelled() const {
    std::lock_guard guard(mutex_);
    return isCancelled_;
}
bool KRAsynchronousOperation::isReady() const {
    return std::ranges::all_of(dependencies_, [](const auto& other) { return other.isSettled(); });
}

// MARK: queue

struct OperationQueue::State : std::enable_shared_from_this<State> {
    State(std::string label, std::size_t limit) : limit(limit), queue(std::move(label)) {}

    // Only touched on the queue.
    std::deque<std::shared_ptr<KRAsynchronousOperation>> waiting;
    std::size_t running = 0;
    const std::size_t limit;
    platform::Queue queue;

    /// `change` the state, and begin what can be begun then.
    void update(std::function<void(State&)> change) {
        queue.async([weak = weak_from_this(), change = std::move(change)] {
            if (auto state = weak.lock()) {
                change(*state);
                state->beginNext();
            }
        });
    }
    void beginNext() {
        while (running < limit) {
            // With a limit of 1 and a first operation that isn't ready, the second may begin
            // before it.
            auto next = std::ranges::find_if(waiting, [](const auto& operation) { return operation->isReady(); });
            if (next == waiting.end()) return;
            auto operation = std::move(*next);
            waiting.erase(next);
            // Counted before `main`, which may finish at once; the decrement comes through
            // `update`, in a later turn of the queue.
            ++running;
            // Kept until it has finished.
            operation->finished().then([operation, weak = weak_from_this()](const auto&) {
                if (auto state = weak.lock()) state->update([](State& now) { --now.running; });
            });
            operation->main();
        }
    }
};

OperationQueue::OperationQueue(std::string label, std::size_t maxConcurrentOperationCount)
    : state_(std::make_shared<State>(std::move(label), maxConcurrentOperationCount)) {}

void OperationQueue::addOperation(std::shared_ptr<KRAsynchronousOperation> operation) {
    for (const auto& other : operation->dependencies())
        other.then([weak = std::weak_ptr(state_)](const auto&) {
            if (auto state = weak.lock()) state->update([](State&) {});
        });
    // Dropped before it has begun, it finishes all the same: others may wait for it.
    std::shared_ptr<KRAsynchronousOperation> added(operation.get(), [operation](auto*) {
        // The flag makes `main` finish without working, even with dependencies open. After a
        // normal end both calls are skipped or return at once.
        operation->cancel();
        if (!operation->isFinished()) operation->main();
    });
    state_->update([added = std::move(added)](State& now) { now.waiting.push_back(added); });
}

} // namespace kestovane
