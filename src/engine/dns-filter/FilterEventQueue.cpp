/*
 * Passes blocked domains through a bounded channel to a callback on a thread of its own, so that
 * Handle returns without waiting for the callback.
 */
#include "engine/dns-filter/FilterEventQueue.h"

#include "engine/log/Logger.h"
#include "platform/Deployment.h"

namespace engine::dns_filter {

// The thread shares ownership of the channel and captures no pointer to the queue, since the
// callback itself may release the queue.
FilterEventQueue::FilterEventQueue(BlockedCallback callback, std::size_t size)
    : events_(std::make_shared<platform::Channel<BlockedEvent>>(size)),
      delivery_("dns filter events",
                [events = events_, callback = std::move(callback)](const platform::Context& context) {
                    while (auto event = events->take(context)) {
                        if (events->isClosed()) return;
                        callback(event->DomainName, event->Flags);
                    }
                }) {}

void FilterEventQueue::Handle(BlockedEvent event) {
    if (event.DomainName == platform::Deployment::current().statusCheckHost) return;
    if (!events_->tryPut(std::move(event)) && !events_->isClosed()) engine::log::Warn("filter event queue is full");
}

void FilterEventQueue::Close() { events_->close(); }

} // namespace engine::dns_filter
