#pragma once
// Work that goes on after the call that starts it, and that a queue runs in turn and after other such work.
//
//     struct Download : KRAsynchronousOperation {
//         void executeAsyncronousBlock() override {
//             client.get(url, [download = shared_from_this()](auto) { download->finish(); });
//         }
//     };
//
// The work keeps its operation: once that is cancelled, its queue lets go of it.

#include "platform/Promise.h"

#include <deque>

namespace kestovane {

/// Runs once. Safe from any thread.
class KRAsynchronousOperation : public std::enable_shared_from_this<KRAsynchronousOperation> {
public:
    virtual ~KRAsynchronousOperation() = default;

    /// The work. It may return before it is done: then `finish` ends the operation.
    virtual void executeAsyncronousBlock() {}
    virtual void finish();

    /// Also ends work under way, whose own `finish` then does nothing. One that still waits for others ends in its
    /// turn, without having worked.
    void cancel();

    /// Called by the queue, when the operations that it waits for have finished.
    void main();

    bool isAsynchronous() const { return true; }
    bool isReady() const;
    bool isExecuting() const { return state() == State::executing; }
    bool isFinished() const { return state() == State::finished; }
    bool isCancelled() const;

    /// Not to be begun before `other` has finished. Comes before the operation is given to its queue.
    void addDependency(const KRAsynchronousOperation& other) { dependencies_.push_back(other.finished_); }
    const std::vector<platform::Promise<>>& dependencies() const { return dependencies_; }
    /// Resolved when it has finished.
    const platform::Promise<>& finished() const { return finished_; }

private:
    enum class State { unknown, executing, finished };
    State state() const;

    mutable std::mutex mutex_;
    State state_ = State::unknown;
    bool isCancelled_ = false;
    std::vector<platform::Promise<>> dependencies_;
    const platform::Promise<> finished_;
};

/// Begins operations on a thread of its own: those that are ready, in their order, and no more at once than it may.
/// Releasing it cancels those that have not begun.
class OperationQueue {
public:
    explicit OperationQueue(std::string label, std::size_t maxConcurrentOperationCount = SIZE_MAX);
    void addOperation(std::shared_ptr<KRAsynchronousOperation>);

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace kestovane
