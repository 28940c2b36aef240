/*
 * Changes the session's record under one recursive lock and decides when the result is stored.
 * Most reports go through change(), which fetches the record, lets a lambda alter it in place and,
 * if asked, calls saveSession(); that one writes only while the stored record has the same
 * identifier. A repeating timer saves what was changed in memory alone; it runs from construction
 * or waking until sleep or stop. Byte counts, address changes and the last transport and link MTU
 * are also kept as preferences of their own, beside the record.
 */
#include "PacketTunnel_Tellun/TunnelVpnSessionInfoManager.h"

#include "BundleUtils/BuildFlavour.h"
#include "KRVPNShared/DarwinNotifications.h"
#include "PacketTunnel_Tellun/LogTunnel.h"
#include "VantoNetworking/PingError.h"
#include "coding/Json.h"

#include <algorithm>
#include <execinfo.h>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace kestovane {

using namespace std::chrono_literals;
using Info = VpnSessionInfo;
using Session = TunnelVpnSessionInfoManager::Session;

namespace {

constexpr auto saveInterval = 15s;

// Cuts the fraction off, towards zero: 59.9 becomes 59. It happens to each stretch before it is
// added, so the totals can fall a little short of the real time.
std::int64_t wholeSeconds(double interval) { return static_cast<std::int64_t>(interval); }

std::string callStack(int depth) {
    void* frames[16];
    // The first two frames are left out below, hence the 2 added here: a depth of 6 captures up to
    // 8 frames and prints those from 2 to 7. The array caps it at 16.
    const int count = ::backtrace(frames, std::min<int>(2 + depth, std::size(frames)));
    char** symbols = ::backtrace_symbols(frames, count);
    std::vector<std::string> lines;
    for (int i = 2; symbols && i < count; ++i) lines.emplace_back(symbols[i]);
    // backtrace_symbols allocates the array and its texts as one block, so this one call frees
    // both; after a failure the pointer is null, which free accepts.
    std::free(symbols);
    return fmt::format("{}", fmt::join(lines, " <- "));
}

std::string serverDescription(const VpnSessionInfo* session) {
    if (!session || !session->vpnServer) return "nil";
    const VPNServerData& server = *session->vpnServer;
    std::string key = "nil";
    if (server.pubKey && !server.pubKey->empty()) {
        // Only the ends of the key reach the log: "abcdefghijkl" is shown as "abcd…ijkl". The
        // minimum keeps both substr calls in range for a key shorter than four characters.
        const std::size_t shown = std::min<std::size_t>(4, server.pubKey->size());
        key = server.pubKey->substr(0, shown) + "…" + server.pubKey->substr(server.pubKey->size() - shown);
    }
    return fmt::format("[address={}, pubKey={}, country={}]", server.serverAddress, key,
                       server.countryCode.value_or("?"));
}

/// What makes two records those of one session with one server.
auto identity(const VpnSessionInfo* session) {
    using Text = std::optional<std::string>;
    const VPNServerData* server = session && session->vpnServer ? &*session->vpnServer : nullptr;
    // Counters, dates and dialed addresses are left out, so changes of those don't count as
    // another identity. A missing text differs from an empty one, and two missing records are
    // equal.
    return std::tuple(session ? Text(session->id()) : Text(), server ? Text(server->serverAddress) : Text(),
                      server ? server->pubKey : Text(), server ? server->countryCode : Text());
}

std::string functionAndPlace(const std::source_location& site) {
    return fmt::format("{} at {}:{}", site.function_name(), site.file_name(), site.line());
}

} // namespace

TunnelVpnSessionInfoManager::TunnelVpnSessionInfoManager(platform::Clock& clock)
    : clock_(clock), timerQueue_("session information", clock) {
    // Nobody else has the object yet, but the timer's thread may run as soon as the timer exists;
    // the lock keeps saveSession() out until saveTimer_ is assigned.
    Guard guard(lock);
    startSaveTimer();
}

// MARK: the record

Session TunnelVpnSessionInfoManager::vpnSessionInfo() {
    Guard guard(lock);
    // That nothing is stored isn't remembered: with no record, each call asks the preferences
    // again, and so picks one up once it has been stored.
    if (!session_) session_ = tunnelPreferences_.vpnSessionInfo.get();
    return session_;
}

