/*
 * Turns a notification center's callbacks into a stream, whose producer is the observation itself,
 * released with the stream's last copy.
 */
#include "AsyncVanto/AsyncSequence.h"

namespace kestovane::Notification {

AsyncStream<platform::Notification> stream(const std::string& name, platform::NotificationCenter& notificationCenter) {
    return AsyncStream<platform::Notification>([&](auto buffer) {
        return notificationCenter.observe(
            name, [=](const platform::Notification& notification) { buffer->tryPut(notification); });
    });
}

} // namespace kestovane::Notification
