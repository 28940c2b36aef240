#pragma once
// The fixed values that the frameworks, the application and the tunnel have in common. What belongs to the
// installation comes from platform::Deployment. Readable from any thread.

#include "KRModels/connection/KRVPNProtocol.h"
#include "platform/Error.h"
#include "platform/Uuid.h"

#include <filesystem>

namespace kestovane::Constants {

// MARK: build and program

/// Of the object databases. Raise it with every change to the fields of a stored class: only then do files that users
/// have get the new columns.
inline constexpr std::uint64_t realmSchemaVersion = 29;
inline constexpr std::int64_t trailingViewSize = 360;
inline constexpr std::int64_t OneSecondInMicroSeconds = 1'000'000;

/// How this build is distributed; both follow `kDIRECT`.
std::string buildFlavor();
std::string platform();
/// Where crash reports go.
std::string sentryDSN();

std::string applicationGroup();
std::string teamIdentifierPrefix();
std::string tunnelGroup();
/// The group that the programs share files and preferences under, by its three names.
std::string mainFileManagerApplicationGroupID();
std::string mainSecurityApplicationGroupID();
std::string tunnelPreferencesGroup();

/// The object database's folder and file; nothing when the system has no folder for the group.
std::optional<std::filesystem::path> appRealmDirectory();
std::optional<std::filesystem::path> appRealmUrl();

// MARK: seconds

inline constexpr double minute = 60;
inline constexpr double fiveMinutes = 300;
inline constexpr double fifteenMinutes = 900;
inline constexpr double thirtyMinutes = 1800;
inline constexpr double oneHour = 3600;
inline constexpr double oneDay = 86400;
inline constexpr double threeDays = 259200;
inline constexpr double oneWeek = 604800;
inline constexpr double oneMonth = 2628000; // a twelfth of 365 days

// MARK: addresses, names and keys

inline constexpr const char* rootDirectoryURL = "/";
inline constexpr const char* applicationsDirectoryURL = "/Applications/";
inline constexpr const char* systemApplicationsDirectoryURL = "/System/Applications/";
inline constexpr platform::Uuid temporaryMultihopLocationId{}; // all zero
inline constexpr const char* kestovaneCDN = "https://cdn.tellun.example";
inline constexpr const char* unrestrictedCDN = "https://static.unrestricted.example";
inline constexpr const char* brennoxUrl = "http://ip.tellun.example/";
inline constexpr const char* directAppUrlScheme = "com.kestovane.vpnclient.macos.direct";
inline constexpr const char* microsoftAuthUrlScheme = "com.kestovane.vpnclient.msauth";
inline constexpr const char* loginCodeParameter = "login-code";
inline constexpr const char* authorizationHashUrlParameter = "authorization_hash";
inline constexpr const char* localeUrlParameter = "locale";
inline constexpr const char* portScannerHostPrefix = "chk.";
inline constexpr const char* pingFailedEventsCountKey = "vpn_pingFailedEventsCount";
inline constexpr const char* multihopLocationTabTitle = "Multihops";
inline constexpr const char* quelmarkSharedKeychainServiceName = "Quelmark";
std::string quelmarkSharedKeychainAccessGroup();
inline constexpr const char* iOStvOSappStoreLink = "https://store.example/app/id0000000000";
inline constexpr const char* supportEmail = "support@tellun.example";
inline constexpr const char* supportUrl = "https://help.tellun.example/hc/en-us";
inline constexpr const char* diagnosticsMenuEmail = "diagnostics@tellun.example";
inline constexpr const char* connectOnDemandProbeURL = "http://www.tellun.example/asdf";
/// ".com" and 606 more: what a connection on demand watches for.
const std::vector<std::string>& tldsConnectOnDemandConnection();

namespace User {
inline constexpr const char* b2bUserRole = "ROLE_GROUP_MEMBER";
}

/// Support and chat.
namespace Zendesk {
inline constexpr const char* liveChatAccountKey = "00000000000000000000000000000000";
inline constexpr const char* appId = "000000000000000000000000000000000000000000000000";
inline constexpr const char* clientId = "mobile_sdk_client_00000000000000000000";
inline constexpr const char* url = "https://help.tellun.example";
} // namespace Zendesk

/// Pages of the browser extension.
namespace Vallorin {
inline constexpr const char* chromeExtension =
    "https://chrome.example/detail/kestovane-vpn-extension/aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa";
inline constexpr const char* firefoxExtension = "https://firefox.example/en-US/firefox/addon/kestovane-vpn-proxy/";
inline constexpr const char* edgeExtension =
    "https://edge.example/addons/detail/kestovane-vpn/aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa";
} // namespace Vallorin

namespace DNS {
/// A public resolver that is asked over HTTPS.
std::string cloudflareDoHUrl();
} // namespace DNS

// MARK: connections

namespace VPN {

inline constexpr const char* krServerCertificateIssuerCommonName = "Kestovane Root CA";
std::vector<std::string> dnsServers();
/// Those that block advertisements and malware.
std::vector<std::string> valLorinDnsServers();
std::string dareServiceIp();
inline constexpr std::int64_t dareServicePort = 7474;

std::string wgPeer2Endpoint();
std::string wgPeer2PubKey();
std::string wgPeer2ApiIP();
inline constexpr const char* wgInterfaceAddress = "10.14.0.2";

std::string tellunSelfHealApiHostname();
std::string tellunSelfHealApiAddress();
inline constexpr std::int64_t tellunSelfHealApiPort = 51893;
inline constexpr std::int64_t tellunSelfHealTimeout = 10;       // seconds
inline constexpr std::int64_t tellunSelfHealCheckInterval = 15; // seconds
inline constexpr std::int32_t tellunServerTimeout = 15;         // seconds
inline constexpr std::int32_t tellunTunMTU = 1364;
inline constexpr std::int32_t tellunTunnelOverheadBytes = 76;
inline constexpr std::int32_t tellunDefaultLinkMTU = 1440;
inline constexpr std::int32_t tellunWorkerCount = 1;
inline constexpr const char* tellunNoNetCheckDnsPort = "53";
inline constexpr std::int64_t tellunNoNetCheckMaxAmountOfPings = 8;

inline constexpr std::uint16_t tellunApiPort = 17000;
inline constexpr std::uint16_t wgPort = 51820;
inline constexpr std::uint16_t krPort = 2433;
inline constexpr std::uint16_t ikePort = 4500;
inline constexpr std::uint16_t ikePortAdditional = 500;
inline constexpr std::uint16_t openUdpPort = 2433;
inline constexpr std::uint16_t openTcpPort = 7443;
inline constexpr std::uint16_t openTcpBlockedPortsModeOne = 443;
inline constexpr std::uint16_t openTcpBlockedPortsModeTwo = 80;

inline constexpr double pingInterval = 15; // seconds
inline constexpr KRVPNProtocol includeAllNetworksSupportedProtocols[] = {KRVPNProtocol::ike, KRVPNProtocol::openVPN};
inline constexpr const char* activationAttemptIdKey = "activationAttemptId";
inline constexpr const char* tunnelPersistentAnalyticsEventsKey = "vpn_tunnelPersistentAnalyticsEvents";
inline constexpr const char* lastSavedPersistedAnalyticsEventsTimestampKey =
    "vpn_lastSavedPersistedAnalyticsEventsTimestamp";
inline constexpr const char* tunnelNoNetRateEventsKey = "vpn_tunnelNoNetRateEvents";
inline constexpr const char* lastSavedTunnelNoNetRateEventsTimestampKey = "lastSavedTunnelNoNetRateEventsTimestamp";
inline constexpr const char* isAutomaticProtocolEnabledKey = "vpn_isAutomaticProtocolEnabled";
inline constexpr const char* defaultWifiNetworkName = "default";
inline constexpr std::int64_t recentLocationsQuantity = 6;

/// The VPN profiles that the application installs.
enum class Manager { ike, openVpn, wireGuard, tellun, otherVpnKiller, manualIke, manualOpenVpn, manualWireGuard };

KRVPNProtocol vpnProtocol(Manager);
/// Of the extension that carries the profile; "" for the system's own IKEv2.
std::string bundleIdentifier(Manager);
/// "Kestovane. OpenVPN", "Kestovane. Manual OpenVPN".
std::string namePrefix(Manager);
/// The profile's name: "Kestovane. OpenVPN (UDP)".
std::string name(Manager, KRVPNTransportLayer with);

} // namespace VPN

namespace TransparentProxy {
std::string bundleIdentifier();
inline constexpr const char* neManagerName = "Kestovane Tarnwell";
} // namespace TransparentProxy

namespace DNSProxy {
std::string bundleIdentifier();
inline constexpr const char* neManagerName = "Kestovane Web Content Blocker";
inline constexpr const char* initialCategories = "initialWebContentBlockerCategories";
inline constexpr const char* filterApiAddress = "webContentBlockerFilterApiAddress";
inline constexpr double networkChangeRestartDebounceSeconds = 1;
std::string filterApiProdUrl();
std::string filterApiUrl();
std::optional<std::string> filterApiHost();
} // namespace DNSProxy

namespace Firewall {
/// Its parent is made when it is missing.
platform::Result<std::filesystem::path> configDir();
platform::Result<std::filesystem::path> configFile();
namespace WebContentBlocker {
inline constexpr std::int64_t filterApiPort = 443;
}
} // namespace Firewall

// MARK: antivirus

namespace Antivirus {

std::string bundleIdentifier();
std::string machServiceName();
/// What the service asks of a program that calls it.
std::string appCodeSigningRequirement();
std::string finderSyncBundleIdentifier();
inline constexpr const char* realmSysExFileName = "kestovane.antivirusSysEx.realm";
std::optional<std::filesystem::path> realmUrl();
std::optional<std::filesystem::path> realmSysExUrl();

inline constexpr std::int16_t quarantineDirPermissions = 0700;
inline constexpr const char* quarantineFileName = "quarantineList.json";
inline constexpr const char* manualAndScheduledScanner = "manualAndScheduledScanner";
inline constexpr const char* realTimeScanner = "realTimeScanner";
inline constexpr double realTimeDeadline = 20; // seconds
inline constexpr std::int64_t realtimeInstanceCount = 4;
inline constexpr std::int64_t manualInstanceCount = 2;
inline constexpr const char* realTimeDidStuckErrorDomain = "RealTimeProtectionManager.RealTimeDidStuck";
inline constexpr const char* antivirusRateSlug = "howsafe";
inline constexpr const char* antivirusRateCommentSlug = "tellUsWhyAntivirus";

std::vector<std::filesystem::path> quickScanPaths();
std::vector<std::filesystem::path> fullScanPath();
std::vector<std::filesystem::path> defaultProtectedFolders();
std::vector<std::filesystem::path> forbiddenMacPaths();

inline constexpr const char* defaultTrustedApps[] = {
    "/System/Applications/Music.app",
    "/System/Applications/Photos.app",
    "/System/Applications/Preview.app",
    "/System/Applications/QuickTime Player.app",
    "/System/Applications/Stickies.app",
    "/System/Library/CoreServices/Spotlight.app",
    "/System/Library/Frameworks/QuickLook.framework/Versions/A/Resources/quicklookd.app",
    "/System/Library/CoreServices/Finder.app",
    "/Applications/Kestovane.app",
    "/System/Library/CoreServices/Dock.app",
};
inline constexpr const char* macEssentialApps[] = {
    "/System/Library/CoreServices/Finder.app",    "/Applications/Kestovane.app",
    "/System/Library/CoreServices/Dock.app",      "/Applications/Safari.app",
    "/System/Library/CoreServices/Spotlight.app", "/System/Applications/Messages.app",
};

} // namespace Antivirus

} // namespace kestovane::Constants
