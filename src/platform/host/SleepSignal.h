#pragma once

#include "platform/Descriptor.h"
#include "platform/Queue.h"
#include "platform/host/SystemBus.h"

#include <functional>
#include <memory>

namespace platform::host {

/// Hears from the login manager when the machine goes to sleep and wakes up. The machine waits with its sleep until the
/// handler lets it, for the few seconds that the login manager grants.
class SleepSignal {
public:
    /// `goingToSleep` gets a closure to call when all is ready. Both run on a queue of the signal's own. Null on a
    /// machine without a login manager.
    static std::unique_ptr<SleepSignal> start(std::function<void(Closure ready)> goingToSleep, Closure awake);
    ~SleepSignal();

private:
    SleepSignal() = default;
    void delaySleep();
    void process();
    void changed(bool isGoingToSleep);

    std::function<void(Closure)> goingToSleep_;
    Closure awake_;
    // On the queue.
    SystemBus bus_;
    std::shared_ptr<Descriptor> delay_; // the machine sleeps once it is closed

    Queue queue_{"sleep signal"};
    Source messages_;
};

} // namespace platform::host
