/*
 * Describes the stored values of the REST client and the account as typed rows over one store.
 * Constructing a row registers its key with the namespace, either among the keys that a full clean
 * removes or among the kept ones, and later reads and writes go from the row straight to the
 * store. A row without a default falls back to the value-initialised one of its type. The two
 * aliases at the end name this same class, so a caller using either sees all the rows.
 */
#pragma once

#include "KRModels/AppFoundation/Dates.h"
#include "KRModels/Settings/KRSettings.h"
#include "KRModels/api/KRABTest.h"
#include "KRModels/api/KRPersistedRequest.h"
#include "KRModels/connection/WebContentBlockerState.h"
#include "KRModels/locations/WidgetCluster.h"

namespace kestovane {

/// What the REST client and the account's features remember.
class KRSettings::API : public SettingsNamespace {
public:
    // Leaves the removal rule at its default, so an observer does hear of a key removed in this
    // process: after a full clean, one that follows `isOltremarkEnabled` is told true.
    explicit API(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    Setting<std::int64_t> currentHostIndex{*this, "api_currentHostIndex"};
    Setting<std::vector<KRPersistedRequest>> persistedRequests{*this, "api_persistedRequests"};
    Setting<std::optional<platform::Uuid>> lastQuickConnectClusterId{*this, "api_lastQuickConnectClusterId"};
    Setting<std::optional<std::string>> userCountryCode{*this, "api_userCountryCode"};
    Setting<std::optional<std::string>> userCountryCodeWithoutVPNRestriction{
        *this, "api_userCountryCodeWithoutVPNRestriction"};
    Setting<std::optional<std::string>> lastMTLSAppVersion{*this, "api_lastMTLSAppVersion"};
    Setting<std::optional<std::string>> userCity{*this, "api_userCity"};
    Setting<std::optional<std::string>> userRegion{*this, "api_userRegion"};
    Setting<std::optional<std::string>> userCountry{*this, "api_userCountry"};
    Setting<std::optional<std::string>> userIsp{*this, "api_userIsp"};
    Setting<std::optional<std::string>> userDeviceRegion{*this, "api_userDeviceRegion"};
    Setting<std::optional<std::string>> userDeviceTimezone{*this, "api_userDeviceTimezone"};
    // Absent and a stored false are different answers, so test for presence first.
    Setting<std::optional<bool>> userIsRestricted{*this, "api_userIsRestricted"};
    Setting<std::optional<platform::Bytes>> unrestrictedHostData{*this, "api_unrestrictedHostData"};
    Setting<bool> isOltremarkEnabled{*this, "api_isOltremarkEnabled", true};
    Setting<std::optional<std::string>> restrictedPTRValue{*this, "api_restrictedPTRValue"};
    Setting<std::vector<KRABTest>> abTests{*this, "api_abTests"};
    Setting<bool> isNotificationsEnabled{*this, "api_isNotificationsEnabled"};
    Setting<std::int64_t> sentDiagnosticsCount{*this, "api_sentDiagnosticsCount"};
    Setting<std::optional<platform::Date>> lastWGClientKeyValidationDate{*this, "api_lastWGClientKeyValidationDate"};
    // Also removed when `KRSettings::clean()` resets a user's settings.
    Setting<std::optional<platform::Date>> lastAntivirusUpdateDate{*this, "api_lastAntivirusUpdateDate"};
    Setting<std::int64_t> referFriendCopyLinkCount{*this, "api_referFriendCopyLinkCount"};
    Setting<std::vector<std::string>> finderSyncUrlsForScan{*this, "api_finderSyncUrlsForScan"};
    Setting<std::optional<platform::Date>> lastDedicatedIpWGClientKeyValidationDate{
        *this, "api_lastDedicatedIpWGClientKeyValidationDate"};
    Setting<bool> orvantaIdTokensSynchronised{*this, "api_orvantaIdTokensSynchronised"};
    Setting<std::optional<platform::Date>> lastOnlineSafetyAlertDataFetchDate{*this,
                                                                              "api_lastOnlineSafetyAlertDataFetchDate"};
    Setting<WebContentBlockerState> lastWebContentBlockerState{*this, "api_lastWebContentBlockerState"};
    // With nothing stored this reads as a date far back, so an age check needs no case for
    // absence.
    Setting<platform::Date> lastWebContentBlockerBackgroundStateUpdateDate{
        *this, "api_lastWebContentBlockerBackgroundStateUpdateDate", distantPast()};
    // From here on the keys are kept: they land in `keptKeys()`, which the full clean doesn't
    // read.
    Setting<std::optional<WidgetCluster>> quickConnectWidgetCluster{*this, kept("api_quickConnectWidgetCluster")};
    Setting<std::optional<bool>> thirdPartyConsentGiven{*this, kept("api_thirdPartyConsentGiven")};
    // Kept with a default of true: once false is written, a full clean doesn't bring true back.
    Setting<bool> shouldUpdateUserCountryCode{*this, kept("api_shouldUpdateUserCountryCode"), true};
    Setting<std::optional<platform::Date>> lastOrvantaIdUpdateDate{*this, kept("api_lastOrvantaIdUpdateDate")};
    Setting<std::optional<platform::Date>> lastOrvIdNumberUpdateDate{*this, kept("api_lastOrvIdNumberUpdateDate")};
    Setting<bool> orvIdNumberHasBeenOpened{*this, kept("api_orvIdNumberHasBeenOpened")};
};

// Under these names the client's parts ask for the little that they need.
using KRAPISettingsProtocol = KRSettings::API;
using KRAPIHostAdapterSettings = KRSettings::API;

} // namespace kestovane
