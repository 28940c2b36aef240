/*
 * Collects what was noted of a session piece by piece and declares the function that turns the
 * pieces into one statistics record. Nearly all members are optional and start out empty, so a
 * piece that was never noted stays distinguishable from one noted with zero or default values.
 */
#pragma once

#include "KRModels/connection/KVVPNSessionStats.h"
#include "KRModels/connection/VPNStatsModels.h"

namespace kestovane {

/// All that was noted of one session.
struct VPNStatsRecords {
    std::optional<VPNStatsSourceModel> source;
    std::optional<VPNStatsSessionModel> session;
    std::optional<VPNStatsAppModel> app;
    std::optional<VPNStatsDeviceModel> device;
    std::optional<VPNStatsConnectIntentModel> connectIntent;
    std::optional<VPNStatsConnectedModel> connected;
    std::optional<VPNStatsCancelIntentModel> cancelIntent;
    std::optional<VPNStatsCanceledModel> canceled;
    std::optional<VPNStatsDisconnectIntentModel> disconnectIntent;
    std::optional<VPNStatsDisconnectedModel> disconnected;
    std::optional<VPNStatsPauseModel> pause;
    std::optional<VPNStatsDynamicIpModel> dynamicIp;
    std::optional<VPNStatsVpnEntryModel> vpnEntry;
    std::optional<VPNStatsVpnExitModel> vpnExit;
    std::optional<VPNStatsConnectErrorModel> connectError;
    std::optional<VPNStatsNoNetworkModel> noNetwork;
    std::optional<VPNStatsSelfHealModel> selfHeal;
    std::optional<VPNStatsDnsErrorModel> dnsError;
    std::optional<VPNStatsExitLocationDownModel> exitLocationDown;
    std::optional<VPNStatsReconnectModel> reconnect;
    std::optional<VPNStatsUnexpectedDisconnectModel> unexpectedDisconnect;
    std::optional<VPNStatsWaitForNetworkModel> waitForNetwork;
    // Absent and empty are different states here: no value means that no list was set, while an
    // empty vector is a list without entries. The same holds for `osEvents`.
    std::optional<std::vector<KVVPNStatsConnectionAttempt>> autoProtocolAttempts;
    std::optional<std::vector<KVVPNStatsOSEvent>> osEvents;
    std::optional<bool> incomplete; // some of it is missing
    std::optional<VPNStatsPostQuantumSecurityModel> postQuantumSession;
    // Unlike `incomplete`, which can also be unset, this has two states only, so a session for
    // which nobody set it reads as false.
    bool isSessionQuantumProof = false;
};

/// The record that the statistics service gets. Times that milliseconds can't tell are absent.
KVVPNSessionStats makeSessionStats(const VPNStatsRecords& records);

} // namespace kestovane
