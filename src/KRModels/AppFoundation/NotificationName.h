#pragma once
// Posting and observing the names of Notification.h in the process's own notification centre.

#include "AsyncVanto/AsyncSequence.h"

namespace kestovane {

namespace Notification {

/// Observers on the posting thread have run when it returns. The object is the whole payload.
void post(const std::string& name, std::any object = {});

/// Calls `block` on the main queue until the returned observer is released.
[[nodiscard]] platform::NotificationCenter::Observer observe(const std::string& name,
                                                             std::function<void(const platform::Notification&)> block);

/// Calls `selector` on the posting thread until `remove` is called with the same name and observer, which must
/// happen before the observer is gone.
void observe(const std::string& name, const void* with, std::function<void(const platform::Notification&)> selector);
void remove(const std::string& name, const void* with);

} // namespace Notification

// MARK: events of the session and of the application

/// An element for each event from the call on. None ends by itself but the launch, after its first event.
using Events = AsyncStream<std::monostate>;

// Of the user's session; the system posts them in a centre of their own.
Events sessionDidBecomeActiveProducer(platform::NotificationCenter& workspace);
Events sessionDidResignActiveProducer(platform::NotificationCenter& workspace);
Events didWakeProducer(platform::NotificationCenter& workspace);
Events willSleepProducer(platform::NotificationCenter& workspace);
Events willPowerOffProducer(platform::NotificationCenter& workspace);

Events applicationDidFinishLaunchingProducer(platform::NotificationCenter&);
Events applicationDidBecomeActiveProducer(platform::NotificationCenter&);
Events vpnSettingsSynchronizedProducer(platform::NotificationCenter&);

} // namespace kestovane