void TunnelVpnSessionInfoManager::setVpnSessionInfo(Session session) {
    Guard guard(lock);
    // Has to come before the assignment, since it compares the old record with the new one. This
    // overload is given no call site, so the call stack stands in for it.
    logVpnSessionMutation(session_.get(), session.get(), "vpnSessionInfo setter", callStack(6));
    session_ = std::move(session);
}

void TunnelVpnSessionInfoManager::setVpnSessionInfo(Session session, const Site& site) {
    Guard guard(lock);
    logVpnSessionMutation(session_.get(), session.get(), "setVpnSessionInfo via " + functionAndPlace(site));
    session_ = std::move(session);
    // Written without saveSession()'s comparison of identifiers, which would refuse a new session
    // while the old one is still stored.
    tunnelPreferences_.vpnSessionInfo.set(session_);
    logTunnel("setVpnSessionInfo() tunnelPreferences vpnSessionInfo overriden");
}

void TunnelVpnSessionInfoManager::cleanVpnSessionInfo(const Site& site) {
    Guard guard(lock);
    logVpnSessionMutation(session_.get(), nullptr, "cleanVpnSessionInfo via " + functionAndPlace(site));
    session_ = nullptr;
    // Both copies have to go: if only the one in memory were dropped, the next vpnSessionInfo()
    // would load the stored one again.
    tunnelPreferences_.clear();
    logTunnel("cleanVpnSessionInfo() tunnelPreferences cleared");
}

// Saves nothing first, so changes made in memory since the last save are dropped with the object.
// Whoever still holds the old pointer keeps an object that is no longer the record.
void TunnelVpnSessionInfoManager::invalidateInMemorySession() {
    Guard guard(lock);
    if (!session_) return;
    logTunnel("invalidateInMemorySession() dropping in-memory VpnSessionInfo so the next getter "
              "hydrates from shared UserDefaults");
    session_ = nullptr;
}

void TunnelVpnSessionInfoManager::saveSession() {
    Guard guard(lock);
    const Session session = vpnSessionInfo();
    if (!session) return;
    const Session stored = tunnelPreferences_.vpnSessionInfo.get();
    // Keeps an old session from overwriting a newer one: with A in memory and B stored, nothing is
    // written. No stored record counts as a mismatch too, so a record that was cleared from the
    // preferences isn't brought back by a late save.
    if (stored && stored->id() == session->id()) {
        tunnelPreferences_.vpnSessionInfo.set(session);
        logTunnel("saveSession() tunnelPreferences vpnSessionInfo overriden");
    } else {
        logTunnelWarning("saveSession() skipped – session {} is no longer the current one (stored={})", session->id(),
                         stored ? stored->id() : "nil");
    }
}

std::optional<platform::Bytes> TunnelVpnSessionInfoManager::encodedVpnSessionInfo() {
    Guard guard(lock);
    const Session session = vpnSessionInfo();
    // Without a record the result is the four bytes of JSON's null, not an empty optional.
    const std::string json = session ? coding::toJson(*session) : "null";
    return platform::Bytes(json.begin(), json.end());
}

std::optional<platform::Bytes> TunnelVpnSessionInfoManager::encodeAndCompleteVpnSessionInfo() {
    // Held across both steps, so that no report can change the record after it was encoded and be
    // lost when it is cleaned.
    Guard guard(lock);
    auto encoded = encodedVpnSessionInfo();
    if (encoded) cleanVpnSessionInfo();
    return encoded;
}

void TunnelVpnSessionInfoManager::logVpnSessionMutation(const VpnSessionInfo* from, const VpnSessionInfo* to,
                                                        const std::string& reason, const std::string& callStack) {
    if (identity(from) == identity(to)) return;
    std::string line =
        fmt::format("vpnSessionInfo server identity changed via {}. id: {} -> {}, server: {} -> {}", reason,
                    from ? from->id() : "nil", to ? to->id() : "nil", serverDescription(from), serverDescription(to));
    if (!callStack.empty()) line += " | callStack: " + callStack;
    // The line is passed as an argument, not as the format, because symbols and function names may
    // contain braces.
    logTunnelWarning("{}", line);
}

