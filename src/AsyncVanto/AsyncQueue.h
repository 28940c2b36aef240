#pragma once
// Work that must not overlap: run one after the other, in the order it was handed in.

#include "AsyncVanto/PendingTask.h"
#include "AsyncVanto/SequenceOperations.h"
#include "platform/Channel.h"
#include "platform/Task.h"

namespace kestovane {

/// Safe from any thread, except for `performSerially` from a closure of the same queue: it would wait for
/// itself. Closures may block. Releasing the queue waits until everything handed in has run.
class AsyncQueue {
public:
    explicit AsyncQueue(platform::Clock& clock = platform::Clock::system());
    ~AsyncQueue() { closures_->close(); } // the worker is joined when it has nothing left

    /// Waits for the closure's turn and returns its result, a failure included.
    template <class Operation>
    auto performSerially(Operation&& closure) {
        using Answer = std::invoke_result_t<Operation&>;
        auto pending = PendingTask<typename Fallible<Answer>::Value>::makeThrowingDetached();
        dispatchOperation([&closure, pending] { pending.resume(outcomeOf(closure)); });
        auto outcome = pending.task().wait();
        if constexpr (Fallible<Answer>::value)
            return outcome;
        else if constexpr (!std::is_void_v<Answer>)
            return *std::move(outcome);
    }

    /// Returns at once; the closure's result is dropped.
    void dispatchOperation(platform::Closure closure) { closures_->tryPut(std::move(closure)); }

private:
    std::shared_ptr<platform::Channel<platform::Closure>> closures_;
    platform::Task<> worker_;
};

template <class Operation>
concept AsyncQueueOperation = requires(Operation& operation) { operation.perform(); };

/// The same for values that know how to perform themselves.
template <AsyncQueueOperation Operation>
class AsyncOperationQueue {
public:
    auto performSerially(Operation operation) {
        return queue_.performSerially([&] { return operation.perform(); });
    }

private:
    AsyncQueue queue_;
};

} // namespace kestovane
