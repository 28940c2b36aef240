/*
 * Delivers named notifications to handlers kept in a list. `post` collects the matching handlers
 * under the lock and calls them without it, so a handler may itself post, observe or end an
 * observation. An Observer's deleter takes the entry out of the list; it shares the state, so it
 * may outlive the center.
 */
#include "platform/NotificationCenter.h"

#include <list>

namespace platform {

struct NotificationCenter::State {
    struct Entry {
        std::string name;
        std::shared_ptr<const std::function<void(const Notification&)>> handler;
    };
    std::mutex mutex;
    std::list<Entry> entries;
};

NotificationCenter::NotificationCenter() : state_(std::make_shared<State>()) {}

void NotificationCenter::post(const std::string& name, std::any object) {
    std::vector<std::weak_ptr<const std::function<void(const Notification&)>>> handlers;
    {
        std::lock_guard guard(state_->mutex);
        for (const auto& entry : state_->entries)
            if (entry.name == name) handlers.push_back(entry.handler);
    }
    Notification notification{name, std::move(object)};
    // A handler whose observation ended in the meantime is skipped; one that runs is kept alive
    // until it returns, even if it ends its own observation.
    for (const auto& handler : handlers)
        if (const auto observing = handler.lock()) (*observing)(notification);
}

NotificationCenter::Observer NotificationCenter::observe(const std::string& name,
                                                         std::function<void(const Notification&)> handler) {
    auto shared = std::make_shared<const std::function<void(const Notification&)>>(std::move(handler));
    std::lock_guard guard(state_->mutex);
    auto place = state_->entries.insert(state_->entries.end(), {name, std::move(shared)});
    // The pointer is null, yet the deleter runs with the last copy, so testing this Observer for
    // null tells nothing.
    return {nullptr, [state = state_, place](void*) {
                // Declared before the guard, so destroyed after it: what a handler captured may
                // release other observers, which takes the same mutex.
                std::list<State::Entry> released; // the handler goes without the lock
                std::lock_guard guard(state->mutex);
                released.splice(released.end(), state->entries, place);
            }};
}

NotificationCenter::Observer NotificationCenter::observe(const std::string& name, Queue& queue,
                                                         std::function<void(const Notification&)> handler) {
    struct Observation {
        std::function<void(const Notification&)> handler; // on the queue
        Observer posts;
    };
    auto observation = std::make_shared<Observation>(std::move(handler));
    // Weak, since the observation owns `posts` and through it this handler: a strong pointer would
    // keep it alive forever. `queue` must outlive the observation.
    observation->posts = observe(name, [&queue, weak = std::weak_ptr(observation)](const Notification& notification) {
        queue.async([weak, notification] {
            if (const auto observation = weak.lock()) observation->handler(notification);
        });
    });
    return observation;
}

NotificationCenter& NotificationCenter::shared() {
    // Never destroyed, so that it can still be used while static objects are torn down.
    static auto* center = new NotificationCenter;
    return *center;
}

} // namespace platform
