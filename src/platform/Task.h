#pragma once
// Work on a thread of its own, with a result; released means cancelled.

#include "platform/Promise.h"
#include "platform/Thread.h"

namespace platform {

/// Runs `body(context)` on a new thread. Releasing the task cancels its context and joins the thread (on the
/// thread itself, without joining). The body must return soon after its context has ended.
///
///     Task<int> probe("probe", [=](const Context& context) { return dial(context, host); });
///     Result<int> result = probe.wait(context);
template <class T = void>
class Task {
public:
    Task() = default;
    /// `parent` supplies the clock, and ends the task when it ends.
    template <class F>
    Task(const std::string& name, const Context& parent, F body)
        : context_(parent.withCancel()), promise_(parent.clock()),
          thread_(startThread(name, [context = *context_, promise = promise_, body = std::move(body),
                                     arriving = arrival(parent.clock())]() mutable {
              auto running = context.clock().enterThread();
              arriving.reset();
              if constexpr (std::is_void_v<std::invoke_result_t<F, const Context&>>) {
                  body(context);
                  promise.resolve();
              } else {
                  promise.settle(body(context));
              }
          })) {}
    template <class F>
    Task(const std::string& name, F body) : Task(name, Context(), std::move(body)) {}

    Task(Task&& other) noexcept
        : context_(std::exchange(other.context_, std::nullopt)), promise_(std::move(other.promise_)),
          thread_(std::move(other.thread_)) {}
    Task& operator=(Task&& other) noexcept {
        release();
        context_ = std::exchange(other.context_, std::nullopt);
        promise_ = std::move(other.promise_);
        thread_ = std::move(other.thread_);
        return *this;
    }
    ~Task() { release(); }

    explicit operator bool() const { return thread_.joinable(); }

    void cancel() const {
        if (context_) context_->cancel();
    }
    bool isCancelled() const { return context_ && context_->done(); }
    bool isFinished() const { return promise_.isSettled(); }

    /// The body's result; the error of `context` when that ends first.
    Result<T> wait(const Context& context) const { return promise_.wait(context); }
    Result<T> wait() const { return promise_.wait(); }
    /// Settled with the body's result.
    const Promise<T>& promise() const { return promise_; }

private:
    /// Virtual time stands still until the new thread has got going.
    static std::shared_ptr<void> arrival(Clock& clock) {
        return clock.registerPoller({[] { return never; }, [] { return true; }});
    }
    void release() {
        cancel();
        if (thread_.joinable()) joinOrLeave(std::move(thread_));
    }
    std::optional<Context> context_;
    Promise<T> promise_;
    std::thread thread_;
};

} // namespace platform
