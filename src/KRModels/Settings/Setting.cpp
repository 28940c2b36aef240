/*
 * Writes settings and follows their changes. A failed write ends in the log, and a missing store
 * is passed over silently. A change carries no value with it: it posts a look to the main queue,
 * which reads the store then.
 */
#include "KRModels/Settings/Setting.h"

#include "KRLog/DiagLog.h"
#include "platform/Queue.h"

namespace kestovane {

void writeSettings(const UserDefaults& userDefaults, const platform::store::Preferences::Values& values) {
    if (!userDefaults) return;
    if (auto done = userDefaults->set(values); !done) logLostSetting(done.error());
}

void logLostSetting(const platform::Error& reason) {
    DiagLog::shared()->logTunnelEvent("Failed to keep a setting", DiagLogFlag::error, reason);
}

std::shared_ptr<void> followSetting(const UserDefaults& userDefaults, const std::string& key,
                                    std::function<void(const std::function<bool()>& isHeard)> look) {
    struct Observation {
        std::function<void(const std::function<bool()>&)> look; // on the main queue
        std::shared_ptr<void> changes;
    };
    auto observation = std::make_shared<Observation>(std::move(look));
    const auto post = [weak = std::weak_ptr(observation)] {
        platform::Queue::main().async([weak] {
            // Once the handle is gone, nobody else has the observation.
            if (auto observation = weak.lock()) observation->look([&] { return observation.use_count() > 1; });
        });
    };
    // Watching starts before the first look is posted, so a change in between isn't missed. The
    // callback holds the observation weakly, since the observation owns the watch and would
    // otherwise keep itself alive.
    if (userDefaults) observation->changes = userDefaults->observe(key, [post](const auto&) { post(); });
    post();
    return observation;
}

} // namespace kestovane
