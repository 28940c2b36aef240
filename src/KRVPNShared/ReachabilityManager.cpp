/*
 * Follows the machine's network path and announces each change of its status by a notification, a
 * log line and a call to the delegate. The path monitor calls `Listener::update` on the queue
 * given to the constructor; `update` drops repeats and `statusWasChanged` announces the rest.
 * `status` and the questions built on it read the current configuration instead, so they may be
 * ahead of the last announcement. Both ways classify a path with `statusOf`.
 */
#include "KRVPNShared/ReachabilityManager.h"

#include "AsyncVanto/Atomic.h"
#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/Notification.h"
#include "KRModels/AppFoundation/NotificationName.h"
#include "platform/network/PathMonitor.h"

#include <map>

namespace kestovane {

using platform::InterfaceType;
using platform::NetworkPath;

// Owns the monitor, whose callback refers back to it only weakly: a strong reference would be a
// cycle that keeps both alive.
struct ReachabilityManager::Listener {
    Atomic<std::weak_ptr<ReachabilityManagerDelegate>> delegate;
    std::optional<Status> last; // on the queue
    std::unique_ptr<platform::PathMonitor> monitor;

    // The order decides for mixed paths: cellular wins over everything else, and an interface of
    // type `other` makes the status unknown even beside Wi-Fi.
    static Status statusOf(const NetworkPath& path) {
        if (path.status != NetworkPath::Status::satisfied) return Status::notReachable;
        if (path.usesInterfaceType(InterfaceType::cellular)) return Status::cellular;
        const bool isOther = path.usesInterfaceType(InterfaceType::other);
        return isOther ? Status::unknown : Status::ethernetOrWiFi;
    }

    void update(const NetworkPath& path) {
        // `last` starts empty, so the first path is announced whatever it is. Wi-Fi, Wi-Fi,
        // cellular makes two announcements.
        if (Status status = statusOf(path); last != status) statusWasChanged(*(last = status));
    }

    void statusWasChanged(Status status) {
        struct Announcement {
            const char* notification;
            const char* text;
            void (ReachabilityManagerDelegate::*call)();
        };
        // Never destroyed: the network may change while the process ends.
        static const auto& announcements = *new std::map<Status, Announcement>{
            {Status::ethernetOrWiFi,
             {Notification::Network::networkConnectedToWifi, "Connected to wifi",
              &ReachabilityManagerDelegate::didConnectToWifi}},
            {Status::notReachable,
             {Notification::Network::networkGone, "Network gone", &ReachabilityManagerDelegate::didLoseNetwork}},
            {Status::cellular,
             {Notification::Network::networkConnectedToCellular, "Connected to cellular",
              &ReachabilityManagerDelegate::didConnectToCellular}},
            {Status::unknown,
             {nullptr, "Network status is unknown", &ReachabilityManagerDelegate::didGetUnknownStatus}},
        };
        // `at` throws for a status without an entry, so a new status needs one in the map.
        const Announcement& announcement = announcements.at(status);
        // An unknown status has no notification; the log and the delegate still get it.
        if (announcement.notification) Notification::post(announcement.notification);
        DiagLog::shared()->logInfo(std::string("[ReachabilityManager] ") + announcement.text, {},
                                   {"ReachabilityManager", "statusWasChanged(status:)"});
        // The lock keeps the delegate alive during the call, which runs on the queue. One that is
        // gone is skipped.
        if (auto existing = delegate.value().lock()) (*existing.*announcement.call)();
    }
};

ReachabilityManager::ReachabilityManager(platform::Queue& queue) : listener_(std::make_shared<Listener>()) {
    auto monitor = platform::PathMonitor::start(queue, [weak = std::weak_ptr(listener_)](const NetworkPath& path) {
        if (auto listener = weak.lock()) listener->update(path);
    });
    // Without a monitor nothing is ever announced, and `status` answers `notReachable`.
    if (monitor) listener_->monitor = std::move(*monitor);
}

ReachabilityManager::~ReachabilityManager() = default;

void ReachabilityManager::setDelegate(std::weak_ptr<ReachabilityManagerDelegate> delegate) {
    // Atomic, as the queue may read it at the same time. The new delegate is not told the present
    // status, only later changes.
    listener_->delegate.setValue(std::move(delegate));
}

ReachabilityManager::Status ReachabilityManager::status() const {
    auto configuration = platform::NetworkConfiguration::current();
    return configuration && listener_->monitor ? Listener::statusOf(configuration->path()) : Status::notReachable;
}

bool ReachabilityManager::isReachable() const {
    // Asked once, so that both comparisons judge the same moment. An unknown status counts as not
    // reachable.
    const Status now = status();
    return now == Status::ethernetOrWiFi || now == Status::cellular;
}
bool ReachabilityManager::isReachableOnEthernetOrWiFi() const { return status() == Status::ethernetOrWiFi; }
bool ReachabilityManager::isReachableOnCellular() const { return status() == Status::cellular; }

} // namespace kestovane
