/*
 * Checks how the separate records of a VPN session are flattened into one JSON object of
 * statistics. The test fills every record, mostly from JSON through read, passes them to
 * makeSessionStats and compares the resulting text; then it does the same with an empty set. Most
 * numbers and strings in the input are numbered in the order of the output columns, so a value
 * that lands in the wrong column, or a column that moves, breaks the sequence and can be seen at
 * once.
 */
#include "KRModels/connection/VPNStatsRecords.h"

#include "coding/Json.h"

#include <gtest/gtest.h>

using namespace kestovane;

namespace {

// Record cannot be deduced from the text, so each call has to name the model it wants. The result
// is an optional, ready to be put in a field of VPNStatsRecords.
template <class Record>
std::optional<Record> read(const char* text) {
    return coding::fromJson<Record>(text).value();
}

} // namespace

// The numbers run from 11 to 108 and skip the places of boolean columns: 12 is followed by five
// booleans, standing for 13 to 17, and then by 18. A boolean carries no number, so its place can
// be told only from its key. A new column needs a distinct value in the input and an entry at the
// right place in the expected text.
TEST(VPNStatsRecordsTest, EveryValueHasItsPlaceInTheStatistics) {
    // Times in seconds carry a fraction of 0.0006 to show that they are cut, not rounded, to
    // milliseconds: 51.0006 s is 51000.6 ms and comes out as 51000, where rounding would give
    // 51001. Durations such as 63.0006 follow the same rule. The post-quantum values 106 to 108
    // and the attempt time 1 are passed on unscaled. The trigger of cancelIntent has no column, so
    // its text must not show up in the output.
    const VPNStatsRecords records{
        .source =
            read<VPNStatsSourceModel>(R"({"countryCode":"37","region":"38","city":"39","isp":"40","restricted":true,)"
                                      R"("currentApiHost":"42"})"),
        .session = read<VPNStatsSessionModel>(
            R"({"id":"11","protocolPreference":"12","oltremark":true,"valLorin":true,"killSwitch":true,)"
            R"("autoConnect":true,"isMobileNetworkTrusted":true,"trustedNetworkCount":18,)"
            R"("bypassAppCount":19,"routeAppCount":20,"bypassAddressCount":21,"invisibleOnLan":true,)"
            R"("sdnUnit":"23","debugData":"33","routeApp":["24"],"bypassApp":["25"],)"
            R"("bypassAddress":["26"],"webContentBlocker":true,"bytesSent":28,"bytesReceived":29})"),
        .app = VPNStatsAppModel{"30", "31", "32"},
        .device = read<VPNStatsDeviceModel>(R"({"brand":"34","model":"35","osVersion":"36"})"),
        .connectIntent = read<VPNStatsConnectIntentModel>(R"({"timestamp":51.0006,"trigger":"52"})"),
        .connected = read<VPNStatsConnectedModel>(R"({"timestamp":53.0006,"vpnProtocol":"54"})"),
        .cancelIntent = read<VPNStatsCancelIntentModel>(R"({"timestamp":55.0006,"trigger":"unused"})"),
        .canceled = read<VPNStatsCanceledModel>(R"({"timestamp":56.0006})"),
        .disconnectIntent = read<VPNStatsDisconnectIntentModel>(R"({"timestamp":75.0006,"trigger":"76"})"),
        .disconnected = read<VPNStatsDisconnectedModel>(R"({"timestamp":77.0006})"),
        .pause = read<VPNStatsPauseModel>(R"({"eventCount":68,"totalDuration":69.0006,"lastTimestamp":70.0006})"),
        .dynamicIp = read<VPNStatsDynamicIpModel>(
            R"({"eventCount":71,"errorCount":72,"lastTimestamp":73.0006,"unitType":"74"})"),
        .vpnEntry = read<VPNStatsVpnEntryModel>(
            R"({"countryCode":"43","locationName":"44","serverHostname":"45","serverIp":"46"})"),
        .vpnExit = read<VPNStatsVpnExitModel>(
            R"({"countryCode":"47","locationName":"48","serverHostname":"49","serverIp":"50"})"),
        .connectError = read<VPNStatsConnectErrorModel>(
            R"({"vpnConnectTotalCount":96,"vpnConnectFailedCount":97,"lastVpnErrorCode":"98",)"
            R"("lastVpnServerIp":"99","lastVpnProtocol":"100","lastTimestamp":101.0006})"),
        .noNetwork = read<VPNStatsNoNetworkModel>(
            R"({"noNetEventCount":78,"successfullPingEventCount":79,"totalDuration":80.0006,)"
            R"("lastTimestamp":81.0006,"checkLatencyAvgMs":82,"checkLatencyMedianMs":83,)"
            R"("checkPacketLossPct":84,"checkBurstEventCount":85,)"
            R"("checkLastBurstStartTimestamp":86.0006,"checkLastBurstEndTimestamp":87.0006,)"
            R"("checkLastBurstFailureCount":88})"),
        .selfHeal = read<VPNStatsSelfHealModel>(R"({"eventCount":102,"lastTimestamp":103.0006})"),
        .dnsError = read<VPNStatsDnsErrorModel>(
            R"({"dnsResolutionTotalCount":89,"dnsResolutionFailedCount":90,"lastDnsErrorCode":"91",)"
            R"("lastDnsErrorHostname":"92","lastDnsErrorProtocol":"93","lastDnsErrorServer":"94",)"
            R"("lastTimestamp":95.0006})"),
        .exitLocationDown =
            read<VPNStatsExitLocationDownModel>(R"({"eventCount":65,"totalDuration":66.0006,"lastTimestamp":67.0006})"),
        .reconnect = read<VPNStatsReconnectModel>(R"({"eventCount":60,"lastTimestamp":61.0006})"),
        .unexpectedDisconnect =
            read<VPNStatsUnexpectedDisconnectModel>(R"({"eventCount":57,"lastTimestamp":58.0006,"lastServerIp":"59"})"),
        .waitForNetwork =
            read<VPNStatsWaitForNetworkModel>(R"({"eventCount":62,"totalDuration":63.0006,"lastTimestamp":64.0006})"),
        .autoProtocolAttempts = {{{1, "i", "p", ""}}},
        .osEvents = std::vector<KVVPNStatsOSEvent>(),
        .incomplete = false,
        .postQuantumSession = read<VPNStatsPostQuantumSecurityModel>(
            R"({"pqsActivatedCount":104,"pqsDeactivatedCount":105,"firstPQSActivationTimestamp":106,)"
            R"("lastPQSActivationTimestamp":107,"totalPQSConnectionDuration":108})"),
        .isSessionQuantumProof = true,
    };
    // The whole text is compared, so the order of the columns matters as much as their names and
    // values. Records and column prefixes do not always match: debugData comes from the session
    // and is written as app_debug_data, the counts and time of dynamicIp become rotating_ip
    // columns while its unitType becomes dynamic_ip_current_unit, and the post-quantum record
    // becomes the quantum_encryption columns. Values that are set but empty are still written:
    // os_events as [], incomplete_record as false and the attempt's vpn_error_code as an empty
    // string.
    EXPECT_EQ(coding::toJson(makeSessionStats(records)),
              R"({"session_id":"11","session_protocol_preference":"12","session_oltremark":true,)"
              R"("session_vallorin":true,"session_killswitch":true,"session_auto_connect":true,)"
              R"("session_is_mobile_network_trusted":true,"session_trusted_network_count":18,)"
              R"("session_bypass_app_count":19,"session_route_app_count":20,)"
              R"("session_bypass_address_count":21,"session_invisible_on_lan":true,)"
              R"("session_quantum_proof":true,"session_sdn_unit":"23","session_route_app":["24"],)"
              R"("session_bypass_app":["25"],"session_bypass_address":["26"],)"
              R"("session_webcontentblocker":true,"bytes_sent":28,"bytes_received":29,"app_name":"30",)"
              R"("app_version":"31","app_language":"32","app_debug_data":"33","device_brand":"34",)"
              R"("device_model":"35","device_os_version":"36","source_country_code":"37",)"
              R"("source_region":"38","source_city":"39","source_isp":"40","source_restricted":true,)"
              R"("source_current_api_host":"42","vpn_entry_country_code":"43",)"
              R"("vpn_entry_location_name":"44","vpn_entry_server_hostname":"45",)"
              R"("vpn_entry_server_ip":"46","vpn_exit_country_code":"47","vpn_exit_location_name":"48",)"
              R"("vpn_exit_server_hostname":"49","vpn_exit_server_ip":"50","connect_intent_ts":51000,)"
              R"("connect_intent_trigger":"52","connected_ts":53000,"connected_protocol":"54",)"
              R"("cancel_intent_ts":55000,"canceled_ts":56000,"unexpected_disconnect_event_count":57,)"
              R"("unexpected_disconnect_last_ts":58000,"unexpected_disconnect_last_server_ip":"59",)"
              R"("reconnect_event_count":60,"reconnect_last_ts":61000,)"
              R"("wait_for_network_event_count":62,"wait_for_network_total_duration":63000,)"
              R"("wait_for_network_last_ts":64000,"exit_location_down_event_count":65,)"
              R"("exit_location_down_total_duration":66000,"exit_location_down_last_ts":67000,)"
              R"("pause_event_count":68,"pause_total_duration":69000,"pause_last_ts":70000,)"
              R"("rotating_ip_event_count":71,"rotating_ip_error_count":72,"rotating_ip_last_ts":73000,)"
              R"("dynamic_ip_current_unit":"74","disconnect_intent_ts":75000,)"
              R"("disconnect_intent_trigger":"76","disconnected_ts":77000,"nonet_event_count":78,)"
              R"("nonet_success_event_count":79,"nonet_total_duration":80000,"nonet_last_ts":81000,)"
              R"("nonet_check_latency_avg_ms":82,"nonet_check_latency_median_ms":83,)"
              R"("nonet_check_packet_loss_pct":84,"nonet_check_burst_event_count":85,)"
              R"("nonet_check_last_burst_start_ts":86000,"nonet_check_last_burst_end_ts":87000,)"
              R"("nonet_check_last_burst_failure_count":88,"dns_error_dns_resolution_total_count":89,)"
              R"("dns_error_dns_resolution_failed_count":90,"dns_error_last_dns_error_code":"91",)"
              R"("dns_error_last_dns_error_hostname":"92","dns_error_last_dns_error_protocol":"93",)"
              R"("dns_error_last_dns_error_server":"94","dns_error_last_ts":95000,)"
              R"("connection_error_vpn_connect_total_count":96,)"
              R"("connection_error_vpn_connect_failed_count":97,)"
              R"("connection_error_last_vpn_error_code":"98",)"
              R"("connection_error_last_vpn_server_ip":"99","connection_error_last_vpn_protocol":"100",)"
              R"("connection_error_last_ts":101000,"self_heal_event_count":102,)"
              R"("self_heal_last_ts":103000,"connection_attempt_array":[{"attempt_ts":1,)"
              R"("vpn_server_ip":"i","protocol":"p","vpn_error_code":""}],"os_events":[],)"
              R"("incomplete_record":false,"quantum_encryption_established_event_count":104,)"
              R"("quantum_encryption_disabled_event_count":105,)"
              R"("quantum_encryption_established_first_ts":106,)"
              R"("quantum_encryption_established_last_ts":107,)"
              R"("quantum_encryption_established_total_duration":108})");
    // Records that are not set leave no columns at all, neither null nor zero. The one exception
    // is session_quantum_proof, which is written as false even when nothing was given.
    EXPECT_EQ(coding::toJson(makeSessionStats({})), R"({"session_quantum_proof":false})");
}
