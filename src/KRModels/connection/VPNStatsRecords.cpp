#include "KRModels/connection/VPNStatsRecords.h"

#include "KRModels/AppFoundation/StringHelpers.h"

namespace kestovane {

namespace {

std::optional<std::int64_t> milliseconds(std::optional<double> seconds) {
    return seconds ? toMilliseconds(*seconds) : std::nullopt;
}

} // namespace

KVVPNSessionStats makeSessionStats(const VPNStatsRecords& records) {
    KVVPNSessionStats stats;
    stats.sessionQuantumProof = records.isSessionQuantumProof;
    stats.connectionAttemptArray = records.autoProtocolAttempts;
    stats.osEvents = records.osEvents;
    stats.incomplete = records.incomplete;
    if (const auto& session = records.session) {
        stats.sessionId = session->id;
        stats.sessionProtocolPreferance = session->protocolPreference;
        stats.sessionOltremark = session->oltremark;
        stats.sessionVallorin = session->valLorin;
        stats.sessionKillSwitch = session->killSwitch;
        stats.sessionAutoConnect = session->autoConnect;
        stats.sessionIsMobileNetworkTrusted = session->isMobileNetworkTrusted;
        stats.sessionTrustedNetworkCount = session->trustedNetworkCount;
        stats.sessionBypassAppCount = session->bypassAppCount;
        stats.sessionRouteAppCount = session->routeAppCount;
        stats.sessionBypassAddressCount = session->bypassAddressCount;
        stats.sessionInvisibleOnLan = session->invisibleOnLan;
        stats.sessionSdnUnit = session->sdnUnit;
        stats.sessionRouteApp = session->routeApp;
        stats.sessionBypassApp = session->bypassApp;
        stats.sessionBypassAddress = session->bypassAddress;
        stats.sessionWebContentBlocker = session->webContentBlocker;
        stats.bytesSent = session->bytesSent;
        stats.bytesReceived = session->bytesReceived;
        stats.debugData = session->debugData;
    }
    if (const auto& app = records.app) {
        stats.appName = app->name;
        stats.appVersion = app->version;
        stats.appLanguage = app->language;
    }
    if (const auto& device = records.device) {
        stats.deviceBrand = device->brand;
        stats.deviceModel = device->model;
        stats.deviceOSVersion = device->osVersion;
    }
    if (const auto& source = records.source) {
        stats.sourceCountryCode = source->countryCode;
        stats.sourceRegion = source->region;
        stats.sourceCity = source->city;
        stats.sourceIsp = source->isp;
        stats.sourceRestricted = source->restricted;
        stats.sourceCurrentApiHost = source->currentApiHost;
    }
    if (const auto& vpnEntry = records.vpnEntry) {
        stats.vpnEntryCountryCode = vpnEntry->countryCode;
        stats.vpnEntryLocationName = vpnEntry->locationName;
        stats.vpnEntryServerHostname = vpnEntry->serverHostname;
        stats.vpnEntryServerIp = vpnEntry->serverIp;
    }
    if (const auto& vpnExit = records.vpnExit) {
        stats.vpnExitCountryCode = vpnExit->countryCode;
        stats.vpnExitLocationName = vpnExit->locationName;
        stats.vpnExitServerHostname = vpnExit->serverHostname;
        stats.vpnExitServerIp = vpnExit->serverIp;
    }
    if (const auto& connectIntent = records.connectIntent) {
        stats.connectIntentTimestamp = milliseconds(connectIntent->timestamp);
        stats.connectIntentTrigger = connectIntent->trigger;
    }
    if (const auto& connected = records.connected) {
        stats.connectedTimestamp = milliseconds(connected->timestamp);
        stats.connectedProtocol = connected->vpnProtocol;
    }
    if (const auto& cancelIntent = records.cancelIntent) {
        stats.cancelIntentTimestamp = milliseconds(cancelIntent->timestamp);
    }
    if (const auto& canceled = records.canceled) {
        stats.canceledTimestamp = milliseconds(canceled->timestamp);
    }
    if (const auto& unexpectedDisconnect = records.unexpectedDisconnect) {
        stats.unexpectedDisconnectEventCount = unexpectedDisconnect->eventCount;
        stats.unexpectedDisconnectLastTimestamp = milliseconds(unexpectedDisconnect->lastTimestamp);
        stats.unexpectedDisconnectLastServerIp = unexpectedDisconnect->lastServerIp;
    }
    if (const auto& reconnect = records.reconnect) {
        stats.reconnectEventCount = reconnect->eventCount;
        stats.reconnectLastTimestamp = milliseconds(reconnect->lastTimestamp);
    }
    if (const auto& waitForNetwork = records.waitForNetwork) {
        stats.waitForNetworkEventCount = waitForNetwork->eventCount;
        stats.waitForNetworkTotalDuration = milliseconds(waitForNetwork->totalDuration);
        stats.waitForNetworkLastTimestamp = milliseconds(waitForNetwork->lastTimestamp);
    }
    if (const auto& exitLocationDown = records.exitLocationDown) {
        stats.exitLocationDownEventCount = exitLocationDown->eventCount;
        stats.exitLocationDownTotalDuration = milliseconds(exitLocationDown->totalDuration);
        stats.exitLocationDownLastTimestamp = milliseconds(exitLocationDown->lastTimestamp);
    }
    if (const auto& pause = records.pause) {
        stats.pauseEventCount = pause->eventCount;
        stats.pauseTotalDuration = milliseconds(pause->totalDuration);
        stats.pauseLastTimestamp = milliseconds(pause->lastTimestamp);
    }
    if (const auto& dynamicIp = records.dynamicIp) {
        stats.dynamicIpEventCount = dynamicIp->eventCount;
        stats.dynamicIpErrorCount = dynamicIp->errorCount;
        stats.dynamicIpLastTimestamp = milliseconds(dynamicIp->lastTimestamp);
        stats.dynamicIpCurrentUnit = dynamicIp->unitType;
    }
    if (const auto& disconnectIntent = records.disconnectIntent) {
        stats.disconnectIntentTimestamp = milliseconds(disconnectIntent->timestamp);
        stats.disconnectIntentTrigger = disconnectIntent->trigger;
    }
    if (const auto& disconnected = records.disconnected) {
        stats.disconnectedTimestamp = milliseconds(disconnected->timestamp);
    }
    if (const auto& noNetwork = records.noNetwork) {
        stats.nonetEventCount = noNetwork->noNetEventCount;
        stats.nonetSuccessEventCount = noNetwork->successfullPingEventCount;
        stats.nonetTotalDuration = milliseconds(noNetwork->totalDuration);
        stats.nonetLastTimestamp = milliseconds(noNetwork->lastTimestamp);
        stats.nonetCheckLatencyAvgMs = noNetwork->checkLatencyAvgMs;
        stats.nonetCheckLatencyMedianMs = noNetwork->checkLatencyMedianMs;
        stats.nonetCheckPacketLossPct = noNetwork->checkPacketLossPct;
        stats.nonetCheckBurstEventCount = noNetwork->checkBurstEventCount;
        stats.nonetCheckLastBurstStartTimestamp = milliseconds(noNetwork->checkLastBurstStartTimestamp);
        stats.nonetCheckLastBurstEndTimestamp = milliseconds(noNetwork->checkLastBurstEndTimestamp);
        stats.nonetCheckLastBurstFailureCount = noNetwork->checkLastBurstFailureCount;
    }
    if (const auto& dnsError = records.dnsError) {
        stats.dnsErrorDnsResolutionTotalCount = dnsError->dnsResolutionTotalCount;
        stats.dnsErrorDnsResolutionFailedCount = dnsError->dnsResolutionFailedCount;
        stats.dnsErrorLastDnsErrorCode = dnsError->lastDnsErrorCode;
        stats.dnsErrorLastDnsErrorHostname = dnsError->lastDnsErrorHostname;
        stats.dnsErrorLastDnsErrorProtocol = dnsError->lastDnsErrorProtocol;
        stats.dnsErrorLastDnsErrorServer = dnsError->lastDnsErrorServer;
        stats.dnsErrorLastTimestamp = milliseconds(dnsError->lastTimestamp);
    }
    if (const auto& connectError = records.connectError) {
        stats.connectionErrorVpnConnectTotalCount = connectError->vpnConnectTotalCount;
        stats.connectionErrorVpnConnectFailedCount = connectError->vpnConnectFailedCount;
        stats.connectionErrorLastVpnErrorCode = connectError->lastVpnErrorCode;
        stats.connectionErrorLastVpnServerIp = connectError->lastVpnServerIp;
        stats.connectionErrorLastVpnProtocol = connectError->lastVpnProtocol;
        stats.connectionErrorLastTimestamp = milliseconds(connectError->lastTimestamp);
    }
    if (const auto& selfHeal = records.selfHeal) {
        stats.selfHealEventCount = selfHeal->eventCount;
        stats.selfHealLastTimestamp = milliseconds(selfHeal->lastTimestamp);
    }
    if (const auto& postQuantumSession = records.postQuantumSession) {
        stats.quantumEncryptionEstablishedEventCount = postQuantumSession->pqsActivatedCount;
        stats.quantumEncryptionDisabledEventCount = postQuantumSession->pqsDeactivatedCount;
        stats.quantumEncryptionEstablishedFirstTimestamp = postQuantumSession->firstPQSActivationTimestamp;
        stats.quantumEncryptionEstablishedLastTimestamp = postQuantumSession->lastPQSActivationTimestamp;
        stats.quantumEncryptionEstablishedTotalDuration = postQuantumSession->totalPQSConnectionDuration;
    }
    return stats;
}

} // namespace kestovane
