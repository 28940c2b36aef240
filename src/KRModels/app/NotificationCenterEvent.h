#pragma once
// What happens to the messages of the application's message centre.

#include "coding/Enum.h"
#include "platform/store/StoredClass.h"

namespace kestovane {

CODING_ENUM_NAMES(NotificationCenterEventType, trackInAppOpen, trackInAppClick, trackInAppDelivery, trackInAppClose)

/// An event as the object database keeps it until it is reported.
struct NotificationCenterEventEntity {
    platform::Uuid id;
    std::optional<std::string> eventTypeRaw; // of `NotificationCenterEventType`
    std::string messageId;
    std::optional<std::string> deviceId;
    std::optional<std::string> platform;
    std::optional<std::string> appPackageName;
    std::optional<std::int64_t> createdAt;
    std::optional<std::string> clickedUrl;
    std::int64_t retryCount = 0;
    CODING_RECORD(NotificationCenterEventEntity, id, eventTypeRaw, messageId, deviceId, platform, appPackageName,
                  createdAt, clickedUrl, retryCount)
    STORED_CLASS(NotificationCenterEventEntity, id)

    /// Nothing when the text is none of the types.
    std::optional<NotificationCenterEventType> eventType() const {
        return eventTypeRaw ? coding::fromRaw<NotificationCenterEventType>(*eventTypeRaw) : std::nullopt;
    }
    void setEventType(std::optional<NotificationCenterEventType> type) {
        eventTypeRaw = type ? std::optional<std::string>(coding::rawValue(*type)) : std::nullopt;
    }
};

/// The same for the rest of the application.
struct NotificationCenterEventData {
    platform::Uuid id;
    std::optional<NotificationCenterEventType> eventType;
    std::string messageId;
    std::optional<std::string> deviceId;
    std::optional<std::string> platform;
    std::optional<std::string> appPackageName;
    std::optional<std::int64_t> createdAt;
    std::optional<std::string> clickedUrl;

    static NotificationCenterEventData getData(const NotificationCenterEventEntity& from) {
        return {from.id,       from.eventType(),    from.messageId, from.deviceId,
                from.platform, from.appPackageName, from.createdAt, from.clickedUrl};
    }
};

} // namespace kestovane
