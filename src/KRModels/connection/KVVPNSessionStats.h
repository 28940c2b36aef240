/*
 * Gathers the figures of one VPN session into a flat record and ties each to its JSON key. Every
 * field of the session record is an optional of its own, so the code that fills it can set what it
 * learns in any order, and an absent figure stays distinct from a zero or an empty text. The two
 * small records, for connection attempts and system events, sit in lists inside it and hold plain
 * values. The key table at the end of each struct serves both sending and storing, so a new field
 * needs an entry there as well. Nothing here computes or checks a value.
 */
#pragma once
// What the statistics service is told of a VPN session. Unsent records wait in the settings store in the same JSON.
//
// Points in time are milliseconds since 1970, durations milliseconds.

#include "coding/Record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace kestovane {

/// One attempt of the automatic protocol choice.
struct KVVPNStatsConnectionAttempt {
    // One day after the start of 1970 is 86400000 here, and a signed 32-bit number would overflow
    // in less than 25 days. The field starts at 0, so an attempt whose time was never set reads as
    // 1970 and not as absent.
    std::int64_t timestampInMilliseconds = 0;
    std::string vpnServerIp;
    // A text and not a KRVPNProtocol, so the type doesn't hold it to the known protocols.
    std::string vpnProtocol;
    std::string errorCode; // what the attempt ended with
    // The time goes under attempt_ts here, while KVVPNStatsOSEvent gives its field of the same
    // name the key event_ts.
    CODING_RECORD_KEYS(KVVPNStatsConnectionAttempt, (timestampInMilliseconds, "attempt_ts"),
                       (vpnServerIp, "vpn_server_ip"), (vpnProtocol, "protocol"), (errorCode, "vpn_error_code"))
};

/// Something that the operating system did during the session.
struct KVVPNStatsOSEvent {
    // Stays empty unless whoever adds the event sets it, as this record has no optional fields.
    std::string name;
    std::int64_t timestampInMilliseconds = 0;
    CODING_RECORD_KEYS(KVVPNStatsOSEvent, (name, "event_name"), (timestampInMilliseconds, "event_ts"))
};

/// Whatever is absent is not sent.
struct KVVPNSessionStats {    // Session settings
    std::optional<std::string> sessionId;
    // The key spells this word differently, session_protocol_preference, so a search for one
    // spelling misses the other.
    std::optional<std::string> sessionProtocolPreferance;
    // The optional flags have three states. A bare test such as if (sessionOltremark) asks whether
    // a value is present and is true for a stored false; the setting itself has to be read with
    // *sessionOltremark or value_or().
    std::optional<bool> sessionOltremark; // restricted-region mode
    std::optional<bool> sessionVallorin; // blocking of ads and malware
    std::optional<bool> sessionKillSwitch;
    std::optional<bool> sessionAutoConnect;
    std::optional<bool> sessionIsMobileNetworkTrusted;
    // Here 0 says that there are no trusted networks, while an absent count says nothing about
    // them.
    std::optional<std::int64_t> sessionTrustedNetworkCount;
    // This count and the two for routed applications and bypassed addresses stand apart from the
    // lists further down. Nothing in the record keeps them equal, so a count of 3 can go out
    // without its list, and code that changes a list has to set the count itself.
    std::optional<std::int64_t> sessionBypassAppCount;
    std::optional<std::int64_t> sessionRouteAppCount;
    std::optional<std::int64_t> sessionBypassAddressCount;
    std::optional<bool> sessionInvisibleOnLan;
    std::optional<bool> sessionQuantumProof;
    std::optional<std::string> sessionSdnUnit;
    // An empty list is still a value. To leave the list out, the optional has to be reset, not the
    // vector cleared.
    std::optional<std::vector<std::string>> sessionRouteApp;
    std::optional<std::vector<std::string>> sessionBypassApp;
    std::optional<std::vector<std::string>> sessionBypassAddress;
    std::optional<bool> sessionWebContentBlocker;