void TunnelVpnSessionInfoManager::startSaveTimer() {
    saveTimer_ = timerQueue_.every(saveInterval, saveInterval, [this] { saveSession(); });
}

template <class F>
void TunnelVpnSessionInfoManager::change(const F& body, bool save) {
    // Held from the lookup to the save, so the timer can't store a half-changed record. The calls
    // inside take the lock again, which works only because it is recursive; `body` may therefore
    // call other methods of this class as well.
    Guard guard(lock);
    if (const Session session = vpnSessionInfo()) body(*session);
    if (save) saveSession();
}

// The pointer to member picks the field, so one function serves all the plain counters.
void TunnelVpnSessionInfoManager::count(std::int64_t VpnSessionInfo::* counter, bool save) {
    change([&](Info& info) { ++(info.*counter); }, save);
}

// MARK: the session's life

void TunnelVpnSessionInfoManager::startTunnel(const std::optional<std::string>& with) {
    Guard guard(lock);
    // A start with an identifier must count on the stored record, not on one left in memory from
    // earlier; change() below loads it afresh.
    if (with) invalidateInMemorySession();
    change(
        [&](Info& info) {
            ++info.startTunnelCount;
            if (with) ++info.startTunnelWithIdCount;
            // Before the first connection there is nothing to reconnect, so only the start itself
            // is counted. Once that date is set, a start without an identifier raises
            // startTunnelCount and connectingAfterConnectOnDemand by one each.
            if (!info.firstConnectionDate) return;
            if (with) {
                ++info.reconnectIntentCount;
            } else {
                ++info.connectingAfterConnectOnDemand;
                info.lastConnectingAfterConnectOnDemandTimestamp = now();
            }
        },
        true);
}

void TunnelVpnSessionInfoManager::vpnConnected(const std::optional<std::string>& with) {
    change(
        [&](Info& info) {
            // The date is set once and marks the session as having been connected; later
            // connections only raise one of the two counters, chosen by whether an identifier came
            // with them.
            if (!info.firstConnectionDate)
                info.firstConnectionDate = clock_.date();
            else
                ++(with ? info.connectedAfterReconnectIntentCount : info.connectedAfterConnectOnDemand);
        },
        true);
}

void TunnelVpnSessionInfoManager::stopTunnel(int reason) {
    Guard guard(lock);
    // From here on the record is stored only by calls that ask for it, such as the change() below.
    saveTimer_.cancel();
    change(
        [&](Info& info) {
            // The running stretch began at the last wake, or at the first connection if there was
            // none. Connected at second 100 and stopped at 160.9 without a wake, it adds 60; never
            // connected, it adds nothing, but the reason is still recorded.
            const auto active = info.wakeDates.isEmpty() ? info.firstConnectionDate : info.wakeDates.last();
            if (active) info.totalActiveSessionTime += wholeSeconds(clock_.date() - *active);
            info.stopTunnelReasons.append(reason);
        },
        true);
}

void TunnelVpnSessionInfoManager::sleep() {
    Guard guard(lock);
    saveTimer_.cancel();
    change(
        [&](Info& info) {
            // Has to be read before this sleep is appended, or the first sleep would no longer be
            // recognised. Connected at 0, asleep at 100, awake at 400 and asleep at 450, the
            // active time grows by 100 and then by 50.
            const auto active = info.sleepDates.isEmpty() ? info.firstConnectionDate : info.wakeDates.last();
            if (active) info.totalActiveSessionTime += wholeSeconds(clock_.date() - *active);
            info.sleepDates.append(clock_.date());
        },
        true);
}

void TunnelVpnSessionInfoManager::wake() {
    Guard guard(lock);
    startSaveTimer();
    change(
        [&](Info& info) {
            // Read once, so that the recorded date and the end of the sleep are the same moment:
            // asleep at 100 and awake at 400 adds 300.
            const platform::Date woken = clock_.date();
            info.wakeDates.append(woken);
            if (const auto slept = info.sleepDates.last()) info.totalSleepSessionTime += wholeSeconds(woken - *slept);
        },
        true);
}

// MARK: addresses, transport and interface

void TunnelVpnSessionInfoManager::serverFound(const std::string& address) {
    newEndpointsResolved({address});
    setAvailableServerIps({address});
    // The two calls above change memory only. The save has to precede the notification, so that a
    // program which reacts to it can already read the new addresses from the preferences.
    saveSession();
    DarwinNotifications::tunnelServerIpsChanged.post();
}

