/*
 * Defines the shared promise errors and turns the next matching notification into a promise.
 */
#include "KRModels/AppFoundation/PromiseHelpers.h"

namespace kestovane {

const platform::Error PromiseError::timeout{"timeout"};
const platform::Error PromiseError::invalidResult{"invalid result"};

platform::Promise<platform::Notification>
Notification::observe(platform::NotificationCenter& center, const std::string& once,
                      std::function<bool(const platform::Notification&)> object) {
    platform::Promise<platform::Notification> next;
    auto observer = std::make_shared<platform::NotificationCenter::Observer>(
        center.observe(once, [next, object = std::move(object)](const platform::Notification& notification) {
            if (!object || object(notification)) next.resolve(notification);
        }));
    // This callback shares ownership of the observer, which keeps the observation going after the
    // function returns; settling the promise then releases it.
    next.then([observer](const auto&) { observer->reset(); });
    return next;
}

} // namespace kestovane