    // Traffic
    std::optional<std::int64_t> bytesSent;
    // Like bytesSent, this needs 64 bits: an unsigned 32-bit count ends at 4294967295, just under
    // 4 GiB.
    std::optional<std::int64_t> bytesReceived;

    // Application and device
    std::optional<std::string> appName;
    std::optional<std::string> appVersion;
    std::optional<std::string> appLanguage;
    // Has the key app_debug_data, with a prefix that the field's name lacks.
    std::optional<std::string> debugData; // free text
    std::optional<std::string> deviceBrand;
    std::optional<std::string> deviceModel;
    std::optional<std::string> deviceOSVersion;

    // Source
    std::optional<std::string> sourceCountryCode;
    std::optional<std::string> sourceRegion;
    std::optional<std::string> sourceCity;
    std::optional<std::string> sourceIsp;
    std::optional<bool> sourceRestricted;
    std::optional<std::string> sourceCurrentApiHost;

    // VPN entry and exit
    std::optional<std::string> vpnEntryCountryCode;
    std::optional<std::string> vpnEntryLocationName;
    std::optional<std::string> vpnEntryServerHostname;
    std::optional<std::string> vpnEntryServerIp;
    // The exit has its own four fields and nothing copies them from the entry, so where one server
    // is both, both sets have to be filled.
    std::optional<std::string> vpnExitCountryCode;
    std::optional<std::string> vpnExitLocationName;
    std::optional<std::string> vpnExitServerHostname;
    std::optional<std::string> vpnExitServerIp;

    // Connect and cancel
    std::optional<std::int64_t> connectIntentTimestamp;
    std::optional<std::string> connectIntentTrigger; // what asked for the connection
    // Together with connectIntentTimestamp this gives the time that connecting took: an intent at
    // 1000 and a connection at 3500 make 2500 ms. The difference means something only when both
    // are present.
    std::optional<std::int64_t> connectedTimestamp;
    std::optional<std::string> connectedProtocol;
    std::optional<std::int64_t> cancelIntentTimestamp;
    // Separate from cancelIntentTimestamp, so that the request and its completion can be told
    // apart: 5000 and 5200 are 200 ms.
    std::optional<std::int64_t> canceledTimestamp;

    // Unexpected disconnects
    std::optional<std::int64_t> unexpectedDisconnectEventCount;
    // Holds one moment only, so a later disconnect replaces it, while the count beside it goes on
    // growing.
    std::optional<std::int64_t> unexpectedDisconnectLastTimestamp;
    std::optional<std::string> unexpectedDisconnectLastServerIp;

    // Reconnects
    std::optional<std::int64_t> reconnectEventCount;
    std::optional<std::int64_t> reconnectLastTimestamp;

    // Wait for network
    std::optional<std::int64_t> waitForNetworkEventCount;
    // A sum over the waits, in milliseconds although the key names no unit: waits of 1500 and 2500
    // make 4000.
    std::optional<std::int64_t> waitForNetworkTotalDuration;
    std::optional<std::int64_t> waitForNetworkLastTimestamp;

    // Exit location down
    std::optional<std::int64_t> exitLocationDownEventCount;
    std::optional<std::int64_t> exitLocationDownTotalDuration;
    std::optional<std::int64_t> exitLocationDownLastTimestamp;

    // Pause
    std::optional<std::int64_t> pauseEventCount;
    // Milliseconds, while PauseVpnSettings counts in seconds: a pause of 300 seconds adds 300000
    // here.
    std::optional<std::int64_t> pauseTotalDuration;
    std::optional<std::int64_t> pauseLastTimestamp;

    // Dynamic IP
    std::optional<std::int64_t> dynamicIpEventCount;
    // The event count, this error count and the last timestamp go under keys that begin with
    // rotating_ip; dynamicIpCurrentUnit alone has a dynamic_ip key.
    std::optional<std::int64_t> dynamicIpErrorCount;
    std::optional<std::int64_t> dynamicIpLastTimestamp;
    std::optional<std::string> dynamicIpCurrentUnit;

