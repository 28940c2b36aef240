#pragma once
// What is known of one VPN session for its statistics, in the pieces in which the settings keep it. Whoever fills a
// record counts, sums and takes the time.
//
// A `timestamp` is a point in time and a `duration` a length, both in seconds, unless a record says otherwise.

#include "coding/Record.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace kestovane {

// MARK: the session's surroundings

struct VPNStatsSessionModel {
    std::string id;
    std::string protocolPreference;
    bool oltremark = false;
    bool valLorin = false;
    bool killSwitch = false;
    bool autoConnect = false;
    bool isMobileNetworkTrusted = false;
    std::int64_t trustedNetworkCount = 0;
    // Applications and addresses that go round the VPN, or through it alone. The lists may be shorter.
    std::int64_t bypassAppCount = 0;
    std::int64_t routeAppCount = 0;
    std::int64_t bypassAddressCount = 0;
    bool invisibleOnLan = false;
    std::optional<std::string> sdnUnit;
    std::optional<std::string> debugData;
    std::optional<std::vector<std::string>> routeApp;
    std::optional<std::vector<std::string>> bypassApp;
    std::optional<std::vector<std::string>> bypassAddress;
    std::optional<bool> webContentBlocker;
    std::optional<std::int64_t> bytesSent;
    std::optional<std::int64_t> bytesReceived;
    CODING_RECORD(VPNStatsSessionModel, id, protocolPreference, oltremark, valLorin, killSwitch, autoConnect,
                  isMobileNetworkTrusted, trustedNetworkCount, bypassAppCount, routeAppCount, bypassAddressCount,
                  invisibleOnLan, sdnUnit, debugData, routeApp, bypassApp, bypassAddress, webContentBlocker, bytesSent,
                  bytesReceived)
};

/// Never stored: the running application knows it.
struct VPNStatsAppModel {
    std::string name;
    std::string version;
    std::string language;
};

struct VPNStatsDeviceModel {
    std::string brand;
    std::string model;
    std::string osVersion;
    CODING_RECORD(VPNStatsDeviceModel, brand, model, osVersion)
};

/// The network that the device connects from.
struct VPNStatsSourceModel {
    std::optional<std::string> countryCode;
    std::optional<std::string> region;
    std::optional<std::string> city;
    std::optional<std::string> isp;
    std::optional<bool> restricted;
    std::optional<std::string> currentApiHost;
    CODING_RECORD(VPNStatsSourceModel, countryCode, region, city, isp, restricted, currentApiHost)
};

struct VPNStatsVpnEntryModel {
    std::optional<std::string> countryCode;
    std::optional<std::string> locationName;
    std::optional<std::string> serverHostname;
    std::optional<std::string> serverIp;
    CODING_RECORD(VPNStatsVpnEntryModel, countryCode, locationName, serverHostname, serverIp)
};
struct VPNStatsVpnExitModel {
    std::optional<std::string> countryCode;
    std::optional<std::string> locationName;
    std::optional<std::string> serverHostname;
    std::optional<std::string> serverIp;
    CODING_RECORD(VPNStatsVpnExitModel, countryCode, locationName, serverHostname, serverIp)
};

// MARK: moments of its life; a trigger is what started the request

struct VPNStatsConnectIntentModel {
    double timestamp = 0;
    std::string trigger;
    CODING_RECORD(VPNStatsConnectIntentModel, timestamp, trigger)
};
struct VPNStatsConnectedModel {
    double timestamp = 0;
    std::string vpnProtocol;
    CODING_RECORD(VPNStatsConnectedModel, timestamp, vpnProtocol)
};
struct VPNStatsCancelIntentModel {
    double timestamp = 0;
    std::string trigger;
    CODING_RECORD(VPNStatsCancelIntentModel, timestamp, trigger)
};
struct VPNStatsCanceledModel {
    double timestamp = 0;
    CODING_RECORD(VPNStatsCanceledModel, timestamp)
};
struct VPNStatsDisconnectIntentModel {
    double timestamp = 0;
    std::string trigger;
    CODING_RECORD(VPNStatsDisconnectIntentModel, timestamp, trigger)
};
struct VPNStatsDisconnectedModel {
    double timestamp = 0;
    CODING_RECORD(VPNStatsDisconnectedModel, timestamp)
};

// MARK: events, counted; `lastTimestamp` is the latest one's

