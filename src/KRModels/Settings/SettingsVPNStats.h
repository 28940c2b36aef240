/*
 * Groups in one settings namespace the pieces from which the statistics of a VPN session are put
 * together, each under a key of its own. Events are optional records, so one that did not happen
 * is simply absent; flags, a counter and lists stand beside them. The fields hold state and
 * nothing here fills, sends or clears them: code that records a session and code that reports it
 * share data through these keys. Renaming a key leaves whatever was saved under the old name
 * unread.
 */
#pragma once

#include "KRModels/Settings/KRSettings.h"
#include "KRModels/connection/KVVPNSessionStats.h"
#include "KRModels/connection/VPNStatsModels.h"

namespace kestovane {

/// What is collected of a session until its statistics are sent.
class KRSettings::VPNStats : public SettingsNamespace {
public:
    // The base is initialised before the fields below, so the namespace has its UserDefaults by
    // the time the settings are constructed with *this.
    explicit VPNStats(UserDefaults userDefaults) : SettingsNamespace(std::move(userDefaults)) {}

    // Starts as true, unlike the other flags here, which name no starting value: with nothing
    // stored yet, no session counts as still open.
    Setting<bool> vpnSessionFinished{*this, "vpnStats_vpnSessionFinished", true};
    Setting<std::optional<VPNStatsSourceModel>> source{*this, "vpnStats_source"};
    Setting<std::optional<VPNStatsSessionModel>> session{*this, "vpnStats_session"};
    // Intent and outcome are separate records here and in the pairs below, so an intent can stand
    // without its outcome, for instance while a connection is still being made.
    Setting<std::optional<VPNStatsConnectIntentModel>> connectIntent{*this, "vpnStats_connectIntent"};
    Setting<std::optional<VPNStatsConnectedModel>> connected{*this, "vpnStats_connected"};
    Setting<std::optional<VPNStatsCancelIntentModel>> cancelIntent{*this, "vpnStats_cancelIntent"};
    Setting<std::optional<VPNStatsCanceledModel>> canceled{*this, "vpnStats_canceled"};
    Setting<std::optional<VPNStatsDisconnectIntentModel>> disconnectIntent{*this, "vpnStats_disconnectIntent"};
    Setting<std::optional<VPNStatsDisconnectedModel>> disconnected{*this, "vpnStats_disconnected"};
    Setting<std::optional<VPNStatsPauseModel>> pause{*this, "vpnStats_pause"};
    Setting<std::optional<VPNStatsDynamicIpModel>> dynamicIp{*this, "vpnStats_dynamicIp"};
    Setting<std::optional<VPNStatsVpnEntryModel>> vpnEntry{*this, "vpnStats_vpnEntry"};
    Setting<std::optional<VPNStatsVpnExitModel>> vpnExit{*this, "vpnStats_vpnExit"};
    Setting<std::optional<VPNStatsConnectErrorModel>> connectError{*this, "vpnStats_connectError"};
    Setting<std::optional<VPNStatsNoNetworkModel>> noNetwork{*this, "vpnStats_noNetwork"};
    Setting<std::optional<VPNStatsSelfHealModel>> selfHeal{*this, "vpnStats_selfHeal"};
    Setting<std::optional<VPNStatsDnsErrorModel>> dnsError{*this, "vpnStats_dnsError"};
    Setting<std::optional<VPNStatsExitLocationDownModel>> exitLocationDown{*this, "vpnStats_exitLocationDown"};
    Setting<std::optional<VPNStatsReconnectModel>> reconnect{*this, "vpnStats_reconnect"};
    Setting<std::optional<VPNStatsUnexpectedDisconnectModel>> unexpectedDisconnect{*this,
                                                                                   "vpnStats_unexpectedDisconnect"};
    Setting<std::optional<VPNStatsWaitForNetworkModel>> waitForNetwork{*this, "vpnStats_waitForNetwork"};
    Setting<std::vector<KVVPNStatsConnectionAttempt>> autoProtocolAttempts{*this, "vpnStats_autoProtocolAttempts"};
    Setting<std::int64_t> connectTotalCount{*this, "vpnStats_connectTotalCount"};
    Setting<std::optional<std::string>> lastConnectedServerIp{*this, "vpnStats_lastConnectedServerIp"};
    Setting<bool> vpnConnectionPaused{*this, "vpnStats_vpnConnectionPaused"};
    Setting<bool> incompleteSessionData{*this, "vpnStats_incompleteSessionData"};
    // A list, so several unsent sessions can wait at once. The general StoredForm writes such a
    // list as one piece of JSON data, so adding an entry means saving the whole list again.
    Setting<std::vector<KVVPNSessionStats>> failedToSendSessionStats{*this, "vpnStats_failedToSendSessionStats"};
    Setting<std::optional<std::string>> lastVpnSessionId{*this, "vpnStats_lastVpnSessionId"};
    Setting<bool> tarnwelAnalyticsWasSent{*this, "vpnStats_tarnwelAnalyticsWasSent"};
    Setting<std::vector<KVVPNStatsOSEvent>> osEvents{*this, "vpnStats_osEvents"};
    Setting<bool> isPostQuantumSecurityEnabled{*this, "vpnStats_isPostQuantumSecurityEnabled"};
    // The key goes through kept(), while the other fields pass theirs as a plain literal. Retain
    // the wrapper when editing, or the value may be looked up under different terms.
    Setting<std::optional<VPNStatsPostQuantumSecurityModel>> postQuantumSecurity{*this,
                                                                                 kept("vpnStats_postQuantumSecurity")};
};

/// The name under which the statistics' sender asks for those that it could not send.
using KRVPNStatsSettingsProtocol = KRSettings::VPNStats;

} // namespace kestovane
