/*
 * Splits the reaction to a blocked website between two interfaces: one takes the domain and its
 * category, the other a finished title, body and user info. The handler knows the sender only by
 * its interface, so another one can be passed in at construction. Both implementations here have
 * empty bodies.
 */
#pragma once

#include "KRVPNShared/TunnelPreferences.h"

namespace kestovane {

/// Would tell the user of a blocked website.
class WebsiteBlockedNotificationSenderProtocol {
public:
    // Virtual, so that deleting an implementation through a pointer to this interface runs the
    // destructor of its own class.
    virtual ~WebsiteBlockedNotificationSenderProtocol() = default;
    virtual void sendNotification(const std::string& title, const std::string& body,
                                  const platform::PropertyMap& userInfo) = 0;
};

class WebsiteBlockedNotificationSender final : public WebsiteBlockedNotificationSenderProtocol {
public:
    struct UserInfoKey {
        static constexpr const char* categorySlug = "category_slug";
    };
    /// Does nothing: the log line of whoever blocked the website is all there is.
    void sendNotification(const std::string&, const std::string&, const platform::PropertyMap&) override {}
};

class WebsiteBlockedHandlerProtocol {
public:
    virtual ~WebsiteBlockedHandlerProtocol() = default;
    virtual void handleWebsiteBlocked(const std::string& domain, std::uint64_t category) = 0;
};

class WebsiteBlockedHandler final : public WebsiteBlockedHandlerProtocol {
public:
    // Takes its arguments by value and moves them into the members. Sender and preferences are
    // co-owned from then on, and live at least as long as the handler.
    WebsiteBlockedHandler(std::shared_ptr<WebsiteBlockedNotificationSenderProtocol> notificationSender,
                          UserDefaults userDefaults, std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences)
        : notificationSender_(std::move(notificationSender)), userDefaults_(std::move(userDefaults)),
          tunnelPreferences_(std::move(tunnelPreferences)) {}

    /// Does nothing yet; called on any thread.
    void handleWebsiteBlocked(const std::string&, std::uint64_t) override {}

private:
    std::shared_ptr<WebsiteBlockedNotificationSenderProtocol> notificationSender_;
    UserDefaults userDefaults_;
    std::shared_ptr<TunnelPreferencesProtocol> tunnelPreferences_;
};

} // namespace kestovane
