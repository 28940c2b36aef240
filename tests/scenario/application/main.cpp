// A user's first day with the product, told by the calls that the application makes: read `main` from top to bottom to
// learn what the frameworks are for. The service that it talks to stands in FirstDayTests.cpp. The next user of the
// machine has the same day.
//
//     tellun-application E-MAIL PASSWORD

#include "SystemVpn.h"

#include "KRAPI/APIAssembly.h"
#include "KRAPI/Endpoint/Alert.h"
#include "KRAPI/Endpoint/Authorization.h"
#include "KRAPI/Endpoint/Proposal.h"
#include "KRAPI/Endpoint/Server.h"
#include "KRAPI/Endpoint/UserAccount.h"
#include "KRAPI/KRAPIManager.h"
#include "KRAPI/UserAgentFactory.h"
#include "KRModels/AppFoundation/AppRealm.h"
#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/Settings/SettingsVPN.h"
#include "KRModels/Settings/SettingsVPNStats.h"
#include "KRModels/connection/KRVPNProviderConfiguration.h"
#include "KRModels/connection/VPNStatsRecords.h"
#include "KRModels/connection/VpnSettingsKey.h"
#include "KRModels/features/BreachAlerts.h"
#include "KRModels/locations/LocationCluster.h"
#include "KRModels/locations/LocationSearch.h"
#include "KRSecurity/AppKeychainManager.h"
#include "KRSecurity/SecurityAssembly.h"
#include "KestovaneApiSDK/KVApiClient.h"
#include "Localizations/Error.h"
#include "platform/Bundle.h"

#include <cstdio>
#include <source_location>
#include <unistd.h>

using namespace kestovane;
using platform::Result;
using platform::store::Existing;

