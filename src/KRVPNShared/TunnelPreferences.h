#pragma once
// The tunnel's small persistent state: session, pause, last transport and link MTU, content blocker. Its objects cache
// nothing: all that work on one store see the same.

#include "KRModels/AppFoundation/KVTokens.h"
#include "KRModels/Settings/Setting.h"
#include "KRModels/connection/IPChangeEvent.h"
#include "KRModels/connection/TunnelTransferredData.h"
#include "KRModels/connection/VpnSessionInfo.h"
#include "platform/Promise.h"

namespace kestovane {

/// A value stands as itself; one of another kind counts as none. Lists and dictionaries too.
template <class T>
struct PlainForm {
    static std::optional<platform::Property> save(const T& value);
    static std::optional<T> load(const platform::Property& stored);
};

/// Thread-safe; changing a value in place is two steps, which callers serialise.
class TunnelPreferences {
    template <class T>
    using Plain = Setting<T, PlainForm>;

    /// A value that stands as JSON data. `Corrupt` says what becomes of data that can't be read.
    enum class Corrupt { keep, remove, clearSession };
    template <class T>
    class Coded {
    public:
        /// `log` hears when there is no value.
        Coded(
            const TunnelPreferences& owner, std::string key, Corrupt corrupt,
            void (*log)(const std::string&) = [](const std::string&) {})
            : owner_(owner), key_(std::move(key)), corrupt_(corrupt), log_(log) {}
        /// An empty optional or null pointer when there is none.
        T get() const;
        void set(const T& value) const;
        template <class F>
        void modify(const F& change) const {
            T value = get();
            change(value);
            set(value);
        }
        T read(const std::optional<platform::Property>& stored) const;

    private:
        const TunnelPreferences& owner_;
        const std::string key_;
        const Corrupt corrupt_;
        void (*const log_)(const std::string&);
    };

    static void logTokens(const std::string& message);

    // First, as the values below begin with it. Absent when the group's store can't be opened.
    const UserDefaults tunnelUserDefaults;

public:
    /// On the given store; by default on the tunnel group's, which application and tunnel share. In the direct flavour
    /// it's the application group's for the application, and the process's own for the tunnel: there the two share only
    /// what they tell each other by message.
    explicit TunnelPreferences(UserDefaults userDefaults = nullptr);
    TunnelPreferences(const TunnelPreferences&) = delete;
    TunnelPreferences& operator=(const TunnelPreferences&) = delete;

    using Session = std::shared_ptr<VpnSessionInfo>;
    template <class T>
    using Optional = std::optional<T>;
    using Texts = std::vector<std::string>;

    // The session.
    Coded<Session> vpnSessionInfo{*this, "vpnSessionInfo", Corrupt::clearSession};
    Coded<Optional<TunnelTransferredData>> sessionTransferredData{*this, "sessionTransferredData",
                                                                  Corrupt::clearSession};
    Coded<Optional<std::vector<IPChangeEvent>>> ipChangeEvents{*this, "ipChangeEvents", Corrupt::remove};
    Plain<Optional<ControlTransportPreference>> lastUsedTellunControlTransport{tunnelUserDefaults,
                                                                               "lastUsedTellunControlTransport"};
    Plain<Optional<std::int32_t>> lastDiscoveredLinkMTU{tunnelUserDefaults, "lastDiscoveredLinkMTU"};

    // The pause.
    Plain<Optional<bool>> isVpnPaused{tunnelUserDefaults, "isVpnPaused"};
    Plain<Optional<std::uint64_t>> pauseVpnInterval{tunnelUserDefaults, "pauseVpnInterval"}; // seconds
    Plain<Optional<std::uint64_t>> pauseVpnStartDispatchTime{tunnelUserDefaults, "pauseVpnStartDispatchTime"}; // uptime
    Plain<Optional<double>> pauseVpnEndDateTimeInterval{tunnelUserDefaults,
                                                        "pauseVpnEndDateTimeInterval"}; // since 1970

    // The content blocker.
    Plain<bool> isWebContentBlockerEnabled{tunnelUserDefaults, "isWebContentBlockerEnabled"};
    Plain<Optional<bool>> isWebContentBlockerIpv6NetworkDetected{tunnelUserDefaults, "isWebContentBlockerIpv6Network"};
    Plain<Optional<std::int64_t>> webContentBlockerCategories{tunnelUserDefaults, "webContentBlockerCategories"};
    Plain<Optional<std::map<std::string, std::int64_t>>> webContentBlockerCategoryFlags{
        tunnelUserDefaults, "webContentBlockerCategoryFlags"};
    Plain<Texts> webContentBlockerFilterApiIps{tunnelUserDefaults, "webContentBlockerFilterApiIps"};
    Plain<Optional<std::string>> webContentBlockerFilterApiHost{tunnelUserDefaults, "webContentBlockerFilterApiHost"};
    Plain<Optional<platform::Date>> webContentBlockerFilterApiIpsUpdatedAt{tunnelUserDefaults,
                                                                           "webContentBlockerFilterApiIpsUpdatedAt"};
    Plain<bool> isWebsiteBlockedNotificationEnabled{tunnelUserDefaults, "isWebsiteBlockedNotificationEnabled", true};
    Plain<std::int64_t> wcbBlockedWebsitesCount{tunnelUserDefaults, "wcbBlockedWebsitesCount"};

    // Used by the application alone.
    Coded<Optional<KVTokens>> apiTokens{*this, "apiTokens", Corrupt::keep, &logTokens};
    Plain<Optional<std::string>> clientKeyID{tunnelUserDefaults, "clientKeyID"};
    Plain<Optional<platform::Date>> lastWGClientKeyValidationDate{tunnelUserDefaults, "lastWGClientKeyValidationDate"};
    Plain<Optional<platform::Date>> lastTunnelWGKeyValidationAttemptDate{tunnelUserDefaults,
                                                                         "lastTunnelWGKeyValidationAttemptDate"};
    Plain<bool> isRestartedAfterSelfHealWithoutConfigChanges{tunnelUserDefaults,
                                                             "isRestartedAfterSelfHealWithoutConfigChanges"};
    Plain<Optional<bool>> needsWaitForInternet{tunnelUserDefaults, "needsWaitForInternet"};
    Plain<Texts> trustedWifiSSIDs{tunnelUserDefaults, "trustedWifiSSIDs"};
    Plain<bool> isMobileNetworkTrusted{tunnelUserDefaults, "isMobileNetworkTrusted"};
    Plain<bool> isAutoConnectEnabled{tunnelUserDefaults, "isAutoConnectEnabled"};
    Plain<bool> isPausedForTrustedNetwork{tunnelUserDefaults, "isPausedForTrustedNetwork"};
    Plain<Optional<std::string>> noNetCheckLogOwnerSessionId{tunnelUserDefaults, "noNetCheckLogOwnerSessionId"};

    /// Settled with the session at its first change from now on.
    platform::Promise<Session> vpnSessionInfoChangePromise() const;

    /// Removes the session and its transferred bytes.
    void clear() const;
    /// Changes the stored session; nothing happens without one.
    void updateVpnSessionInfo(const std::function<void(VpnSessionInfo&)>& change) const;
    /// In the application only: moves what an older version kept in the process's own preferences to the group's.
    void migrate() const;
};

/// The name under which services ask for the preferences.
using TunnelPreferencesProtocol = TunnelPreferences;

} // namespace kestovane