    // Disconnect
    std::optional<std::int64_t> disconnectIntentTimestamp;
    std::optional<std::string> disconnectIntentTrigger;
    std::optional<std::int64_t> disconnectedTimestamp;

    // No-network checks
    std::optional<std::int64_t> nonetEventCount;
    std::optional<std::int64_t> nonetSuccessEventCount; // successful pings
    std::optional<std::int64_t> nonetTotalDuration;
    std::optional<std::int64_t> nonetLastTimestamp;
    // Average and median are kept side by side because a single slow reply moves only the first
    // much: 10, 10 and 100 ms have an average of 40 and a median of 10.
    std::optional<std::int64_t> nonetCheckLatencyAvgMs;
    std::optional<std::int64_t> nonetCheckLatencyMedianMs;
    // Whole numbers only, so a loss of 1 in 3 can't be kept exactly.
    std::optional<std::int64_t> nonetCheckPacketLossPct;
    std::optional<std::int64_t> nonetCheckBurstEventCount;
    // Start, end and failure count describe the last burst and have to change together, or the
    // record mixes two bursts. A burst that has begun but not ended needs the old end removed.
    std::optional<std::int64_t> nonetCheckLastBurstStartTimestamp;
    std::optional<std::int64_t> nonetCheckLastBurstEndTimestamp;
    std::optional<std::int64_t> nonetCheckLastBurstFailureCount;

    // DNS errors
    std::optional<std::int64_t> dnsErrorDnsResolutionTotalCount;
    // Read against the total: 2 failed of 8 is 25 percent. Without the total this number gives no
    // rate.
    std::optional<std::int64_t> dnsErrorDnsResolutionFailedCount;
    // The code, host name, protocol, server and time of the last error belong to one event. A part
    // that is unknown for a new error should be reset, or the previous error's value stays beside
    // it.
    std::optional<std::string> dnsErrorLastDnsErrorCode;
    std::optional<std::string> dnsErrorLastDnsErrorHostname;
    std::optional<std::string> dnsErrorLastDnsErrorProtocol;
    std::optional<std::string> dnsErrorLastDnsErrorServer;
    std::optional<std::int64_t> dnsErrorLastTimestamp;

    // Connection errors
    std::optional<std::int64_t> connectionErrorVpnConnectTotalCount;
    // Counted apart from the DNS failures above, with a total of its own.
    std::optional<std::int64_t> connectionErrorVpnConnectFailedCount;
    std::optional<std::string> connectionErrorLastVpnErrorCode;
    std::optional<std::string> connectionErrorLastVpnServerIp;
    std::optional<std::string> connectionErrorLastVpnProtocol;
    std::optional<std::int64_t> connectionErrorLastTimestamp;

    // Self-heal
    std::optional<std::int64_t> selfHealEventCount;
    std::optional<std::int64_t> selfHealLastTimestamp;

    // Attempts and OS events
    std::optional<std::vector<KVVPNStatsConnectionAttempt>> connectionAttemptArray; // of the automatic protocol choice
    // Absent and empty differ here too: an empty list is a value, an absent one is not.
    std::optional<std::vector<KVVPNStatsOSEvent>> osEvents;

    // Incomplete flag
    std::optional<bool> incomplete; // part of the session's data is missing

    // User rating
    std::optional<std::int64_t> userRatingEventCount;
    std::optional<std::int64_t> userRatingNegativeCount;
    std::optional<std::string> userRatingNegativeReason;
    std::optional<std::string> userRatingNegativeComment;
    std::optional<std::int64_t> userRatingLastTimestamp;

    // Quantum encryption
    std::optional<std::int64_t> quantumEncryptionEstablishedEventCount;
    std::optional<std::int64_t> quantumEncryptionDisabledEventCount;
    // First and last are the ends of a range that may have gaps. With 1000 and 9000 the total
    // duration needn't be 8000, which is why it has its own field.
    std::optional<std::int64_t> quantumEncryptionEstablishedFirstTimestamp;
    std::optional<std::int64_t> quantumEncryptionEstablishedLastTimestamp;
    std::optional<std::int64_t> quantumEncryptionEstablishedTotalDuration;