namespace {

[[noreturn]] void endDay(const std::string& reason, const std::source_location& place) {
    std::fprintf(stderr, "main.cpp:%u: %s\n", unsigned(place.line()), reason.c_str());
    std::exit(1);
}
/// Ends the day unless this holds.
void expect(bool holds, const std::source_location& place = std::source_location::current()) {
    if (!holds) endDay("not as it should be", place);
}
/// What a call has brought; ends the day with the reason when it has failed.
template <class T>
T need(Result<T> result, const std::source_location& place = std::source_location::current()) {
    if (!result) endDay(result.error().text(), place);
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

template <class T>
T fromJson(const platform::Bytes& answer) {
    return need(coding::fromJson<T>(platform::textOf(answer)));
}

/// As the service names an account for its VPN servers.
struct ServiceCredentials {
    std::string username;
    std::string password;
    CODING_RECORD(ServiceCredentials, username, password)
};

/// The answer of the SDK, which hands out promises.
template <class T>
Result<T> answerOf(const platform::Promise<T>& promise) {
    return promise.wait(platform::Context().withTimeout(std::chrono::seconds(10)));
}

/// What the user reads when the service refuses something. Why it does stands in the error: the status, and the
/// answer's `body`.
std::string textFor(const platform::Error& error) {
    const auto* refusal = error.as<KRAPIError>();
    switch (refusal ? refusal->status : 0) {
    case 0: return L10n::Error::unreachableErrorTitle();
    case 401: return L10n::Error::loginDetailsIncorrectTitle();
    case 429: return L10n::Error::loginError429Title();
    default: return L10n::Error::genericTitle();
    }
}

KRClusters storedLocations() {
    KRClusters locations;
    for (const auto& stored : need(need(getAppRealm())->all<LocationCluster>()))
        locations.push_back(std::make_shared<const KRCluster>(need(KRCluster::from(stored))));
    return locations;
}

/// The profile that the system gets, from what the user has chosen.
platform::tunnel::ProviderProtocol profileFor(const KRCluster& location, const KRSettings& settings,
                                              const AppKeychainManager& keychain) {
    VPNServerData server(location.hostname);
    server.locationId = location.id;
    auto configuration = KRVPNProviderConfiguration::from(settings.vpn, &server).defaultProviderConfiguration();
    configuration[VpnSettingsKey::serverHostname] = server.serverAddress;
    configuration[VpnSettingsKey::serverTimeout] = Constants::VPN::tellunServerTimeout;
    configuration[VpnSettingsKey::workerCount] = Constants::VPN::tellunWorkerCount;
    return {keychain.getVpnServiceAccountUsername(), need(keychain.getVpnServicePswRef()), configuration};
}

} // namespace

int main(int count, char** arguments) {
    if (count != 3) return 2;
    const std::string email = arguments[1], password = arguments[2];

    // The program's identifier decides which preferences, databases and secrets it shares with the tunnel.
    platform::Bundle program = platform::Bundle::executable();
    program.identifier = "com.kestovane.vpn.direct";
    program.info["CFBundleShortVersionString"] = "2.0.0"; // by which an upgrade knows what there is to do (KRMigrator)
    platform::Bundle::setMain(program);
    DI::initialize({std::make_shared<SecurityAssembly>(), std::make_shared<APIAssembly>()});

    const KRSettings& settings = KRSettings::standard();
    const auto keychain = DI::resolve<AppKeychainManager>();
    KRAPIManagerSettings apiSettings;
    apiSettings.tokens = [&](KRAPIAuthorizationTokenType type, const platform::Context&) -> Result<std::string> {
        const auto tokens = keychain->getTokens();
        if (!tokens) return platform::fail(tokens.error());
        return type == KRAPIAuthorizationTokenType::regular ? tokens->token : tokens->renewToken;
    };
    const KRAPIManager api(apiSettings);
    const auto sdk = KVApiClientFactory::createKVApiClient(std::make_shared<UserAgentFactory>(), {}, {}, {},
                                                           DI::resolve<KVApiHostData>(),
                                                           KRAPIManagerSettings::newTransport(), nullptr);
    // The service tells whether the machine's traffic comes from the VPN. A change takes a moment.
    const auto isProtected = [&](bool wanted) {
        for (int i = 0; i < 100; ++i) {
            const auto place = api.send(Endpoint::Server::user());
            if (place && place->isSecure() == wanted) return true;
            platform::Clock::system().sleepFor(std::chrono::milliseconds(50));
        }
        return false;
    };

    // Starts the VPN, and returns the identifier of the session. The tunnel writes into the session's record only what
    // happens from then on: it gets it as soon as it takes messages, so that the first connection will stand there too.
    const auto connect = [&](const KRCluster& location) {
        need(SystemVpn::start(profileFor(location, settings, *keychain)));
        const std::string sessionId = platform::Uuid::random().text();
        need(SystemVpn::send(
            command::SetVpnSessionInfo{{sessionId, settings.vpn.vpnProtocol.get(), TransportProtocol::udp, false,
                                        settings.vpn.dareSettings.get()}}));
        need(SystemVpn::waitUntilConnected());
        return sessionId;
    };

    if (settings.isFirstRun.get()) {
        // The user mistypes the password first, and reads why that doesn't work.
        const auto refused = api.send(Endpoint::Authorization::getTokens({email, "pasword"}));
        expect(!refused && textFor(refused.error()) == L10n::Error::loginDetailsIncorrectTitle());

        // The user signs in. What must stay secret goes into the keychain.
        need(keychain->saveTokens(need(api.send(Endpoint::Authorization::getTokens({email, password})))));
        const KRAPIUser user = need(api.send(Endpoint::UserAccount::getInfo({})));
        const auto credentials = fromJson<ServiceCredentials>(
            need(api.send(Endpoint::UserAccount::Services::getServiceCredentials(user.id))));
        DI::resolve<KeychainManager>()->setString(credentials.password,
                                                  KeychainItem::vpnCrediantials(credentials.username));

        // What is the user's own goes into an encrypted file: the addresses that are watched for leaks, for instance.
        const auto ownDatabase = need(getSecureAppRealm(user.id));
        for (const auto& alert :
             fromJson<std::vector<KRAPIAlertEmail>>(need(api.send(Endpoint::Alert::Email::getAlertEmails()))))
            need(ownDatabase->save(AlertEmailDBO(alert), Existing::replaced));

        // The VPN's locations go into the database that all users and programs share; in one step, as each waits for
        // the disk.
        const auto database = need(getAppRealm());
        const auto clusters =
            KVAPICluster::resolveCountryHasSingleLocationFlag(need(answerOf(sdk->getAllLocations({}))));
        need(database->transaction([&]() -> Result<> {
            for (const auto& cluster : clusters) {
                LocationCluster location(cluster);
                location.countryHasSingleLocation = cluster.countryHasSingleLocation();
                if (auto saved = database->save(location, Existing::refreshed); !saved) return saved;
            }
            return {};
        }));

        // The user looks for Germany. Names come in the first language of the user's that the product speaks, the least
        // busy location first.
        const LocationSearch search(sortByLoad(storedLocations(), ClusterListSortOption::SortDirection::ascending));
        const KRClusters found = search.matching("ger");
        expect(found.size() == 2 && found[0]->location.name == "Berlin" && found[1]->location.name == "Frankfurt");
        const KRCluster& picked = *found[0];
        const ClusterSelection selection{ClusterSelection::Cluster{found[0]}};
        settings.vpn.currentClusterSelection.set(selection.storableSelection());
        settings.selectedClusterID.set(selection.selectedClusterId());

        // The VPN starts.
        expect(isProtected(false));
        settings.vpn.vpnProtocol.set(KRVPNProtocol::tellun);
        const std::string sessionId = connect(picked);
        expect(isProtected(true));

        // A pause, for something that doesn't like VPNs.
        expect(need(SystemVpn::ask<TellunTunnelVPNStatusResponse>(command::Pause{300})).isPaused);
        expect(isProtected(false));
        expect(need(SystemVpn::ask<VpnSessionInfo>(command::GetVpnSessionInfo{})).id() == sessionId);
        expect(!need(SystemVpn::ask<TellunTunnelVPNStatusResponse>(command::Resume{})).isPaused);
        expect(isProtected(true));

        // Another setting of the protocol takes another connection. The old one's record goes into the statistics.
        const auto record = need(SystemVpn::ask<VpnSessionInfo>(command::CompleteVpnSessionInfo{}));
        settings.vpnStats.session.set(VPNStatsSessionModel{
            .id = record.id(), .protocolPreference = std::string(coding::rawValue(record.vpnProtocol()))});
        settings.vpn.isVallorinOn.set(true);
        need(SystemVpn::stop());
        connect(picked);

        // The user likes it, and says so. The statistics can't be sent now: they wait.
        need(api.send(Endpoint::Proposal::UsersFeedback::connectionRating(
            {.userId = user.id.text(), .like = true, .to = picked.hostname, .sessionId = record.id()}, {}, {})));
        const KVVPNSessionStats statistics = makeSessionStats({.session = settings.vpnStats.session.get()});
        expect(!answerOf(sdk->postVpnSessionStats(statistics)));
        settings.vpnStats.failedToSendSessionStats.modify([&](auto& unsent) { unsent.push_back(statistics); });

        // The application ends in the middle of it all, and starts anew.
        settings.isFirstRun.set(false);
        ::execv("/proc/self/exe", arguments);
    }

    // Everything is as it was: the VPN, the user and what is theirs, the location.
    expect(SystemVpn::isConnected() && isProtected(true));
    const KRAPIUser user = need(api.send(Endpoint::UserAccount::getInfo({})));
    const auto alerts = need(need(getSecureAppRealm(user.id))->all<AlertEmailDBO>());
    expect(alerts.size() == 1 && alerts[0].email == email);
    const auto location = need(need(getAppRealm())->find<LocationCluster>(settings.selectedClusterID.get()->text()));
    expect(settings.vpn.currentClusterSelection.get() && location && location->location == "Berlin");

    // What could not be sent is sent now.
    for (const KVVPNSessionStats& statistics : settings.vpnStats.failedToSendSessionStats.get())
        need(answerOf(sdk->postVpnSessionStats(statistics)));
    settings.vpnStats.failedToSendSessionStats.set({});

    // The user signs out. The secrets go, the settings but for those that the next user may find useful, and what tells
    // where this one has connected.
    need(SystemVpn::stop());
    expect(isProtected(false));
    keychain->cleanVpnService();
    keychain->removeUserCredentials();
    need(keychain->removeTokens());
    settings.fullClean();
    settings.vpn.currentClusterSelection.set({});
    need(need(getAppRealm())->removeAll<LocationCluster>());
    expect(!settings.selectedClusterID.get() && !settings.vpn.isVallorinOn.get());
    expect(!api.send(Endpoint::UserAccount::getInfo({})));
    std::puts("The day is over.");
}
