#pragma once

#include "VantoNetworking/AsyncPinger.h"

#include <deque>

namespace kestovane::VantoNetworking {

/// Runs series of echoes, so many at once; the others wait in the order in which they came. Safe from any thread; it
/// must outlive its callers.
class AsyncPingerDispatcher {
public:
    using ThreadHandlerFactory = std::function<std::shared_ptr<AsyncPingerThreadHandlerProtocol>()>;

    /// The factory is called once for each series.
    AsyncPingerDispatcher(std::int64_t maxAmountOfPings, ThreadHandlerFactory threadHandlerFactory);
    virtual ~AsyncPingerDispatcher() = default;

    /// Blocks until the series ends. Fails with `PingError::canceled` only: when the context ends first, when the
    /// series has not begun within `dispatchDeadline` seconds, or when the system refuses it a thread.
    virtual platform::Result<PingResult> ping(const Config& with, const platform::Context& context,
                                              std::optional<double> dispatchDeadline = {});
    /// One request a second.
    platform::Result<PingResult> ping(const std::string& ipv4Address, double pingTimeout, std::int64_t targetCount,
                                      const platform::Context& context, std::optional<double> dispatchDeadline = {});

private:
    using Pinger = std::shared_ptr<AsyncPinger>;
    void dispatchNextIfPossible(); // with the lock held

    const std::int64_t maxAmountOfPings_;
    const ThreadHandlerFactory threadHandlerFactory_;
    std::mutex mutex_;
    std::deque<Pinger> pingers_; // those that run
    std::deque<Pinger> queue_;
};

} // namespace kestovane::VantoNetworking
