// Every record that travels or is stored as JSON: its text comes back as it was, and only the listed keys may be
// missing. To cover a new record, add a row.

#include "KRModels/AppFoundation/ConnectivityTestResult.h"
#include "KRModels/AppFoundation/KRSemanticVersion.h"
#include "KRModels/AppFoundation/ManualConnectionData.h"
#include "KRModels/AppFoundation/NetworkProfile.h"
#include "KRModels/AppFoundation/UserDiagnostics.h"
#include "KRModels/api/KRAPIAlert.h"
#include "KRModels/api/KRAPIOnboardingProduct.h"
#include "KRModels/api/KRPersistedRequest.h"
#include "KRModels/connection/AutomaticProtocol.h"
#include "KRModels/connection/DisconnectRecords.h"
#include "KRModels/connection/IPChangeEvent.h"
#include "KRModels/connection/KeychainReferences.h"
#include "KRModels/connection/PauseVpnSettings.h"
#include "KRModels/connection/TunnelTransferredData.h"
#include "KRModels/connection/VPNStatsModels.h"
#include "KRModels/connection/VpnSessionInfo.h"
#include "KRModels/connection/WebContentBlockerDeviceConfig.h"
#include "KRModels/features/AppMetadata.h"
#include "KRModels/features/VpnTunnelPersistentAnalyticsEvent.h"
#include "KRModels/features/WiFiNetwork.h"
#include "KRModels/locations/ClusterListSortOption.h"
#include "KRModels/locations/ClusterSelection.h"
#include "KRModels/locations/KRAPICluster.h"
#include "KRModels/locations/KRCluster.h"
#include "KRModels/locations/LocationSelectionConfig.h"
#include "KRModels/locations/PreferredLocation.h"
#include "KRModels/locations/WidgetCluster.h"
#include "KRVPNShared/TokensMessage.h"
#include "coding/Json.h"

#include <gtest/gtest.h>
#include <set>

using namespace kestovane;

