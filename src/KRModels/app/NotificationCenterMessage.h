/*
 * Holds a message in two shapes with the same fields, one for the object database and one for the
 * rest of the application, and copies the first into the second.
 */
#pragma once
// Messages of the application's message centre.

#include "coding/Record.h"
#include "platform/Clock.h"
#include "platform/store/StoredClass.h"

#include <map>
#include <optional>
#include <string>

namespace kestovane {

/// A message as the object database keeps it.
struct NotificationCenterMessageEntity {
    std::optional<std::string> messageId;
    std::optional<std::int64_t> campaignId;
    std::optional<platform::Date> createdAt;
    std::optional<platform::Date> expiresAt;
    std::optional<bool> saveToInbox;
    // Empty is kept apart from false, here and in the copy: `getData` hands it on without choosing
    // a default.
    std::optional<bool> read;
    std::optional<double> priorityLevel;
    std::optional<std::string> title;
    std::optional<std::string> subtitle;
    std::optional<std::string> icon;
    std::optional<std::string> htmlString;
    std::optional<std::string> messageStyle;
    // Not optional, unlike its counterpart in `NotificationCenterMessageData`: no conditions means
    // an empty map.
    std::map<std::string, std::string> conditions;
    CODING_RECORD(NotificationCenterMessageEntity, messageId, campaignId, createdAt, expiresAt, saveToInbox, read,
                  priorityLevel, title, subtitle, icon, htmlString, messageStyle, conditions)
    STORED_CLASS(NotificationCenterMessageEntity, messageId)
};

/// The same for the rest of the application.
struct NotificationCenterMessageData {
    // Optional by type, but `getData` always fills it, so test for an empty text as well as for
    // nothing.
    std::optional<std::string> messageId;
    std::optional<std::int64_t> campaignId;
    std::optional<platform::Date> createdAt;
    std::optional<platform::Date> expiresAt;
    std::optional<bool> saveToInbox;
    std::optional<bool> read;
    std::optional<double> priorityLevel;
    std::optional<std::string> title;
    std::optional<std::string> subtitle;
    std::optional<std::string> icon;
    std::optional<std::string> htmlString;
    std::optional<std::string> messageStyle;
    // After `getData` this holds a map even when there are no conditions.
    std::optional<std::map<std::string, std::string>> conditions;

    /// A message without an identifier has an empty one.
    static NotificationCenterMessageData getData(const NotificationCenterMessageEntity& from) {
        // Filled by position, so the order must be that of the members above. Neighbours such as
        // `createdAt` and `expiresAt`, or `title` and `subtitle`, share a type: swapping them
        // would still compile.
        return {from.messageId.value_or(""),
                from.campaignId,
                from.createdAt,
                from.expiresAt,
                from.saveToInbox,
                from.read,
                from.priorityLevel,
                from.title,
                from.subtitle,
                from.icon,
                from.htmlString,
                from.messageStyle,
                from.conditions};
    }
};

} // namespace kestovane