struct VPNStatsPauseModel {
    std::int64_t eventCount = 0;
    double totalDuration = 0;
    double lastTimestamp = 0;
    CODING_RECORD(VPNStatsPauseModel, eventCount, totalDuration, lastTimestamp)
};
struct VPNStatsWaitForNetworkModel {
    std::int64_t eventCount = 0;
    double totalDuration = 0;
    double lastTimestamp = 0;
    CODING_RECORD(VPNStatsWaitForNetworkModel, eventCount, totalDuration, lastTimestamp)
};
struct VPNStatsExitLocationDownModel {
    std::int64_t eventCount = 0;
    double totalDuration = 0;
    double lastTimestamp = 0;
    CODING_RECORD(VPNStatsExitLocationDownModel, eventCount, totalDuration, lastTimestamp)
};
struct VPNStatsReconnectModel {
    std::int64_t eventCount = 0;
    std::optional<double> lastTimestamp;
    CODING_RECORD(VPNStatsReconnectModel, eventCount, lastTimestamp)
};
struct VPNStatsSelfHealModel {
    std::int64_t eventCount = 0;
    std::optional<double> lastTimestamp;
    CODING_RECORD(VPNStatsSelfHealModel, eventCount, lastTimestamp)
};
struct VPNStatsUnexpectedDisconnectModel {
    std::int64_t eventCount = 0;
    std::optional<double> lastTimestamp;
    std::optional<std::string> lastServerIp;
    CODING_RECORD(VPNStatsUnexpectedDisconnectModel, eventCount, lastTimestamp, lastServerIp)
};
struct VPNStatsDynamicIpModel {
    std::int64_t eventCount = 0;
    std::int64_t errorCount = 0;
    std::optional<double> lastTimestamp;
    std::optional<std::string> unitType;
    CODING_RECORD(VPNStatsDynamicIpModel, eventCount, errorCount, lastTimestamp, unitType)
};

// MARK: errors; the `last…` fields are the latest failure's

struct VPNStatsConnectErrorModel {
    std::int64_t vpnConnectTotalCount = 0;
    std::int64_t vpnConnectFailedCount = 0;
    std::string lastVpnErrorCode;
    std::optional<std::string> lastVpnServerIp;
    std::string lastVpnProtocol;
    double lastTimestamp = 0;
    CODING_RECORD(VPNStatsConnectErrorModel, vpnConnectTotalCount, vpnConnectFailedCount, lastVpnErrorCode,
                  lastVpnServerIp, lastVpnProtocol, lastTimestamp)
};
struct VPNStatsDnsErrorModel {
    std::int64_t dnsResolutionTotalCount = 0;
    std::int64_t dnsResolutionFailedCount = 0;
    std::optional<std::string> lastDnsErrorCode;
    std::optional<std::string> lastDnsErrorHostname;
    std::string lastDnsErrorProtocol;
    std::string lastDnsErrorServer;
    std::optional<double> lastTimestamp;
    CODING_RECORD(VPNStatsDnsErrorModel, dnsResolutionTotalCount, dnsResolutionFailedCount, lastDnsErrorCode,
                  lastDnsErrorHostname, lastDnsErrorProtocol, lastDnsErrorServer, lastTimestamp)
};

// MARK: features

/// Times without a network, and what the checks during them found.
struct VPNStatsNoNetworkModel {
    std::int64_t noNetEventCount = 0;
    std::int64_t successfullPingEventCount = 0;
    double totalDuration = 0;
    std::optional<double> lastTimestamp;
    std::optional<std::int64_t> checkLatencyAvgMs;
    std::optional<std::int64_t> checkLatencyMedianMs;
    std::optional<std::int64_t> checkPacketLossPct;
    std::optional<std::int64_t> checkBurstEventCount; // a burst is a row of failed checks
    std::optional<double> checkLastBurstStartTimestamp;
    std::optional<double> checkLastBurstEndTimestamp;
    std::optional<std::int64_t> checkLastBurstFailureCount;
    CODING_RECORD(VPNStatsNoNetworkModel, noNetEventCount, successfullPingEventCount, totalDuration, lastTimestamp,
                  checkLatencyAvgMs, checkLatencyMedianMs, checkPacketLossPct, checkBurstEventCount,
                  checkLastBurstStartTimestamp, checkLastBurstEndTimestamp, checkLastBurstFailureCount)
};

/// Its times are in milliseconds already.
struct VPNStatsPostQuantumSecurityModel {
    std::int64_t pqsActivatedCount = 0;
    std::int64_t pqsDeactivatedCount = 0;
    std::optional<std::int64_t> firstPQSActivationTimestamp;
    std::optional<std::int64_t> lastPQSActivationTimestamp;
    std::int64_t totalPQSConnectionDuration = 0;
    CODING_RECORD(VPNStatsPostQuantumSecurityModel, pqsActivatedCount, pqsDeactivatedCount, firstPQSActivationTimestamp,
                  lastPQSActivationTimestamp, totalPQSConnectionDuration)
};

/// Never stored.
struct VPNStatsUserRating {
    static constexpr std::int64_t eventCount = 1;
    std::int64_t negativeCount = 0;
    std::optional<std::string> negativeReason;
    std::optional<std::string> negativeComment;
    double timestamp = 0;
};

} // namespace kestovane