namespace {

// Reads a record from its text and writes it anew. Each instantiation has the same signature, so
// records of unrelated types can stand in one table as plain function pointers. The output comes
// from the record and not from the parsed JSON, which is what makes a forgotten field visible: it
// is missing from the result although it was in the input.
template <class Record>
platform::Result<std::string> again(const std::string& text) {
    auto record = coding::fromJson<Record>(text);
    // The error has to be passed on by hand because the two results hold different types.
    if (!record) return platform::fail(record.error());
    return coding::toJson(*record);
}

// Each text must be written just as the record writes it, with the same key order, no spaces and
// the same number format, as it is compared letter for letter. Types with alternatives, such as
// AppMetadata and ClusterSelection::Storable, have a row for each alternative shown, since one
// text can hold one at a time. Some values sit at the edge on purpose: 18446744073709551615 is the
// largest unsigned 64-bit number and does not survive a detour through double,
// 1969-12-31T23:59:59Z lies one second before the Unix epoch, and 2024-02-29 is a leap day.
const struct {
    platform::Result<std::string> (*again)(const std::string&);
    // Should contain all the keys the record can write, the optional ones too. The loop below
    // takes its keys from here, so a key that is absent from the text is not tried at all.
    std::string text;
    // Names keys of the outermost object only. For these, leaving the key out and setting it to
    // null must both be accepted; for the rest of the keys in the text both must be refused. An
    // entry that does not occur in the text has no effect, because the set is only asked about
    // keys found there. Optional does not mean that the record stores nothing: "analytics" of
    // KRABTest may be missing because it then counts as true.
    std::set<std::string> optionalKeys;
} records[] = {
    {again<AutomaticProtocol>,
     R"({"vpnProtocol":"WireGuard®","transportLayer":"udp","port":{"port":51820,"isObfuscated":false},)"
     R"("connectionAttempt":2})",
     {}},
    {again<DARESettings>,
     R"({"dynamicIpUnit":"country-randomizer","multihopUnit":"de-fra"})",
     {"dynamicIpUnit", "multihopUnit"}},
    {again<VPNServerData>,
     R"({"locationId":"0F3C5A6E-0000-4000-8000-00000000000A","serverAddress":"a.example",)"
     R"("restrictedServerAddress":"b.example","pubKey":"k","remoteIdentifier":"r","type":"dedicated_ip",)"
     R"("vpnProtocol":"IKEv2","ipsAddress":["192.0.2.1","192.0.2.2"],"fastestIp":"192.0.2.2","countryCode":"DE",)"
     R"("locationName":"Berlin","multihopTransitlocationId":"t",)"
     R"("skyvaLineExitLocationId":"0F3C5A6E-0000-4000-8000-00000000000B"})",
     {"locationId", "restrictedServerAddress", "pubKey", "remoteIdentifier", "type", "vpnProtocol", "fastestIp",
      "countryCode", "locationName", "multihopTransitlocationId", "skyvaLineExitLocationId"}},
    {again<VPNNoNetCheckRecord>,
     R"({"timestamp":100.5,"results":[{"destination":"kestovaneApi","packetLossPct":50,"latencyMs":7},)"
     R"({"destination":"google","packetLossPct":100}],"burstCounter":1})",
     {}},
    {again<TunnelTransferredData>,
     R"({"rxData":1,"txData":2,"txArchivedData":3,"rxArchivedData":4,"initialInterfaceTransferredData":)"
     R"({"rxData":5,"txData":6,"txArchivedData":0,"rxArchivedData":0}})",
     {"initialInterfaceTransferredData"}},
    {again<PasswordRefRequest>, R"({"password":"p"})", {}},
    {again<PasswordRefResponse>, R"({"passwordRef":""})", {"passwordRef"}},
    {again<WebContentBlockerAccountRefRequest>, R"({"username":"u","password":"p"})", {}},
    {again<WebContentBlockerAccountRefResponse>, R"({"accountRef":"AP8="})", {"accountRef"}},
    {again<TokensMessage>,
     R"({"tokens":{"token":"AP8=","renewToken":"","createDate":1},"cryptKey":"AQ==","logout":false})",
     {"cryptKey"}},
    {again<UnintentionalDisconnectListenerRecord>,
     R"({"kind":"didBecomeActive","timestamp":12.5,"vpnStatus":"disconnected"})",
     {}},
    {again<IntentionalDisconnectRecord>, R"({"date":1,"source":"widget"})", {"source"}},
    {again<ManualConnectionData>,
     R"({"title":"","userNameKeychainKey":"u","passwordKeychainKey":"p","port":4500,"address":"a",)"
     R"("manualConnectionProtocol":"openVpnTCP"})",
     {}},
    {again<NetworkProfileDescription>, R"({"name":"HomeNet","type":"wifi"})", {"name"}},
    {again<ConnectivityTestResult>,
     R"({"deviceId":"d","appVersion":"5","location":"l","protocol":"p","krVpnProtocol":"Tellun","hasConnected":true,)"
     R"("errorMessage":"e","httpResponseCode":200,"pingSuccess":false,"latency":0,"testStatus":true,)"
     R"("testStartTime":"t"})",
     {"errorMessage", "httpResponseCode", "latency"}},
    {again<KRSemanticVersion>, R"({"major":1,"minor":2,"patch":3,"build":0,"prerelease":[],"metadata":""})", {}},
    {again<DiagnosticsInfo>, R"({"customDimensions":{"a":"b"},"metadata":{"tag":"other"}})", {}},
    {again<VpnTunnelPersistentAnalyticsEvent>, R"({"timestamp":1.5,"type":4,"value":"v"})", {"value"}},
    {again<AppMetadata>, R"({"name":"n","path":"p","signingId":{"identified":{"_0":"X"}}})", {}},
    {again<AppMetadata>, R"({"name":"n","path":"p","signingId":{"noId":{}}})", {}},
    {again<WiFiNetwork>, R"({"name":"n","type":2})", {}},
    {again<VPNStatsPauseModel>, R"({"eventCount":1,"totalDuration":2.5,"lastTimestamp":3})", {}},
    {again<VPNStatsReconnectModel>, R"({"eventCount":2,"lastTimestamp":3})", {"lastTimestamp"}},
    {again<VPNStatsNoNetworkModel>,
     R"({"noNetEventCount":1,"successfullPingEventCount":2,"totalDuration":3.5,"checkPacketLossPct":50})",
     {"checkPacketLossPct"}},
    {again<IPChangeEvent>, R"({"id":"1","hostName":"a.example","changedFrom":"","date":-1.5})", {}},
    {again<PauseVpnSettings>, R"({"pauseTimeInSeconds":18446744073709551615})", {}},
    {again<WebContentBlockerDeviceConfig>,
     R"({"id":"1","userId":"u","deviceId":"d","protection":true,"enabled":false,"categories":[{"id":"2","name":"Spam",)"
     R"("bitwiseFlag":4,"rules":[{"value":"a.example","type":"domain"}],"slug":"spam","type":"default"}],)"
     R"("state":"active"})",
     {"userId", "deviceId", "state"}},
    {again<KRABTest>, R"({"test":"test_12","variant":"b","analytics":false})", {"analytics"}},
    {again<ClusterListSortOption>, R"({"field":"byLoad","direction":"descending"})", {}},
    {again<ClusterSelection::Storable>, R"({"country":"de"})", {}},
    {again<ClusterSelection::Storable>, R"({"cluster":"0F3C5A6E-0000-4000-8000-00000000000A"})", {}},
    {again<ClusterSelection::Storable>, R"({"optimal":"neigbourCountry"})", {}},
    {again<ClusterSelection::Storable>, R"({"region":""})", {}},
    {again<KRCluster::UnrestrictedDetails>,
     R"({"id":"0F3C5A6E-0000-4000-8000-00000000000A","entryIPValue":"U2FsdA=="})",
     {}},
    {again<LocationSelectionConfig>, R"({"id":"EU","type":{"region":true}})", {}},
    {again<PreferredLocation>, R"({"id":"EU","hostname":"a.example","type":{"header":14}})", {}},
    {again<WidgetCluster>,
     R"({"id":"0F3C5A6E-0000-4000-8000-00000000000A","countryCode":"DE","countryName":"Germany","city":"Berlin",)"
     R"("localizedName":"Germany - Berlin","countryHasSingleLocation":false,"type":"double","exitWidgetCluster":)"
     R"({"id":"0F3C5A6E-0000-4000-8000-00000000000B","countryCode":"CH","countryName":"Switzerland","city":"Bern",)"
     R"("localizedName":"Switzerland","countryHasSingleLocation":true,"type":"exit"},"dedicatedServerIP":"192.0.2.1"})",
     {"exitWidgetCluster", "dedicatedServerIP"}},
    {again<MtuABTestConfig>, R"({"wireguard_mtu":1,"open_vpn_mtu":2})", {}},
    {again<AppRatingABTestConfig>, R"({"skipGatePrompt":true,"gatePromptStarCount":3,"skipCoreDelay":false})", {}},
    {again<LanguageRemovalABTestConfig>, R"({"languages":["de"]})", {"languages"}},
    {again<DedicatedIpPromoCardABTestConfig>, R"({"region":"DE","placements":["home","recommended"]})", {"region"}},
    {again<ReviewPromptABTestConfig>,
     R"({"region":"DE","promptType":"prompt_fullScreen","triggerEvent":"app_open","triggerEventCount":3,)"
     R"("repeatAfterSuccessDelay":4,"repeatAfterFailDelay":5})",
     {"region"}},
    {again<KRAPICluster>,
     R"({"id":"0F3C5A6E-0000-4000-8000-00000000000A","type":"double","regionCode":"BE","region":"Berlin",)"
     R"("countryCode":"DE","country":"Germany","location":"Berlin","connectionName":"de-ber.example","pubKey":"k",)"
     R"("load":20,"tags":["p2p","new"],"dedicatedServer":{"ip":"192.0.2.1","id":"d"},"transitCluster":)"
     R"({"id":"0F3C5A6E-0000-4000-8000-00000000000B","type":"transit","countryCode":"FR","country":"France",)"
     R"("location":"Paris","connectionName":"fr-par.example","load":1,"tags":[]},"info":)"
     R"([{"id":"0F3C5A6E-0000-4000-8000-00000000000C","entry":{"value":"e"}}],"_countryHasManyLocations":true,)"
     R"("_countryHasManyLocationsInRestrictedMode":false})",
     {"regionCode", "region", "pubKey", "dedicatedServer", "transitCluster", "info", "_countryHasManyLocations",
      "_countryHasManyLocationsInRestrictedMode"}},
    {again<KRPersistedRequest>,
     R"({"requestUrl":"https://api.example/","type":"connectionRating","body":"AP8=","headers":{"a":"b"},)"
     R"("method":"POST"})",
     {"body"}},
    {again<KRAPIAlertEmail>,
     R"({"id":"1","status":"active","lastCheckedAt":"2024-02-29T23:59:59Z","newLeaksCount":1,"totalLeaks":2,)"
     R"("createdAt":"1969-12-31T23:59:59Z","updatedAt":"2024-01-01T00:00:00Z","email":"a@b.example"})",
     {"lastCheckedAt"}},
    {again<VpnSessionInfo>,
     R"({"id":"s","firstConnectionDate":1,"availableServerIps":["192.0.2.1"],"vpnProtocol":"Tellun",)"
     R"("isAutomaticProtocol":true,"transportProtocol":"udp","vpnServer":{"serverAddress":"a.example","ipsAddress":[]},)"
     R"("connectSource":"main_disconnet_button","stopTunnelReasons":[1,14],"wakeDates":[2.5],"sleepDates":[2],)"
     R"("startTunnelCount":1,"startTunnelWithIdCount":2,"connnectedTime":3.5,"noNetEventCount":4,)"
     R"("noNetEventLastTimestamp":5,"connectingAfterConnectOnDemand":6,"lastConnectingAfterConnectOnDemandTimestamp":7,)"
     R"("reconnectIntentCount":8,"connectedAfterReconnectIntentCount":9,"noNetTimeoutEventCount":10,)"
     R"("noNetCheckSuccessfulEventCount":11,"noNetCheckSuccessfulLastTimestamp":12,"noNetTelemetry":)"
     R"({"totalPingCount":1,"failedPingCount":2,"consecutiveFailedRoundCount":3,"currentFailedRoundStartTimestamp":4,)"
     R"("burstEventCount":5,"lastBurstStartTimestamp":6,"lastBurstEndTimestamp":7,"lastBurstFailureCount":8,)"
     R"("averageLatencyMs":9,"medianLatencyMs":10,"packetLossPct":11,"lastCheckTimestamp":12,"roundCount":13},)"
     R"("bytesSent":13,"bytesReceived":14,"successSelfHealCount":15,"lastSuccessSelfHealTimestamp":16,)"
     R"("selfHealCount":17,"lastSelfHealTimestamp":18,"wireguardHandshakeFailCount":19,)"
     R"("connectedAfterConnectOnDemand":20,"validateClientKeyCount":21,"validateClientKeySuccessCount":22,)"
     R"("wgNewKeysReconfigured":23,"wgStartServerReconfigure":24,"wgNewServerReconfigured":25,)"
     R"("totalActiveSessionTime":26,"totalSleepSessionTime":27,"totalSleepCount":28,"totalWakeCount":29,)"
     R"("handshakeErrorGapCount":30,"selfHealPublicKeyMissmatchCount":31,"peer2Exists":true,"shouldValidateKey":true,)"
     R"("ipRotatorEventCount":32,"ipRotatorErrorCount":33,"isIPRotatorAvailable":false,"ipRotatorLastTimestamp":34,)"
     R"("dnsResolutionFailCount":35,"lastDnsResolutionError":"e","lastDnsHostnameFailedToResolve":"h",)"
     R"("lastDnsResolutionFailTimestamp":36,"isPostQuantumSecureConnection":true,)"
     R"("pqsSessionStates":[{"isPQSActive":true,"timestamp":37}],"ips":["192.0.2.1",null],"peer2Ip":"192.0.2.3",)"
     R"("dareSettings":{"dynamicIpUnit":"global-rotator"},"abTests":[{"test":"feature_rotator","variant":"b",)"
     R"("analytics":true}],"usedTellunControlTransport":"tcp443","discoveredLinkMTU":1440,)"
     R"("tunnelInterfaceName":"utun7"})",
     {"firstConnectionDate",
      "availableServerIps",
      "vpnServer",
      "connectSource",
      "noNetEventLastTimestamp",
      "lastConnectingAfterConnectOnDemandTimestamp",
      "noNetCheckSuccessfulLastTimestamp",
      "noNetTelemetry",
      "bytesSent",
      "bytesReceived",
      "lastSelfHealTimestamp",
      "isIPRotatorAvailable",
      "ipRotatorLastTimestamp",
      "lastDnsResolutionError",
      "lastDnsHostnameFailedToResolve",
      "lastDnsResolutionFailTimestamp",
      "peer2Ip",
      "usedTellunControlTransport",
      "discoveredLinkMTU",
      "tunnelInterfaceName"}},
};

} // namespace

