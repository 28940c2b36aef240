#pragma once
// The threads on which pingers run.

#include "AsyncVanto/AsyncExecutableThread.h"

namespace kestovane::VantoNetworking {

/// Safe from any thread; nothing here waits for the thread's work.
class AsyncPingerThreadHandlerProtocol {
public:
    using RunLoop = platform::Queue;
    virtual ~AsyncPingerThreadHandlerProtocol() = default;

    /// Has `body` run on the thread, which is started when there is none.
    virtual void execute(std::function<void(RunLoop&)> body) = 0;
    /// The same, but only when there is a thread already.
    virtual void withThreadIfExists(std::function<void(RunLoop&)> body) = 0;
    /// Ends the thread when it is the handler's own.
    virtual void killThread() = 0;
};

/// Has a thread of its own, from the first `execute` on.
class LazyAsyncPingerThreadHandler final : public AsyncPingerThreadHandlerProtocol {
public:
    void execute(std::function<void(RunLoop&)> body) override;
    void withThreadIfExists(std::function<void(RunLoop&)> body) override;
    void killThread() override;

private:
    std::mutex mutex_;
    std::unique_ptr<AsyncExecutableThread> thread_;
};

/// Uses a thread that belongs to somebody else.
class SingleAsyncPingerThreadHandler final : public AsyncPingerThreadHandlerProtocol {
public:
    explicit SingleAsyncPingerThreadHandler(std::shared_ptr<AsyncExecutableThread> thread)
        : thread_(std::move(thread)) {}

    void execute(std::function<void(RunLoop&)> body) override;
    void withThreadIfExists(std::function<void(RunLoop&)> body) override { execute(std::move(body)); }
    void killThread() override {}

private:
    const std::shared_ptr<AsyncExecutableThread> thread_;
};

} // namespace kestovane::VantoNetworking
