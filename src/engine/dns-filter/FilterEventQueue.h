#pragma once
// Carries blocked domains to the host, which may take its time, without holding up the queries.

#include "platform/Channel.h"
#include "platform/Task.h"

namespace engine::dns_filter {

struct BlockedEvent {
    std::string DomainName; // lower case
    std::uint64_t Flags = 0; // the categories that matched
};

using BlockedCallback = std::function<void(const std::string& domain, std::uint64_t flags)>;

class FilterEventQueue {
public:
    /// Up to `size` events wait. The callback runs on the queue's own thread, for one event at a time, in order.
    FilterEventQueue(BlockedCallback callback, std::size_t size);

    /// Never waits: an event for which there is no room is dropped, with a line in the log. So are, without one, the
    /// events of the host by which filtering is checked.
    void Handle(BlockedEvent event);

    /// Drops what waits. A callback under way may still run when this returns, but not after the queue's release
    /// (unless it is released by the callback itself).
    void Close();

private:
    const std::shared_ptr<platform::Channel<BlockedEvent>> events_;
    platform::Task<> delivery_;
};

} // namespace engine::dns_filter
