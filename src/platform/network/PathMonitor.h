#pragma once

#include "platform/Queue.h"
#include "platform/network/NetworkConfiguration.h"

namespace platform {

/// Reports how the machine reaches the internet: on the queue, first as it is at the start, then after every
/// change. What the kernel tells of one change in several messages is one report.
///
/// Safe from any thread; a report under way on another thread may still end after the release.
class PathMonitor {
public:
    using Handler = std::function<void(const NetworkPath&)>;

    static Result<std::unique_ptr<PathMonitor>> start(Queue& queue, Handler handler);
    ~PathMonitor();

    /// As last reported, or about to be.
    NetworkPath currentPath() const;

private:
    struct State;
    explicit PathMonitor(std::shared_ptr<State> state) : state_(std::move(state)) {}
    std::shared_ptr<State> state_;
};

} // namespace platform
