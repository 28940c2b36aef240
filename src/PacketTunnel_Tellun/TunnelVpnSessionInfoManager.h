#pragma once
// Keeps the record of the session for as long as the process lives: in memory, and stored in the tunnel's preferences.
// The application makes the record and reads it back; every tunnel service reports here what happened to the session.

#include "KRVPNShared/TunnelPreferences.h"
#include "KRVPNTellunShared/TellunSelfHealingTelemetryHandler.h"
#include "platform/Queue.h"

#include <mutex>
#include <source_location>

namespace kestovane {

/// Safe from any thread. Most changes reach the preferences at once, the rest within 15 seconds; never when another
/// session's record has been stored meanwhile. Without a record, changes of it do nothing.
class TunnelVpnSessionInfoManager : public TellunSelfHealingTelemetryRecording {
    using Site = std::source_location;

public:
    using Session = std::shared_ptr<VpnSessionInfo>;

    explicit TunnelVpnSessionInfoManager(platform::Clock& clock = platform::Clock::system());

    /// Taken by every operation; whoever reads or changes the record itself holds it meanwhile.
    std::recursive_mutex lock;

    /// One object for all: the stored record the first time, null when there is none.
    Session vpnSessionInfo();
    /// Replaces the record in memory only.
    void setVpnSessionInfo(Session session);
    /// Replaces the record, and the stored one whatever session it belongs to.
    void setVpnSessionInfo(Session session, const Site& site);
    void cleanVpnSessionInfo(const Site& site = Site::current());
    /// The next reader gets the stored record.
    void invalidateInMemorySession();
    void saveSession();

    /// The record's JSON, or null's.
    std::optional<platform::Bytes> encodedVpnSessionInfo();
    /// The same, after which the session is over and its record gone; a record that can't be encoded stays.
    std::optional<platform::Bytes> encodeAndCompleteVpnSessionInfo();

    // The session's life. The identifier is that of a start which the application asked for.
    void startTunnel(const std::optional<std::string>& with);
    void vpnConnected(const std::optional<std::string>& with);
    void stopTunnel(int reason);
    void sleep();
    void wake();

    // Addresses, transport and interface.
    /// The next connection goes there. Tells the product's other programs.
    void serverFound(const std::string& address);
    void newEndpointsResolved(const std::vector<std::string>& toIPs);
    void newOpenVpnIpResolved(const std::optional<std::string>& ip);
    void tunnelIsHealed(const std::vector<std::string>& withIPs);
    void setAvailableServerIps(const std::vector<std::string>& ips);
    void setUsedTellunControlTransport(ControlTransportPreference transport);
    std::optional<ControlTransportPreference> lastUsedTellunControlTransport();
    void setDiscoveredLinkMTU(std::int32_t mtu);
    void setTunnelInterfaceName(const std::optional<std::string>& name);

    // Self-healing, keys and handshakes.
    void selfHealingStarted() override;
    void selfHealingSuccessful() override;
    void selfHealPublicKeyMissmatched();
    void wireguardHandshakeFail();
    void validateClientKeyStarted();
    void validateClientKeySuccess();
    void wgNewKeysReconfigured();
    void wgStartServerReconfigure();
    void wgNewServerReconfigured();
    void handshakeErrorGapCount();
    void shouldValidateClientKey(bool should);

    // Network checks and names.
    void noNetDetected(const std::vector<platform::Error>& with);
    void noNetCheckSuccessful();
    void noNetCheckCompleted(const VPNNoNetCheckRoundResult& with);
    void dnsResolutionFailed(const std::optional<std::string>& hostname, const std::string& error);

    // Bytes, addresses that changed, and rerouting.
    void updateTransferredData(const TunnelTransferredData& current);
    TunnelTransferredData getSessionTransferredData();
    void saveIpChangeEvent(const IPChangeEvent& event);
    std::optional<DARESettings> currentDareSettings();
    void updateDareSettings(const DARESettings& settings);

private:
    using Guard = std::lock_guard<std::recursive_mutex>;
    double now() const { return clock_.date().secondsSince1970; }
    /// Runs `body` on the record when there is one.
    template <class F>
    void change(const F& body, bool save);
    void count(std::int64_t VpnSessionInfo::* counter, bool save = false);
    void startSaveTimer();
    void logVpnSessionMutation(const VpnSessionInfo* from, const VpnSessionInfo* to, const std::string& reason,
                               const std::string& callStack = {});

    platform::Clock& clock_;
    Session session_;
    TunnelPreferences tunnelPreferences_;
    platform::Source saveTimer_;
    platform::Queue timerQueue_; // last: its thread ends before the rest goes
};

} // namespace kestovane
