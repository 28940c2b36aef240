#pragma once
// What the tunnel tells the product's other programs: that something changed. The change itself stands in the session
// information.

#include "platform/store/SharedNotifications.h"

#include <string>

namespace kestovane {

/// A subscription. Only `unsubscribe` ends it, not the end of the token.
class CFNotificationToken {
public:
    CFNotificationToken(std::string name, std::shared_ptr<void> observation)
        : name_(std::move(name)), subscription_(std::make_shared<Subscription>(std::move(observation))) {
        subscription_->self = subscription_;
    }
    const std::string& name() const { return name_; }
    void unsubscribe() const {
        subscription_->observation.reset();
        subscription_->self.reset();
    }
    friend bool operator==(const CFNotificationToken& a, const CFNotificationToken& b) {
        return a.subscription_ == b.subscription_;
    }

private:
    struct Subscription {
        std::shared_ptr<void> observation;
        std::shared_ptr<Subscription> self; // keeps it without its tokens
    };
    std::string name_;
    std::shared_ptr<Subscription> subscription_;
};

struct DarwinNotification {
    std::string name;
    void post() const { platform::store::postShared(name); }
    /// `callBack` runs on a queue of the system's.
    [[nodiscard]] CFNotificationToken subscribe(std::function<void()> callBack) const {
        return {name, platform::store::observeShared(name, std::move(callBack))};
    }
};

namespace DarwinNotifications {
inline const DarwinNotification vpnGotResumed{"com.kestovane.vpn_got_resumed"};
inline const DarwinNotification vpnPausedForTrustedNetwork{"com.kestovane.vpn_paused_for_trusted_network"};
inline const DarwinNotification webContentBlockerIPv6Detected{"com.kestovane.wcb_ipv6_detected"};
inline const DarwinNotification tunnelServerIpsChanged{"com.kestovane.tunnel_server_ips_changed"};
inline const DarwinNotification tunnelInterfaceChanged{"com.kestovane.tunnel_interface_changed"};
} // namespace DarwinNotifications

} // namespace kestovane
