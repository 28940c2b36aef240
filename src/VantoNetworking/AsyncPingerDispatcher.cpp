#include "VantoNetworking/AsyncPingerDispatcher.h"

#include "platform/Outcome.h"

#include <algorithm>

namespace kestovane::VantoNetworking {

using platform::Context;
using platform::Result;

AsyncPingerDispatcher::AsyncPingerDispatcher(std::int64_t maxAmountOfPings, ThreadHandlerFactory threadHandlerFactory)
    : maxAmountOfPings_(maxAmountOfPings), threadHandlerFactory_(std::move(threadHandlerFactory)) {}

Result<PingResult> AsyncPingerDispatcher::ping(const Config& with, const Context& context,
                                               std::optional<double> dispatchDeadline) {
    AsyncPinger::Result result(context.clock());
    Pinger pinger;
    {
        std::lock_guard guard(mutex_);
        pinger = std::make_shared<AsyncPinger>(with, result, threadHandlerFactory_());
        queue_.push_back(pinger);
        dispatchNextIfPossible();
    }
    if (dispatchDeadline) {
        result.wait(context.withTimeout(platform::fromSeconds(*dispatchDeadline)));
        std::lock_guard guard(mutex_);
        if (std::erase(queue_, pinger)) pinger->cancel();
    }
    result.wait(context);
    pinger->cancel(); // when the context ended first
    std::lock_guard guard(mutex_);
    std::erase(pingers_, pinger);
    std::erase(queue_, pinger);
    dispatchNextIfPossible();
    return result.wait();
}

Result<PingResult> AsyncPingerDispatcher::ping(const std::string& ipv4Address, double pingTimeout,
                                               std::int64_t targetCount, const Context& context,
                                               std::optional<double> dispatchDeadline) {
    return ping({.destination = Destination::withIPv4Address(ipv4Address),
                 .timeoutInterval = pingTimeout,
                 .pingInterval = 1,
                 .targetCount = targetCount},
                context, dispatchDeadline);
}

void AsyncPingerDispatcher::dispatchNextIfPossible() {
    if (static_cast<std::int64_t>(pingers_.size()) >= maxAmountOfPings_ || queue_.empty()) return;
    pingers_.push_back(std::move(queue_.front()));
    queue_.pop_front();
    if (!platform::contained([&] { pingers_.back()->start(); })) pingers_.back()->cancel();
}

} // namespace kestovane::VantoNetworking
