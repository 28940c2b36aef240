#pragma once
// One analytics event, under the parameter names of the measurement protocol. All values are texts that the sender has
// formatted. Filled in by name; only the device's and the application's data are always there:
//
//     GoogleAnalyticsParameters event{.deviceId = id, .appLanguage = "en", .appVersion = "5.1", .osVersion = "14.4"};
//     event.category = "vpn";

#include "coding/Record.h"
#include "platform/Error.h"

#include <map>
#include <optional>
#include <string>

namespace kestovane {

// In the order in which they are written. "cd" and a number is a custom dimension.
#define ANALYTICS_FIELDS                                                                                               \
    (eventId, "eventId"), (type, "t"), (deviceId, "cid"), (remoteUserId, "uid"), (userInfoCountryId, "geoid"),         \
        (category, "ec"), (action, "ea"), (label, "el"), (value, "ev"), (application, "cs"), (campaign, "cm"),         \
        (customDimensionRemoteUserId, "cd1"), (appLanguage, "cd2"), (appVersion, "cd3"), (osVersion, "cd4"),           \
        (customDimensionDeviceId, "cd5"), (isp, "cd6"), (abTests, "cd7"), (userCountry, "cd9"), (timestamp, "cd11"),   \
        (vpnHostname, "cd13"), (vpnIpAddress, "cd14"), (vpnProtocol, "cd15"), (killSwitch, "cd16"),                    \
        (valLorin, "cd18"), (quickConnect, "cd19"), (autoconnect, "cd21"), (trustedWifi, "cd38"),                      \
        (platform, "platform"), (version, "v"), (gaIdentifier, "tid"), (daysAfterSignup, "cd10"), (oltremark, "cd17"), \
        (quickConnectPreferences, "cd20"), (autoConnectPreferences, "cd22"), (protocolPreferences, "cd28"),            \
        (transferredData, "cd29"), (notifications, "cd31"), (darkMode, "cd32"), (referFriendCopyLink, "cd34"),         \
        (city, "cd12"), (help, "cd40"), (iconLocation, "cd53"), (restrictedMode, "cd54"), (isJailbroken, "cd55"),      \
        (rotatingIp, "cd57"), (rotatingIpRange, "cd93"), (multiIp, "cd94"), (multiIpRange, "cd95"),                    \
        (antivirusRealtimeProtection, "cd46"), (antivirusScheduledScan, "cd47"), (exitHostname, "cd60"),               \
        (dynamicMultihop, "cd65"), (webcamProtection, "cd66"), (currentHostAddress, "cd67"), (invisibleOnLan, "cd73"), \
        (maliciousNetwork, "cd74"), (dedicatedIP, "cd69"), (anonymousDedicatedIP, "cd70"), (ransomware, "cd78"),       \
        (tarnwell, "cd25"), (timezone, "cd86"), (phoneRegion, "cd89"), (isWebContentBlockerEnabled, "cd90"),           \
        (storeRegion, "cd92"), (appSection, "cd83"), (isMessageProtectionEnabled, "cd97"),                             \
        (mobileBrowserExtension, "cd99")

struct GoogleAnalyticsParameters {
    using Text = std::optional<std::string>;

    std::string deviceId;
    std::string appLanguage, appVersion, osVersion;

    Text userInfoCountryId, remoteUserId;
    Text category, action, label, value;

    // The state of the application at that moment.
    Text customDimensionRemoteUserId, customDimensionDeviceId, timestamp, isp, abTests, userCountry;
    Text vpnHostname, vpnIpAddress, vpnProtocol, quickConnect, autoconnect, killSwitch, valLorin, trustedWifi;
    Text daysAfterSignup, oltremark, quickConnectPreferences, autoConnectPreferences, protocolPreferences;
    Text transferredData, notifications, darkMode, city, referFriendCopyLink, help, iconLocation, restrictedMode;
    Text isJailbroken, rotatingIp, rotatingIpRange, multiIp, multiIpRange;
    Text antivirusRealtimeProtection, antivirusScheduledScan, exitHostname, dynamicMultihop, webcamProtection;
    Text currentHostAddress, invisibleOnLan, maliciousNetwork, dedicatedIP, anonymousDedicatedIP, ransomware;
    Text tarnwell, timezone, phoneRegion, isWebContentBlockerEnabled, storeRegion, appSection;
    Text isMessageProtectionEnabled, mobileBrowserExtension;

    std::string eventId = newEventId();

    // The same in every event of this build; not to be changed, and never read from JSON.
    std::string type = "event";
    std::string application = "App";
    std::string campaign = "macos";
    std::string version = "1";
    std::string gaIdentifier = trackingIdentifier();
    std::string platform = platformName();

    CODING_RECORD_KEYS(GoogleAnalyticsParameters, ANALYTICS_FIELDS)
    static constexpr std::string_view codingDefaults[] = {"t", "cs", "cm", "v", "tid", "platform"};
    static ::platform::Result<> codingUpgrade(coding::Json&, const coding::Path&);

    /// By the names on the wire, all but the event's identifier; absent values are listed too.
    std::map<std::string, std::optional<std::string>> makeDictionary() const;
    /// The custom dimensions by the names of their fields, "" for the absent ones.
    std::map<std::string, std::string> makeReadableDictionary() const;

private:
    static std::string newEventId();
    static const std::string& trackingIdentifier();
    static const std::string& platformName();

#define ANALYTICS_FIELD_NAME(context, pair) ANALYTICS_FIRST pair,
#define ANALYTICS_FIRST(name, key) #name
    static constexpr std::string_view fieldNames[] = {CODING_FOR_EACH(ANALYTICS_FIELD_NAME, , ANALYTICS_FIELDS)};
};

#undef ANALYTICS_FIELDS
#undef ANALYTICS_FIELD_NAME
#undef ANALYTICS_FIRST

} // namespace kestovane