void TunnelVpnSessionInfoManager::newEndpointsResolved(const std::vector<std::string>& toIPs) {
    if (toIPs.empty()) return;
    change(
        [&](Info& info) {
            // Only the first two addresses are used: of {a, b, c}, a is recorded as dialed, b
            // becomes peer2Ip and c is ignored. With a single address peer2Ip keeps its earlier
            // value.
            info.appendDialedIp(toIPs[0]);
            if (toIPs.size() > 1) info.peer2Ip = toIPs[1];
        },
        false);
}

void TunnelVpnSessionInfoManager::newOpenVpnIpResolved(const std::optional<std::string>& ip) {
    change([&](Info& info) { info.appendDialedIp(ip); }, false);
}

void TunnelVpnSessionInfoManager::tunnelIsHealed(const std::vector<std::string>& withIPs) {
    Guard guard(lock);
    const Session session = vpnSessionInfo();
    // Built before the new endpoints are added, while the latest address is still the one that was
    // left. Without an earlier address there is no change to record.
    if (!kDIRECT && session && session->vpnServer && !session->ips.isEmpty())
        saveIpChangeEvent(
            IPChangeEvent(session->vpnServer->serverAddress, session->getLatestIp().value_or(""), clock_.date()));
    newEndpointsResolved(withIPs);
    // Its save also stores the endpoints, which newEndpointsResolved() left in memory.
    count(&Info::successSelfHealCount, true);
}

void TunnelVpnSessionInfoManager::setAvailableServerIps(const std::vector<std::string>& ips) {
    change([&](Info& info) { info.setAvailableServerIps(ips); }, false);
}

void TunnelVpnSessionInfoManager::setUsedTellunControlTransport(ControlTransportPreference transport) {
    Guard guard(lock);
    logTunnel("Stamping used Tellun control transport: {}", coding::rawValue(transport));
    change([&](Info& info) { info.usedTellunControlTransport = transport; }, true);
    // Set even when there is no record, and read back by lastUsedTellunControlTransport() without
    // consulting one.
    tunnelPreferences_.lastUsedTellunControlTransport.set(transport);
}

std::optional<ControlTransportPreference> TunnelVpnSessionInfoManager::lastUsedTellunControlTransport() {
    Guard guard(lock);
    return tunnelPreferences_.lastUsedTellunControlTransport.get();
}

void TunnelVpnSessionInfoManager::setDiscoveredLinkMTU(std::int32_t mtu) {
    Guard guard(lock);
    logTunnel("Stamping discovered link MTU: {}", mtu);
    change([&](Info& info) { info.discoveredLinkMTU = mtu; }, true);
    // Kept apart from the record, like the transport above, so it is set even when change() found
    // none.
    tunnelPreferences_.lastDiscoveredLinkMTU.set(mtu);
}

void TunnelVpnSessionInfoManager::setTunnelInterfaceName(const std::optional<std::string>& name) {
    change([&](Info& info) { info.tunnelInterfaceName = name; }, true);
}

// MARK: self-healing, keys and handshakes

void TunnelVpnSessionInfoManager::selfHealingStarted() {
    change(
        [&](Info& info) {
            ++info.selfHealCount;
            info.lastSelfHealTimestamp = now();
        },
        false);
}

void TunnelVpnSessionInfoManager::selfHealingSuccessful() {
    change(
        [&](Info& info) {
            ++info.successSelfHealCount;
            info.lastSuccessSelfHealTimestamp = now();
        },
        true);
}

void TunnelVpnSessionInfoManager::selfHealPublicKeyMissmatched() {
    count(&Info::selfHealPublicKeyMissmatchCount, true);
}
// This counter and the ones after it use count()'s default and stay in memory until something
// saves the record.
void TunnelVpnSessionInfoManager::wireguardHandshakeFail() { count(&Info::wireguardHandshakeFailCount); }
void TunnelVpnSessionInfoManager::validateClientKeyStarted() { count(&Info::validateClientKeyCount); }
void TunnelVpnSessionInfoManager::validateClientKeySuccess() { count(&Info::validateClientKeySuccessCount); }
void TunnelVpnSessionInfoManager::wgNewKeysReconfigured() { count(&Info::wgNewKeysReconfigured); }
void TunnelVpnSessionInfoManager::wgStartServerReconfigure() { count(&Info::wgStartServerReconfigure); }
void TunnelVpnSessionInfoManager::wgNewServerReconfigured() { count(&Info::wgNewServerReconfigured); }
void TunnelVpnSessionInfoManager::handshakeErrorGapCount() { count(&Info::handshakeErrorGapCount); }

