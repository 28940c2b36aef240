#pragma once
// Links that lead to a place in the application, or to one of our web pages, by the path of their URL. Scheme and host
// don't count, nor does anything but the whole path.

#include "coding/Enum.h"

namespace kestovane {

class AppLink {
public:
    static constexpr const char* host = "app"; // in the application's own URLs

    // By their paths. The antivirus, to `AVExternalStorage`, is part of the direct flavour only.
    CODING_NESTED_ENUM(Destination, std::string_view, (loginCode, "/login-code"), (valLorin, "/features/vallo-rin-ul"),
                       (killSwitch, "/features/kill-switch-ul"), (tarnwell, "/features/dovrenhalde-ul"),
                       (features, "/features-ul"), (servers, "/locations-ul"),
                       (referralsAccount, "/account/referrals-ul"), (referralsHome, "/home/referrals-ul"),
                       (referAFriend, "/refer-a-friend-ul"), (alert, "/alert/email-ul"), (search, "/search-ul"),
                       (autoConnect, "/blog/wifi-vpn-ul"), (vpn, "/vpn-ul"), (orvIdPhone, "/orvanta-id-ul"),
                       (orvIdEmail, "/orvanta-id-ul/email"), (orvIdPersona, "/orvanta-id-ul/persona"),
                       (messageProtection, "/message-protection-ul"), (dedicatedIp, "/dedicated-ip-ul"),
                       (notifications, "/notifications-ul"), (protocolSelection, "/protocol-ul"),
                       (appSettings, "/settings/app-ul"), (createAccount, "/create_account"), (login, "/login"),
                       (home, "/home"), (antivirus, "/antivirus-ul"), (AVExtraTools, "/antivirus/extratools-ul"),
                       (AVManualScans, "/antivirus/manualscans-ul"), (AVSettings, "/antivirus/settings-ul"),
                       (AVRealtimeProtection, "/antivirus/rtp-ul"), (AVQuarantine, "/antivirus/quarantine-ul"),
                       (AVScheduledScans, "/antivirus/scheduledscans-ul"), (AVExclusions, "/antivirus/exclusions-ul"),
                       (AVExternalStorage, "/antivirus/externalstorage-ul"), (webDedicatedIp, "/lt/dedicated-ip"),
                       (webOrvantaId, "/lt/orvanta-id"), (webLumedra, "/lt/lumedra"), (webAntivirus, "/lt/antivirus"),
                       (webReferrals, "/lt/referrals"), (webAlert, "/lt/alert"),
                       (webAlertCreditCard, "/lt/alert/credit-card"), (webAlertEmail, "/lt/alert/email"),
                       (webAlertId, "/lt/alert/id"))
    using enum Destination;

    AppLink(Destination destination, std::string code = {}) : destination(destination), code(std::move(code)) {}
    static std::optional<AppLink> parse(std::string_view url);

    Destination destination;
    std::string code; // of `loginCode`: what the user logs in with

    /// A relative one: the path. A login code does not stand in it.
    std::string url() const;

    friend bool operator==(const AppLink&, const AppLink&) = default;
};

/// Only the web pages.
CODING_ENUM(WebLink, std::string_view, (webDedicatedIp, "/lt/dedicated-ip"), (webOrvantaId, "/lt/orvanta-id"),
            (webLumedra, "/lt/lumedra"), (webAntivirus, "/lt/antivirus"), (webReferrals, "/lt/referrals"),
            (webAlert, "/lt/alert"), (webAlertCreditCard, "/lt/alert/credit-card"), (webAlertEmail, "/lt/alert/email"),
            (webAlertId, "/lt/alert/id"))
inline constexpr const char* webPathComponent = "lt"; // where they all are
std::optional<WebLink> webLink(std::string_view url);

} // namespace kestovane
