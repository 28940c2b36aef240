#pragma once
// Ties background work to the life of its owner, and the small helpers around tasks.

#include "platform/Task.h"

#include <map>

namespace kestovane {

/// Keeps unfinished tasks; a finished one leaves by itself. Releasing the bag cancels all that it holds, then
/// joins their threads as `Task` does. Safe from any thread.
class TaskBag {
public:
    TaskBag();
    ~TaskBag();
    TaskBag(const TaskBag&) = delete;
    TaskBag& operator=(const TaskBag&) = delete;

    template <class T>
    void store(platform::Task<T> task) {
        platform::Promise<T> finished = task.promise();
        std::size_t number = add(std::make_unique<Held<T>>(std::move(task)));
        finished.then([bag = std::weak_ptr(state_), number](const auto&) { remove(bag, number); });
    }

    /// The number of tasks that have not finished.
    std::size_t count() const;

private:
    struct AnyTask {
        virtual ~AnyTask() = default;
        virtual void cancel() = 0;
    };
    template <class T>
    struct Held final : AnyTask {
        explicit Held(platform::Task<T> task) : task(std::move(task)) {}
        void cancel() override { task.cancel(); }
        platform::Task<T> task;
    };
    struct State {
        std::mutex mutex;
        std::size_t lastNumber = 0;
        std::map<std::size_t, std::unique_ptr<AnyTask>> tasks;
    };
    std::size_t add(std::unique_ptr<AnyTask>);
    static void remove(const std::weak_ptr<State>& bag, std::size_t number);

    std::shared_ptr<State> state_;
};

template <class T>
void disposed(platform::Task<T> task, TaskBag& by) {
    by.store(std::move(task));
}

/// A task that somebody completes by hand: settling `continuation`, once, completes `task`.
///
///     auto [task, continuation] = makeTask<int>();
template <class T>
struct MadeTask {
    platform::Promise<T> task;
    platform::Promise<T> continuation = task;
};
template <class T = void>
MadeTask<T> makeTask(platform::Clock& clock = platform::Clock::system()) {
    return {platform::Promise<T>(clock)};
}
// Every kind can fail here, and no thread has a priority to inherit.
template <class T = void>
MadeTask<T> makeDetachedTask(platform::Clock& clock = platform::Clock::system()) {
    return makeTask<T>(clock);
}
template <class T = void>
MadeTask<T> makeThrowingTask(platform::Clock& clock = platform::Clock::system()) {
    return makeTask<T>(clock);
}
template <class T = void>
MadeTask<T> makeDetachedThrowingTask(platform::Clock& clock = platform::Clock::system()) {
    return makeTask<T>(clock);
}

namespace Tasks {
/// Fails with the context's error when that ends first.
platform::Result<> sleep(const platform::Context&, double seconds);
} // namespace Tasks

} // namespace kestovane