void TunnelVpnSessionInfoManager::shouldValidateClientKey(bool should) {
    Guard guard(lock);
    const Session session = vpnSessionInfo();
    // An unchanged value returns early and spares a write to the preferences.
    if (!session || session->shouldValidateKey == should) return;
    session->shouldValidateKey = should;
    saveSession();
}

// MARK: network checks and names

void TunnelVpnSessionInfoManager::noNetDetected(const std::vector<platform::Error>& with) {
    // One timeout among the errors is enough, and several still count once: two timeouts and
    // another error raise both counters by one. An empty list raises only noNetEventCount.
    const bool timedOut = std::ranges::any_of(
        with, [](const auto& error) { return error.is(VantoNetworking::PingError::responseTimeout); });
    change(
        [&](Info& info) {
            if (timedOut) ++info.noNetTimeoutEventCount;
            ++info.noNetEventCount;
            info.noNetEventLastTimestamp = now();
        },
        false);
}

void TunnelVpnSessionInfoManager::noNetCheckSuccessful() {
    change(
        [&](Info& info) {
            ++info.noNetCheckSuccessfulEventCount;
            info.noNetCheckSuccessfulLastTimestamp = now();
        },
        false);
}

void TunnelVpnSessionInfoManager::noNetCheckCompleted(const VPNNoNetCheckRoundResult&) {}

void TunnelVpnSessionInfoManager::dnsResolutionFailed(const std::optional<std::string>& hostname,
                                                      const std::string& error) {
    change(
        [&](Info& info) {
            ++info.dnsResolutionFailCount;
            info.lastDnsHostnameFailedToResolve = hostname;
            info.lastDnsResolutionError = error;
            info.lastDnsResolutionFailTimestamp = now();
        },
        false);
}

// MARK: bytes, changed addresses and rerouting

void TunnelVpnSessionInfoManager::updateTransferredData(const TunnelTransferredData& current) {
    Guard guard(lock);
    TunnelTransferredData stored = getSessionTransferredData();
    // A counter that fell has been restarted.
    if (current.txData < stored.txData) stored.txArchivedData += stored.txData;
    if (current.rxData < stored.rxData) stored.rxArchivedData += stored.rxData;
    stored.txData = current.txData;
    stored.rxData = current.rxData;
    // Stored apart from the record, so the counting goes on even when there is no record to copy
    // the totals into.
    tunnelPreferences_.sessionTransferredData.set(stored);
    change(
        [&](Info& info) {
            info.bytesSent = stored.getTotalTxData();
            info.bytesReceived = stored.getTotalRxData();
        },
        true);
}

TunnelTransferredData TunnelVpnSessionInfoManager::getSessionTransferredData() {
    Guard guard(lock);
    return tunnelPreferences_.sessionTransferredData.get().value_or(TunnelTransferredData());
}

void TunnelVpnSessionInfoManager::saveIpChangeEvent(const IPChangeEvent& event) {
    Guard guard(lock);
    // The whole list is read, extended and written back; the lock keeps two callers from each
    // writing a list without the other's event.
    auto events = tunnelPreferences_.ipChangeEvents.get().value_or(std::vector<IPChangeEvent>());
    events.push_back(event);
    tunnelPreferences_.ipChangeEvents.set(events);
}

std::optional<DARESettings> TunnelVpnSessionInfoManager::currentDareSettings() {
    Guard guard(lock);
    const Session session = vpnSessionInfo();
    // The settings are copied, so the caller can use them after the lock is released.
    return session ? std::optional(session->dareSettings) : std::nullopt;
}

void TunnelVpnSessionInfoManager::updateDareSettings(const DARESettings& settings) {
    change([&](Info& info) { info.dareSettings = settings; }, true);
}

} // namespace kestovane
