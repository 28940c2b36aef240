#pragma once
// A result that one side waits for and another side supplies, once, from any thread.

#include "platform/Promise.h"

namespace kestovane {

struct PendingTaskError {
    /// A result was supplied before.
    static const platform::Error continuationResumedMoreThanOneTime;
};

/// Copies are the same pending task.
///
///     auto refreshed = PendingTask<>::make(queue, 2s, {});    // success after 2 s at the latest
///     refresh([=] { refreshed.resume({}); });
///     refreshed.task().wait();
template <class Success = void>
class PendingTask {
public:
    using Result = platform::Result<Success>;

    /// Ends only by `resume`.
    static PendingTask make() { return PendingTask(platform::Clock::system()); }
    /// Ends with `onTimeout` when nobody has resumed it within `timeout`; `queue` keeps the time.
    static PendingTask make(platform::Queue& queue, platform::Duration timeout, Result onTimeout) {
        PendingTask pending(queue.clock());
        platform::WorkItem timer = queue.after(timeout, [=] { pending.resume(onTimeout); });
        pending.task_.then([timer](const Result&) { timer.cancel(); });
        return pending;
    }
    // Every kind can fail here, and no thread has a priority to inherit: the other factories give the same.
    template <class... Arguments>
    static PendingTask makeThrowing(Arguments&&... arguments) {
        return make(std::forward<Arguments>(arguments)...);
    }
    static PendingTask makeDetached() { return make(); }
    static PendingTask makeThrowingDetached() { return make(); }

    /// Settled with the supplied result.
    const platform::Promise<Success>& task() const { return task_; }

    /// Fails with `PendingTaskError::continuationResumedMoreThanOneTime`, and changes nothing, when it is not the
    /// first.
    platform::Result<> resume(Result with) const {
        if (task_.settle(std::move(with))) return {};
        return platform::fail(PendingTaskError::continuationResumedMoreThanOneTime);
    }
    platform::Result<> resume(platform::Error throwing) const { return resume(Result(platform::fail(throwing))); }

    bool didUtilizeContinuation() const { return task_.isSettled(); }

private:
    explicit PendingTask(platform::Clock& clock) : task_(clock) {}
    platform::Promise<Success> task_;
};

} // namespace kestovane