    // Pairs each field with its key, in the order of the declarations. Renaming a field leaves the
    // JSON as it is, but changing a key affects both the service and the unsent records already
    // stored under the old one. Several keys can't be derived from the field's name, such as
    // session_killswitch, session_webcontentblocker and incomplete_record, so they have to be
    // copied, not generated.
    CODING_RECORD_KEYS(
        KVVPNSessionStats, (sessionId, "session_id"), (sessionProtocolPreferance, "session_protocol_preference"),
        (sessionOltremark, "session_oltremark"), (sessionVallorin, "session_vallorin"),
        (sessionKillSwitch, "session_killswitch"), (sessionAutoConnect, "session_auto_connect"),
        (sessionIsMobileNetworkTrusted, "session_is_mobile_network_trusted"),
        (sessionTrustedNetworkCount, "session_trusted_network_count"),
        (sessionBypassAppCount, "session_bypass_app_count"), (sessionRouteAppCount, "session_route_app_count"),
        (sessionBypassAddressCount, "session_bypass_address_count"),
        (sessionInvisibleOnLan, "session_invisible_on_lan"), (sessionQuantumProof, "session_quantum_proof"),
        (sessionSdnUnit, "session_sdn_unit"), (sessionRouteApp, "session_route_app"),
        (sessionBypassApp, "session_bypass_app"), (sessionBypassAddress, "session_bypass_address"),
        (sessionWebContentBlocker, "session_webcontentblocker"), (bytesSent, "bytes_sent"),
        (bytesReceived, "bytes_received"), (appName, "app_name"), (appVersion, "app_version"),
        (appLanguage, "app_language"), (debugData, "app_debug_data"), (deviceBrand, "device_brand"),
        (deviceModel, "device_model"), (deviceOSVersion, "device_os_version"),
        (sourceCountryCode, "source_country_code"), (sourceRegion, "source_region"), (sourceCity, "source_city"),
        (sourceIsp, "source_isp"), (sourceRestricted, "source_restricted"),
        (sourceCurrentApiHost, "source_current_api_host"), (vpnEntryCountryCode, "vpn_entry_country_code"),
        (vpnEntryLocationName, "vpn_entry_location_name"), (vpnEntryServerHostname, "vpn_entry_server_hostname"),
        (vpnEntryServerIp, "vpn_entry_server_ip"), (vpnExitCountryCode, "vpn_exit_country_code"),
        (vpnExitLocationName, "vpn_exit_location_name"), (vpnExitServerHostname, "vpn_exit_server_hostname"),
        (vpnExitServerIp, "vpn_exit_server_ip"), (connectIntentTimestamp, "connect_intent_ts"),
        (connectIntentTrigger, "connect_intent_trigger"), (connectedTimestamp, "connected_ts"),
        (connectedProtocol, "connected_protocol"), (cancelIntentTimestamp, "cancel_intent_ts"),
        (canceledTimestamp, "canceled_ts"), (unexpectedDisconnectEventCount, "unexpected_disconnect_event_count"),
        (unexpectedDisconnectLastTimestamp, "unexpected_disconnect_last_ts"),
        (unexpectedDisconnectLastServerIp, "unexpected_disconnect_last_server_ip"),
        (reconnectEventCount, "reconnect_event_count"), (reconnectLastTimestamp, "reconnect_last_ts"),
        (waitForNetworkEventCount, "wait_for_network_event_count"),
        (waitForNetworkTotalDuration, "wait_for_network_total_duration"),
        (waitForNetworkLastTimestamp, "wait_for_network_last_ts"),
        (exitLocationDownEventCount, "exit_location_down_event_count"),
        (exitLocationDownTotalDuration, "exit_location_down_total_duration"),
        (exitLocationDownLastTimestamp, "exit_location_down_last_ts"), (pauseEventCount, "pause_event_count"),
        (pauseTotalDuration, "pause_total_duration"), (pauseLastTimestamp, "pause_last_ts"),
        (dynamicIpEventCount, "rotating_ip_event_count"), (dynamicIpErrorCount, "rotating_ip_error_count"),
        (dynamicIpLastTimestamp, "rotating_ip_last_ts"), (dynamicIpCurrentUnit, "dynamic_ip_current_unit"),
        (disconnectIntentTimestamp, "disconnect_intent_ts"), (disconnectIntentTrigger, "disconnect_intent_trigger"),
        (disconnectedTimestamp, "disconnected_ts"), (nonetEventCount, "nonet_event_count"),
        (nonetSuccessEventCount, "nonet_success_event_count"), (nonetTotalDuration, "nonet_total_duration"),
        (nonetLastTimestamp, "nonet_last_ts"), (nonetCheckLatencyAvgMs, "nonet_check_latency_avg_ms"),
        (nonetCheckLatencyMedianMs, "nonet_check_latency_median_ms"),
        (nonetCheckPacketLossPct, "nonet_check_packet_loss_pct"),
        (nonetCheckBurstEventCount, "nonet_check_burst_event_count"),
        (nonetCheckLastBurstStartTimestamp, "nonet_check_last_burst_start_ts"),
        (nonetCheckLastBurstEndTimestamp, "nonet_check_last_burst_end_ts"),
        (nonetCheckLastBurstFailureCount, "nonet_check_last_burst_failure_count"),
        (dnsErrorDnsResolutionTotalCount, "dns_error_dns_resolution_total_count"),
        (dnsErrorDnsResolutionFailedCount, "dns_error_dns_resolution_failed_count"),
        (dnsErrorLastDnsErrorCode, "dns_error_last_dns_error_code"),
        (dnsErrorLastDnsErrorHostname, "dns_error_last_dns_error_hostname"),
        (dnsErrorLastDnsErrorProtocol, "dns_error_last_dns_error_protocol"),
        (dnsErrorLastDnsErrorServer, "dns_error_last_dns_error_server"), (dnsErrorLastTimestamp, "dns_error_last_ts"),
        (connectionErrorVpnConnectTotalCount, "connection_error_vpn_connect_total_count"),
        (connectionErrorVpnConnectFailedCount, "connection_error_vpn_connect_failed_count"),
        (connectionErrorLastVpnErrorCode, "connection_error_last_vpn_error_code"),
        (connectionErrorLastVpnServerIp, "connection_error_last_vpn_server_ip"),
        (connectionErrorLastVpnProtocol, "connection_error_last_vpn_protocol"),
        (connectionErrorLastTimestamp, "connection_error_last_ts"), (selfHealEventCount, "self_heal_event_count"),
        (selfHealLastTimestamp, "self_heal_last_ts"), (connectionAttemptArray, "connection_attempt_array"),
        (osEvents, "os_events"), (incomplete, "incomplete_record"), (userRatingEventCount, "user_rating_event_count"),
        (userRatingNegativeCount, "user_rating_negative_count"),
        (userRatingNegativeReason, "user_rating_negative_reason"),
        (userRatingNegativeComment, "user_rating_negative_comment"), (userRatingLastTimestamp, "user_rating_last_ts"),
        (quantumEncryptionEstablishedEventCount, "quantum_encryption_established_event_count"),
        (quantumEncryptionDisabledEventCount, "quantum_encryption_disabled_event_count"),
        (quantumEncryptionEstablishedFirstTimestamp, "quantum_encryption_established_first_ts"),
        (quantumEncryptionEstablishedLastTimestamp, "quantum_encryption_established_last_ts"),
        (quantumEncryptionEstablishedTotalDuration, "quantum_encryption_established_total_duration"))
};

} // namespace kestovane
