#pragma once
// One thread that runs closures in order, with timers and watched descriptors: the serial queue, the run
// loop, the actor's executor and the main queue.

#include "platform/Clock.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>

namespace platform {

using Closure = std::function<void()>;

/// A handle on work that was handed to a queue. Cancelling before the work began guarantees that it never
/// runs; afterwards it does nothing. Releasing the handle does not cancel.
class WorkItem {
public:
    WorkItem() = default;
    void cancel() const;
    bool isCancelled() const;
    explicit operator bool() const { return state_ != nullptr; }

private:
    friend class Queue;
    struct State;
    explicit WorkItem(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

/// A repeating timer or a watched descriptor; ends when cancelled or released. When `cancel` is called on
/// the queue, the handler does not run again; from another thread, a run under way may still end.
class Source {
public:
    Source() = default;
    Source(Source&&) noexcept = default;
    Source& operator=(Source&& other) noexcept {
        cancel();
        item_ = std::move(other.item_);
        return *this;
    }
    ~Source() { cancel(); }
    void cancel() {
        if (item_) item_.cancel();
    }
    bool isCancelled() const { return !item_ || item_.isCancelled(); }

private:
    friend class Queue;
    explicit Source(WorkItem item) : item_(std::move(item)) {}
    WorkItem item_;
};

/// Closures run one at a time, in the order they were handed in; those of one instant in time too. Nothing
/// on a queue may wait: operations change state there, and callers wait for a Promise on their own thread.
/// Closures must hold their object weakly, or the object must own the queue.
///
/// Destruction drops what has not begun, and joins the thread, unless it happens on the queue's own thread.
class Queue {
public:
    explicit Queue(std::string label, Clock& clock = Clock::system());
    ~Queue();
    Queue(const Queue&) = delete;
    Queue& operator=(const Queue&) = delete;

    WorkItem async(Closure);
    WorkItem after(Duration delay, Closure);

    /// Runs `body` on the queue and returns its result; inline when already on it.
    template <class F>
    auto sync(F&& body) -> std::invoke_result_t<F> {
        using R = std::invoke_result_t<F>;
        if constexpr (std::is_void_v<R>) {
            runAndWait([&] { body(); });
        } else {
            std::optional<R> result;
            runAndWait([&] { result.emplace(body()); });
            return std::move(*result);
        }
    }

    /// First fire after `first`, then every `period`; missed fires are not made up for.
    [[nodiscard]] Source every(Duration first, Duration period, Closure);

    /// Calls `handler` with the poll(2) events while `descriptor` has one of `events`. The descriptor stays
    /// the caller's, who cancels the watch before closing it.
    [[nodiscard]] Source watch(int descriptor, short events, std::function<void(short)> handler);

    /// Ends the queue early, without waiting: the closure under way is the last one. What has not begun and all
    /// that is handed in later is released without running; `sync` must not be called any more.
    void stop();

    bool isCurrent() const;
    const std::string& label() const;
    Clock& clock() const;

    /// The process's main queue, which lives as long as the process: a thread of its own, never the one that runs
    /// `main`.
    static Queue& main();

    /// The label of the queue that this thread serves; "" on other threads.
    static std::string currentLabel();
    /// Posts to the queue that the caller runs on; false when it runs on none.
    static bool asyncOnCurrent(Closure);

private:
    struct State;
    void runAndWait(const Closure&);
    std::shared_ptr<State> state_;
};

} // namespace platform
