#pragma once
// Notifications within the process: a name, with one object that carries the payload.

#include "platform/Queue.h"

#include <any>

namespace platform {

struct Notification {
    std::string name;
    std::any object;
};

/// Thread-safe. Observers run on the posting thread, in the order they were added, before `post` returns;
/// or on the queue that they gave.
class NotificationCenter {
public:
    NotificationCenter();

    void post(const std::string& name, std::any object = {});

    /// Ends the observation when released. A handler that runs on another thread meanwhile may still end.
    using Observer = std::shared_ptr<void>;
    [[nodiscard]] Observer observe(const std::string& name, std::function<void(const Notification&)> handler);
    [[nodiscard]] Observer observe(const std::string& name, Queue& queue,
                                   std::function<void(const Notification&)> handler);

    /// The process's own centre.
    static NotificationCenter& shared();

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform
