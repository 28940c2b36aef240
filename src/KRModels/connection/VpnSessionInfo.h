#pragma once
// The record of one VPN session that the application and the tunnel share. The application makes it and sends it as
// JSON; the tunnel counts the session's events into it and sends it back.

#include "AsyncVanto/QueueProtectedArray.h"
#include "KRModels/api/KRABTest.h"
#include "KRModels/connection/ControlTransportPreference.h"
#include "KRModels/connection/DARESettings.h"
#include "KRModels/connection/VPNNoNetTelemetry.h"
#include "KRModels/connection/VPNServerData.h"
#include "KRModels/features/ConnectionEventSource.h"
#include "platform/Clock.h"

namespace kestovane {

struct PostQuantumSecuritySessionState {
    bool isPQSActive = false;
    double timestamp = 0;
    CODING_RECORD(PostQuantumSecuritySessionState, isPQSActive, timestamp)
};

/// One object serves a whole session: hold it by a shared pointer. The lists are safe from any thread, and copies of
/// a list are the same list; all else is guarded by the owner's lock. Time stamps are seconds since 1970.
class VpnSessionInfo {
public:
    VpnSessionInfo() = default; // to be read into
    VpnSessionInfo(std::string id, KRVPNProtocol vpnProtocol, TransportProtocol transportProtocol,
                   bool isAutomaticProtocol, DARESettings dareSettings);
    VpnSessionInfo(VpnSessionInfo&&) = default;
    VpnSessionInfo& operator=(VpnSessionInfo&&) = default;

    // Settled by the application.
    const std::string& id() const { return id_; }
    KRVPNProtocol vpnProtocol() const { return vpnProtocol_; }
    bool isAutomaticProtocol() const { return isAutomaticProtocol_; }
    TransportProtocol transportProtocol() const { return transportProtocol_; }

    // The connection.
    std::optional<platform::Date> firstConnectionDate;
    std::optional<QueueProtectedArray<std::string>> availableServerIps;
    std::optional<VPNServerData> vpnServer;
    std::optional<ConnectionEventSource> connectSource;
    QueueProtectedArray<std::int64_t> stopTunnelReasons; // the system's numbers
    QueueProtectedArray<platform::Date> wakeDates;
    QueueProtectedArray<platform::Date> sleepDates;
    std::int64_t startTunnelCount = 0;
    std::int64_t startTunnelWithIdCount = 0;
    double connnectedTime = 0; // seconds

    // Lost and regained networks.
    std::int64_t noNetEventCount = 0;
    std::optional<double> noNetEventLastTimestamp;
    std::int64_t connectingAfterConnectOnDemand = 0;
    std::optional<double> lastConnectingAfterConnectOnDemandTimestamp;
    std::int64_t reconnectIntentCount = 0;
    std::int64_t connectedAfterReconnectIntentCount = 0;
    std::int64_t noNetTimeoutEventCount = 0;
    std::int64_t noNetCheckSuccessfulEventCount = 0;
    std::optional<double> noNetCheckSuccessfulLastTimestamp;
    VPNNoNetTelemetry noNetTelemetry;

    // Bytes, keys and self-healing.
    std::optional<std::int64_t> bytesSent; // of other tunnels: Tellun's leaves both out
    std::optional<std::int64_t> bytesReceived;
    std::int64_t successSelfHealCount = 0;
    double lastSuccessSelfHealTimestamp = 0; // 0: none yet
    std::int64_t selfHealCount = 0;
    std::optional<double> lastSelfHealTimestamp;
    std::int64_t wireguardHandshakeFailCount = 0;
    std::int64_t connectedAfterConnectOnDemand = 0;
    std::int64_t validateClientKeyCount = 0;
    std::int64_t validateClientKeySuccessCount = 0;
    std::int64_t wgNewKeysReconfigured = 0;
    std::int64_t wgStartServerReconfigure = 0;
    std::int64_t wgNewServerReconfigured = 0;
    std::int64_t totalActiveSessionTime = 0; // seconds
    std::int64_t totalSleepSessionTime = 0;  // seconds
    std::int64_t totalSleepCount = 0;
    std::int64_t totalWakeCount = 0;
    std::int64_t handshakeErrorGapCount = 0;
    std::int64_t selfHealPublicKeyMissmatchCount = 0;
    bool peer2Exists = false;
    bool shouldValidateKey = false;

    // Rotating addresses, names and post-quantum security.
    std::int64_t ipRotatorEventCount = 0;
    std::int64_t ipRotatorErrorCount = 0;
    std::optional<bool> isIPRotatorAvailable;
    std::optional<double> ipRotatorLastTimestamp;
    std::int64_t dnsResolutionFailCount = 0;
    std::optional<std::string> lastDnsResolutionError;
    std::optional<std::string> lastDnsHostnameFailedToResolve;
    std::optional<double> lastDnsResolutionFailTimestamp;
    bool isPostQuantumSecureConnection = false;
    QueueProtectedArray<PostQuantumSecuritySessionState> pqsSessionStates;
    QueueProtectedArray<std::optional<std::string>> ips; // dialled, in order; see `appendDialedIp`
    std::optional<std::string> peer2Ip;
    DARESettings dareSettings;
    QueueProtectedArray<KRABTest> abTests;
    std::optional<ControlTransportPreference> usedTellunControlTransport;
    std::optional<std::int32_t> discoveredLinkMTU;
    std::optional<std::string> tunnelInterfaceName;

    /// Replaces the whole list, in all copies of this record.
    void setAvailableServerIps(const std::vector<std::string>&);
    /// Leaves out an absent address, and one that is the last already.
    void appendDialedIp(const std::optional<std::string>&);
    std::optional<std::string> getLatestIp() const;
    std::optional<platform::Date> getLatestWakeTime() const;
    /// How many of a hundred checks found no network; nothing without a check.
    std::optional<std::int64_t> getNoNetRate() const;
    bool isCustomSession() const { return vpnServer && vpnServer->isCustom(); }

    // "1h 1min 1s"
    std::string getTotalActiveTimeDescription() const;
    std::string getTotalSleepTimeDescription() const;
    std::string getTotalTimeDescription() const;
    std::optional<std::string> getTimeFromFirstConnect(const platform::Clock& = platform::Clock::system()) const;

private:
    std::string id_;
    KRVPNProtocol vpnProtocol_ = defaultVPNProtocol;
    bool isAutomaticProtocol_ = false;
    TransportProtocol transportProtocol_ = TransportProtocol::udp;

public:
    CODING_RECORD(VpnSessionInfo, id_, firstConnectionDate, availableServerIps, vpnProtocol_, isAutomaticProtocol_,
                  transportProtocol_, vpnServer, connectSource, stopTunnelReasons, wakeDates, sleepDates,
                  startTunnelCount, startTunnelWithIdCount, connnectedTime, noNetEventCount, noNetEventLastTimestamp,
                  connectingAfterConnectOnDemand, lastConnectingAfterConnectOnDemandTimestamp, reconnectIntentCount,
                  connectedAfterReconnectIntentCount, noNetTimeoutEventCount, noNetCheckSuccessfulEventCount,
                  noNetCheckSuccessfulLastTimestamp, noNetTelemetry, bytesSent, bytesReceived, successSelfHealCount,
                  lastSuccessSelfHealTimestamp, selfHealCount, lastSelfHealTimestamp, wireguardHandshakeFailCount,
                  connectedAfterConnectOnDemand, validateClientKeyCount, validateClientKeySuccessCount,
                  wgNewKeysReconfigured, wgStartServerReconfigure, wgNewServerReconfigured, totalActiveSessionTime,
                  totalSleepSessionTime, totalSleepCount, totalWakeCount, handshakeErrorGapCount,
                  selfHealPublicKeyMissmatchCount, peer2Exists, shouldValidateKey, ipRotatorEventCount,
                  ipRotatorErrorCount, isIPRotatorAvailable, ipRotatorLastTimestamp, dnsResolutionFailCount,
                  lastDnsResolutionError, lastDnsHostnameFailedToResolve, lastDnsResolutionFailTimestamp,
                  isPostQuantumSecureConnection, pqsSessionStates, ips, peer2Ip, dareSettings, abTests,
                  usedTellunControlTransport, discoveredLinkMTU, tunnelInterfaceName)
    static constexpr std::string_view codingDefaults[] = {"noNetTelemetry"};
};

} // namespace kestovane