// First compares the whole text, then spoils one key at a time in three ways. For
// PasswordRefResponse, whose passwordRef is optional, "{}" and a null are accepted but a value of
// another kind is not. For PasswordRefRequest, whose password is required, all three are refused.
// Nested objects are spoiled as a whole but not key by key; their own keys are tested if their
// type has a row of its own, as DARESettings and VPNServerData inside VpnSessionInfo do.
TEST(RecordTest, JsonComesBackAndOnlyOptionalKeysMayBeMissing) {
    for (const auto& [again, text, optionalKeys] : records) {
        // A text that cannot be read becomes "refused", which differs from all the JSON texts
        // above, so the failure message shows that reading went wrong and not writing.
        EXPECT_EQ(again(text).value_or("refused"), text);
        // The result is used without a check, so each row has to be valid JSON, and an object,
        // because its keys are walked through next.
        const coding::Json whole = *coding::parse(text);
        for (const auto& [key, value] : whole.items()) {
            // Fresh copies for each key keep the changes apart: exactly one key differs from the
            // good text, and a refusal can be put down to it.
            coding::Json without = whole, null = whole, foreign = whole;
            without.erase(key);
            // Null has to be treated like a missing key, so both are measured against the same
            // expectation below.
            null[key] = nullptr;
            // A list inside a list fits none of the fields above. A plain empty list would not do,
            // since fields such as "tags", "categories" or "ipsAddress" would accept it; here
            // their element is itself a list and has to be refused.
            foreign[key] = coding::Json::array({coding::Json::array()});
            bool isOptional = optionalKeys.contains(key);
            // Only acceptance is compared, not the text that comes back, because a missing key may
            // be filled with a default, which would then be written. The changed object is turned
            // into text again since reading starts from text.
            EXPECT_EQ(again(without.dump()).has_value(), isOptional) << key << " missing in " << text;
            EXPECT_EQ(again(null.dump()).has_value(), isOptional) << key << " null in " << text;
            // Holds for optional keys as well: a wrong value must not pass for a missing one. For
            // example, ConnectivityTestResult takes a null latency but refuses a list in its
            // place.
            EXPECT_FALSE(again(foreign.dump())) << key << " of another kind in " << text;
        }
    }
}

