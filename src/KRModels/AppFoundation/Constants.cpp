/*
 * Supplies the shared values that have to be worked out at run time. Identifiers are put together
 * from the team prefix, the application group and the main application's bundle identifier;
 * addresses come from the current deployment, and paths from the system's folders. Nothing is
 * cached here, so each call asks its source again. Where a folder or host can't be found, the
 * caller gets an empty optional or an error, not a substitute path.
 */
#include "KRModels/AppFoundation/Constants.h"

#include "BundleUtils/BuildFlavour.h"
#include "BundleUtils/BundleUtils.h"
#include "KRModels/AppFoundation/BundleIdentity.h"
#include "platform/Bundle.h"
#include "platform/Deployment.h"
#include "platform/http/Url.h"

#include <algorithm>
#include <cstdlib>

namespace kestovane::Constants {

using ::platform::Deployment;
using std::filesystem::path;

std::string buildFlavor() { return kDIRECT ? "macos_dmg" : "macos"; }
std::string platform() { return kDIRECT ? "macOS_sideload" : "macOS"; }
std::string sentryDSN() {
    return kDIRECT ? "https://00000000000000000000000000000000@crashes.tellun.example/51"
                   : "https://11111111111111111111111111111111@crashes.tellun.example/50";
}

std::string applicationGroup() { return BundleUtils::applicationGroup(); }
std::string teamIdentifierPrefix() { return BundleUtils::teamIdentifierPrefix(); }
std::string tunnelGroup() { return BundleUtils::tunnelGroup(); }
// The prefix is joined on without a separator, so it has to bring its own dot. The two functions
// below return this same string: a change here moves files, the security group and the tunnel's
// preferences together.
std::string mainFileManagerApplicationGroupID() { return teamIdentifierPrefix() + applicationGroup(); }
std::string mainSecurityApplicationGroupID() { return mainFileManagerApplicationGroupID(); }
std::string tunnelPreferencesGroup() { return mainFileManagerApplicationGroupID(); }
std::string quelmarkSharedKeychainAccessGroup() {
    return teamIdentifierPrefix() + "group.com.kestovane.shared-keychain";
}

namespace {

// Only composes the path: neither the folder nor the file is created or checked. An absent group
// container is passed on as nothing.
std::optional<path> databaseFile(const char* name) {
    auto folder = appRealmDirectory();
    return folder ? std::optional(*folder / name) : std::nullopt;
}

// Extensions are named beneath the main application, so a different bundle identifier there
// renames them all.
std::string extensionIdentifier(const std::string& suffix) {
    return BundleUtils::mainAppBundleIdentifier() + "." + suffix;
}

} // namespace

std::optional<path> appRealmDirectory() {
    auto container = ::platform::folders::groupContainer(mainFileManagerApplicationGroupID());
    return container ? std::optional(*container / "database") : std::nullopt;
}
std::optional<path> appRealmUrl() { return databaseFile("kestovane.app.realm"); }

std::string DNS::cloudflareDoHUrl() { return Deployment::current().dnsOverHttpsUrl; }

// MARK: connections

namespace VPN {

std::vector<std::string> dnsServers() { return Deployment::current().dnsServers; }
std::vector<std::string> valLorinDnsServers() { return Deployment::current().valLorinDnsServers; }
std::string dareServiceIp() { return Deployment::current().dareServiceIp; }
std::string wgPeer2Endpoint() { return Deployment::current().selfHealHost; }
std::string wgPeer2PubKey() { return Deployment::current().wgPeer2PubKey; }
std::string wgPeer2ApiIP() { return Deployment::current().wgPeer2ApiIP; }
// The same host as the WireGuard peer's endpoint; both read one deployment entry.
std::string tellunSelfHealApiHostname() { return wgPeer2Endpoint(); }
std::string tellunSelfHealApiAddress() { return Deployment::current().selfHealAddress; }

// Several profiles share a protocol, so the profile can't be recovered from the result. The IKE
// cases leave the switch and meet the return at the end, as would a value outside the enum.
KRVPNProtocol vpnProtocol(Manager manager) {
    switch (manager) {
    case Manager::openVpn:
    case Manager::otherVpnKiller:
    case Manager::manualOpenVpn: return KRVPNProtocol::openVPN;
    case Manager::wireGuard:
    case Manager::manualWireGuard: return KRVPNProtocol::wireGuard;
    case Manager::tellun: return KRVPNProtocol::tellun;
    case Manager::ike:
    case Manager::manualIke: break;
    }
    return KRVPNProtocol::ike;
}

std::string bundleIdentifier(Manager manager) {
    KRVPNProtocol protocol = vpnProtocol(manager);
    // IKE is settled first, so a suffix is asked for only when an extension carries the protocol.
    return protocol == KRVPNProtocol::ike ? "" : extensionIdentifier(plugInBundleIDSuffix(protocol));
}

namespace {

// The leading name is the display name from the bundle, which may be localized, so the result is
// not a fixed text to compare against.
std::string displayName(bool isManual, const std::string& protocol) {
    return BundleUtils::mainAppDisplayName() + (isManual ? ". Manual " : ". ") + protocol;
}

} // namespace

std::string namePrefix(Manager manager) {
    return displayName(manager >= Manager::otherVpnKiller, localizedDescription(vpnProtocol(manager)));
}

std::string name(Manager manager, KRVPNTransportLayer with) {
    return displayName(manager > Manager::otherVpnKiller, localizedDescription(vpnProtocol(manager), with));
}

} // namespace VPN

std::string TransparentProxy::bundleIdentifier() { return extensionIdentifier("TransparentProxy"); }

std::string DNSProxy::bundleIdentifier() { return extensionIdentifier("PacketTunnel-DNSProxy"); }
std::string DNSProxy::filterApiProdUrl() { return Deployment::current().webFilterUrl; }
std::string DNSProxy::filterApiUrl() { return filterApiProdUrl(); }
// Nothing when the deployment's filter address doesn't parse or has no host part.
std::optional<std::string> DNSProxy::filterApiHost() {
    auto url = ::platform::http::Url::parse(filterApiUrl());
    if (!url || url->hostname().empty()) return std::nullopt;
    return url->hostname();
}

::platform::Result<path> Firewall::configDir() {
    // The folder itself is not made here, only what is above it: the returned path may not exist
    // yet, and whoever writes into it must see to that.
    path folder = ::platform::folders::applicationSupport() / BundleUtils::mainAppBundleIdentifier();
    if (auto made = ::platform::folders::make(folder.parent_path()); !made) return ::platform::fail(made.error());
    return folder;
}
::platform::Result<path> Firewall::configFile() {
    auto folder = configDir();
    // Hands on the error from making the parent folder.
    if (!folder) return folder;
    return *folder / "kestovane.pf.conf";
}

// MARK: antivirus

namespace Antivirus {

std::string bundleIdentifier() { return extensionIdentifier("Antivirus"); }
std::string machServiceName() { return teamIdentifierPrefix() + bundleIdentifier(); }
std::string finderSyncBundleIdentifier() { return extensionIdentifier("KestovaneFinderExtension"); }

// Written in Apple's code requirement language: the caller must be signed under Apple's root,
// carry the main application's identifier and have a leaf certificate of this team. All three must
// hold.
std::string appCodeSigningRequirement() {
    std::string team = teamIdentifierPrefix();
    // The certificate's OU holds the bare team identifier, so the prefix's dot has to go:
    // "ABCDE12345." becomes "ABCDE12345".
    std::erase(team, '.');
    return "anchor apple generic and identifier \"" + BundleUtils::mainAppBundleIdentifier() +
           "\" and certificate leaf[subject.OU] = \"" + team + "\"";
}

std::optional<path> realmUrl() { return databaseFile("kestovane.antivirus.realm"); }
// Stands in the same folder as the database above, under a name of its own.
std::optional<path> realmSysExUrl() { return databaseFile(realmSysExFileName); }

namespace {

path home() {
    const char* folder = std::getenv("HOME");
    // An unset or empty HOME gives the root, so that the lists below still hold absolute paths,
    // such as "/Downloads". The variable is that of the calling process, so programs run by
    // different users get different lists.
    return folder && *folder ? folder : "/";
}

} // namespace

std::vector<path> quickScanPaths() {
    return {home() / "Downloads", home() / "Documents", home() / "Desktop", "/Library/LaunchAgents",
            "/Library/LaunchDaemons"};
}
// The root alone, since every other folder lies beneath it.
std::vector<path> fullScanPath() { return {"/"}; }
std::vector<path> defaultProtectedFolders() { return {home() / "Desktop", home() / "Documents", home() / "Pictures"}; }
std::vector<path> forbiddenMacPaths() {
    // Lists the home folder itself beside some of its subfolders. Desktop, Documents and Pictures,
    // which are protected by default, are not entries here, though their parent is: comparing by
    // prefix instead of by whole path would rule them out.
    return {"/System",          "/Applications",   "/Library", home(), home() / "Applications",
            home() / "Library", home() / ".Trash", "/"};
}

} // namespace Antivirus

} // namespace kestovane::Constants