// Covers what the table above cannot express: texts that come back changed, and rules that link
// one key to another. In DARESettings a true rotateIP turns into the dynamicIpUnit
// "location-rotator", but a multihopUnit beside it takes precedence and rotateIP then leaves no
// trace. A false one leaves an empty object, and the number 1 is no substitute for true. An
// optional key may still have limits on its value: an empty multihopUnit and the server type
// "none" are refused, although either key may be missing.
TEST(RecordTest, RulesOfTheirOwn) {
    // Some types forgive unreadable content and others do not. KRABTest drops a config that lacks
    // the fields belonging to its test and keeps the remainder, and an unknown onboarding task
    // becomes "unknown". The telemetry takes missing or null keys as defaults but refuses a sample
    // or record of the wrong form. Its given sample does not show in the result, which equals that
    // of an empty telemetry, so samples are read but not written. Base64 needs its padding, and
    // the unsigned pause time cannot be negative.
    const struct {
        platform::Result<std::string> (*again)(const std::string&);
        // Dates are written in UTC: 12:20:30 at +02:00 comes back as 10:20:30Z. A time without a
        // zone is refused, and so is 29 February 2023, a day that does not exist, instead of being
        // moved to 1 March. The expected telemetry text is computed from a default object, so it
        // follows when fields are added to the type.
        std::string text, result;
    } cases[] = {
        {again<DARESettings>, R"({"rotateIP":true})", R"({"dynamicIpUnit":"location-rotator"})"},
        {again<DARESettings>, R"({"rotateIP":true,"multihopUnit":"x"})", R"({"multihopUnit":"x"})"},
        {again<DARESettings>, R"({"rotateIP":false})", "{}"},
        {again<DARESettings>, R"({"rotateIP":1})", "refused"},
        {again<DARESettings>, R"({"multihopUnit":""})", "refused"},
        {again<VPNServerData>, R"({"serverAddress":"a","ipsAddress":[],"type":"none"})", "refused"},
        {again<PauseVpnSettings>, R"({"pauseTimeInSeconds":-1})", "refused"},
        {again<WebContentBlockerAccountRefResponse>, R"({"accountRef":"AP8"})", "refused"},
        {again<KRABTest>, R"({"test":"test_12","variant":"a"})",
         R"({"test":"test_12","variant":"a","analytics":true})"},
        {again<KRABTest>,
         R"({"test":"mtu_config_macos","variant":"a","analytics":true,"config":{"wireguard_mtu":1,"open_vpn_mtu":2}})",
         R"({"test":"mtu_config_macos","variant":"a","analytics":true,"config":{"wireguard_mtu":1,"open_vpn_mtu":2}})"},
        {again<KRABTest>, R"({"test":"mtu_config_macos","variant":"a","config":{"wireguard":1}})",
         R"({"test":"mtu_config_macos","variant":"a","analytics":true})"},
        {again<coding::IsoDate>, R"("2024-05-01T12:20:30+02:00")", R"("2024-05-01T10:20:30Z")"},
        {again<coding::IsoDate>, R"("2023-02-29T10:20:30Z")", "refused"},
        {again<coding::IsoDate>, R"("2024-05-01T10:20:30")", "refused"},
        {again<KRAPIOnboardingTask>,
         R"({"id":"1","task":7,"completed":true,"mainTask":false,"config":{"vpn":{"_0":{"connectionTimeout":30}}}})",
         R"({"id":"1","task":"unknown","completed":true,"mainTask":false,)"
         R"("config":{"vpn":{"_0":{"connectionTimeout":30}}}})"},
        {again<VPNNoNetTelemetry>, R"({"records":[],"latencySamplesMs":[1],"roundCount":null})",
         coding::toJson(VPNNoNetTelemetry())},
        {again<VPNNoNetTelemetry>, R"({"latencySamplesMs":["1"]})", "refused"},
        {again<VPNNoNetTelemetry>, R"({"records":[{}]})", "refused"},
    };
    // Here "refused" can be the expected result itself, so the same replacement for errors lets
    // accepted and refused texts share one comparison. The input is printed on failure because
    // several rows have the same result.
    for (const auto& [again, text, result] : cases) EXPECT_EQ(again(text).value_or("refused"), result) << text;
}
