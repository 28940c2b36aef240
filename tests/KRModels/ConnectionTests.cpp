/*
 * Checks how connection settings are stored, read and summed up: option strings, configuration
 * dictionaries, host names, protocol rules, ping telemetry, session counters and transferred data.
 * Stored values that cannot be read are expected to yield defaults, not errors. Where an object
 * gathers state over several calls, the order of the calls is part of the test, since later
 * expectations build on earlier ones.
 */
#include "KRModels/connection/AutoprotocolRule.h"
#include "KRModels/connection/KRVPNProviderConfiguration.h"
#include "KRModels/connection/TunnelTransferredData.h"
#include "KRModels/connection/VPNServerHostname.h"
#include "KRModels/connection/VpnSessionInfo.h"
#include "KRModels/connection/VpnSettingsKey.h"
#include "clock/VirtualClock.h"
#include "platform/Deployment.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Property;
using platform::PropertyMap;
using Options = KRVPNProviderConfiguration::Options;

TEST(ProviderConfigurationTest, OptionsComeBack) {
    using enum KRVPNConnectOnDemandOption;
    // 2 servers, 5 on-demand options and 2 flags make 20 combinations, among them the one without
    // a server, whose raw value has fewer parts.
    for (auto server : {std::optional<platform::Uuid>(), std::optional(platform::Uuid::random())})
        for (auto onDemand : {off, on, wiFiOnly, ethernetOnly, custom})
            for (bool isVallorinEnabled : {false, true}) {
                Options options{server, onDemand, isVallorinEnabled};
                Options read = Options::parse(options.rawValue());
                EXPECT_EQ(read.vpnServerID, server) << options.rawValue();
                EXPECT_EQ(read.connectOnDemandOption, onDemand) << options.rawValue();
                EXPECT_EQ(read.isVallorinEnabled, isVallorinEnabled) << options.rawValue();
            }
}

TEST(ProviderConfigurationTest, UnreadableOptionsHaveDefaults) {
    const std::string server = "0f3c5a6e-0000-4000-8000-00000000000a";
    // The profile accompanies just the last row, where it overrides what the text says about
    // connecting on demand: the stored 1 is read as 0.
    platform::tunnel::VpnProfile byHand{{}, false, platform::tunnel::VpnStatus::connected};
    // The parts are server, on-demand option and flag. A server that is no UUID is dropped and the
    // others keep their meaning, so "none,0,1" becomes "0,1". Empty parts are passed over: after
    // the server, ",,1,7" is read as 1 and 1.
    const struct {
        std::string text, result;
        const platform::tunnel::VpnProfile* profile = nullptr;
    } cases[] = {
        {"", "0,0"},
        {"none,0,1", "0,1"},
        {server + ",3,1", "S,0,1"},
        {server + ",,1,7", "S,1,1"},
        {server + ",256,x", "S,0,0"},
        {server + ",1,1", "S,0,1", &byHand},
    };
    for (const auto& [text, result, profile] : cases) {
        std::string read = Options::parse(text, profile).rawValue();
        // A dash occurs only when a server is present. Its 36 characters are replaced by "S",
        // which keeps the table short and independent of the letter case in which the UUID is
        // written.
        if (std::size_t at = read.find('-'); at != read.npos) read.replace(0, 36, "S");
        EXPECT_EQ(read, result) << text;
    }
}

TEST(ProviderConfigurationTest, ReadsDictionaries) {
    using namespace VpnSettingsKey;
    const struct {
        PropertyMap map;
        std::string description;
    } cases[] = {
        {{}, "vpnProtocol: none, transportLayer: none, port: none"},
        {{{vpnProtocol, "OpenVPN"}},
         "vpnProtocol: OpenVPN, transportLayer: udp, port: Port(port: 2433, isObfuscated: true)"},
        {{{vpnProtocol, "OpenVPN"}, {transportLayer, "tcp"}},
         "vpnProtocol: OpenVPN, transportLayer: tcp, port: Port(port: 7443, isObfuscated: true)"},
        {{{vpnProtocol, "OpenVPN"}, {isPortObfuscated, false}, {port, "443"}},
         "vpnProtocol: OpenVPN, transportLayer: udp, port: Port(port: 2433, isObfuscated: false)"},
        {{{port, 65536 + 443}}, "vpnProtocol: none, transportLayer: none, port: Port(port: 443, isObfuscated: false)"},
        {{{vpnProtocol, "wireguard"}, {transportLayer, 1}}, "vpnProtocol: none, transportLayer: none, port: none"},
    };
    for (const auto& [map, description] : cases)
        EXPECT_EQ(KRVPNProviderConfiguration::from(map).description(),
                  "KRVPNProviderConfiguration(" + description + ", options: " + Options().description() + ")");

    KRVPNProviderConfiguration whole{KRVPNProtocol::tellun, KRVPNTransportLayer::tcp, {{443, true}}, {{}, {}, true}};
    // What the configuration writes as a dictionary must be enough to rebuild it completely.
    EXPECT_EQ(KRVPNProviderConfiguration::from(whole.defaultProviderConfiguration()), whole);
    // An IPsec profile carries its options in a single text; here there is no server, so the
    // second 1 is the flag. The port is 4500 without being stored.
    auto ipsec = KRVPNProviderConfiguration::from(platform::tunnel::IpsecProtocol{"1,1"});
    EXPECT_EQ(ipsec.port, KRVPNTransportLayerPort{4500});
    EXPECT_TRUE(ipsec.options.isVallorinEnabled);
}

TEST(ConnectOnDemandTest, StoredValues) {
    using enum KRVPNConnectOnDemandOption;
    // An unknown number and a number stored as text both read as off. Only the first pair spells
    // out its type; the others take it over.
    for (auto [stored, option] : {std::pair{Property(4), ethernetOnly}, {Property(255), off}, {Property("1"), off}})
        EXPECT_EQ(connectOnDemandOption(stored), option);
}

TEST(ServerHostnameTest, LosesItsLastPart) {
    // Taken from the current deployment, so the expectations hold whatever its domains are.
    const std::string ordinary = platform::Deployment::current().productionDomainSuffix;
    const std::string dedicated = platform::Deployment::current().dedicatedIpDomainSuffix;
    using enum KRClusterType;
    // For dedicated and static servers the first label loses its last dash-separated part if it
    // has at least three, so "us-nyc" stays as it is. Empty parts and empty leading labels vanish
    // on the way: "a--b-c.example" becomes "a-b.example". A host without a domain behind the first
    // label is unchanged. Dedicated servers also swap the ordinary suffix for the dedicated one,
    // while a foreign domain is kept.
    const struct {
        std::string host;
        std::optional<KRClusterType> type;
        std::string result;
    } cases[] = {
        {"us-nyc-st001" + ordinary, dedicatedIp, "us-nyc" + dedicated},
        {"us-nyc-st001.example", dedicatedIp, "us-nyc.example"},
        {"us-nyc-st001" + ordinary, static_, "us-nyc" + ordinary},
        {"us-nyc" + ordinary, static_, "us-nyc" + ordinary},
        {"us-nyc-st001" + ordinary, generic, "us-nyc-st001" + ordinary},
        {"us-nyc-st001" + ordinary, {}, "us-nyc-st001" + ordinary},
        {"a-b-c", static_, "a-b-c"},
        {"a--b-c.example", static_, "a-b.example"},
        {"..a-b.example", static_, "a-b.example"},
        {"a-b-c.", static_, "a-b-c."},
        {"", static_, ""},
    };
    for (const auto& [host, type, result] : cases)
        EXPECT_EQ(VPNServerHostname::tlsHostname(host, type), result) << host;
}

TEST(AutoprotocolRuleTest, RulesByPriority) {
    // Keyed by priority: two rules with the same priority would overwrite each other, and the map
    // would then come out too small.
    std::map<std::int64_t, std::string> byDefault, whenBlocked;
    auto text = [](const AutoprotocolRule& rule) {
        return std::string(coding::caseName(rule.vpnProtocol())) + " " +
               std::string(coding::rawValue(rule.transportProtocol())) + " " + std::to_string(rule.port());
    };
    for (auto which : coding::allCases<DefaultAutoprotocolRules>()) byDefault[rule(which).priority] = text(rule(which));
    for (auto which : coding::allCases<BlockedPortAutoprotocolRules>())
        whenBlocked[rule(which).priority] = text(rule(which));
    EXPECT_EQ(byDefault, (std::map<std::int64_t, std::string>{{1, "tellun udp 2433"},
                                                              {2, "wireGuard udp 51820"},
                                                              {3, "ike udp 4500"},
                                                              {4, "openVPN udp 2433"},
                                                              {5, "openVPN tcp 7443"}}));
    EXPECT_EQ(whenBlocked, (std::map<std::int64_t, std::string>{{1, "openVPN tcp 443"}, {2, "openVPN tcp 80"}}));
}

TEST(NoNetTelemetryTest, CountsBursts) {
    VPNNoNetTelemetry telemetry;
    // Each round sends 10 pings. The helper returns the counter of the record just added, so the
    // calls below must stay in order of time.
    auto round = [&](double timestamp, std::int64_t failed) {
        telemetry.appendRound(timestamp, {}, 10, failed, {});
        return telemetry.records.back().burstCounter;
    };
    EXPECT_EQ(round(40, 10), 1);
    // A round counts as failed when all its pings are lost; 9 of 10 resets the counter. The single
    // failed round before it is too short to be a burst event.
    EXPECT_EQ(round(50, 9), 0);
    EXPECT_EQ(telemetry.burstEventCount, 0);
    EXPECT_EQ(round(100, 10), 1);
    EXPECT_EQ(round(160, 10), 2);
    EXPECT_EQ(round(220, 10), 3);
    EXPECT_EQ(round(280, 9), 0);
    // The event is booked when the good round at 280 ends the series. Its end is the last failed
    // round at 220, not the time of recovery.
    EXPECT_EQ(telemetry.burstEventCount, 1);
    EXPECT_EQ(telemetry.lastBurstStartTimestamp, 100);
    EXPECT_EQ(telemetry.lastBurstEndTimestamp, 220);
    EXPECT_EQ(telemetry.lastBurstFailureCount, 3);
    // Six rounds of 10 pings, good ones included.
    EXPECT_EQ(telemetry.totalPingCount, 60);
}

TEST(SessionInfoTest, AnswersFromItsFields) {
    VpnSessionInfo info("s", KRVPNProtocol::tellun, TransportProtocol::udp, false, {});
    EXPECT_EQ(info.getLatestIp(), std::nullopt);
    for (std::optional<std::string> address : {"a", "a", "b", "a"}) info.appendDialedIp(address);
    info.appendDialedIp(std::nullopt);
    // An address equal to the one before it is not added again, but a return to an earlier one is:
    // a, b, a. The missing address adds nothing.
    EXPECT_EQ(info.ips.count(), 3u);
    EXPECT_EQ(info.getLatestIp(), "a");

    info.setAvailableServerIps({"a"});
    // Copying the list must keep it tied to the session, so the copy is taken before the addresses
    // are replaced.
    auto list = *info.availableServerIps;
    info.setAvailableServerIps({"b"});
    EXPECT_EQ(list.last(), "b"); // still the same list

    // Lost events as a share of all checks: none at all gives no rate, 1 of 8 is 12.5 and rounds
    // to 13, 3 of 3 is 100.
    for (auto [lost, found, rate] :
         {std::tuple<int, int, std::optional<std::int64_t>>{0, 0, {}}, {1, 7, 13}, {3, 0, 100}}) {
        info.noNetEventCount = lost;
        info.noNetCheckSuccessfulEventCount = found;
        EXPECT_EQ(info.getNoNetRate(), rate);
    }

    info.totalActiveSessionTime = 3600;
    info.totalSleepSessionTime = 61;
    // Active and sleep time are added: 3600 + 61 = 3661 s.
    EXPECT_EQ(info.getTotalTimeDescription(), "1h 1min 1s");
    platform::VirtualClock clock({100});
    info.firstConnectionDate = platform::Date{38.5};
    // 100 - 38.5 = 61.5 s, with the fraction dropped.
    EXPECT_EQ(info.getTimeFromFirstConnect(clock), "0h 1min 1s");
}

TEST(TransferredDataTest, TotalsAndTexts) {
    TunnelTransferredData data(20, 1536);
    data.rxArchivedData = 1000;
    data.initialInterfaceTransferredData = std::make_shared<TunnelTransferredData>(300, 0);
    data.initialInterfaceTransferredData->rxArchivedData = 9999;
    // 20 current plus 1000 archived minus 300 initial bytes. The archived 9999 of the initial data
    // must not be subtracted.
    EXPECT_EQ(data.getTotalRxData(), 720);
    EXPECT_EQ(data.getDownloadDataString(), "720 bytes");
    // 1536 bytes are 1.5 KB and are shown without decimals, rounded up.
    EXPECT_EQ(data.getUploadDataString(), "2 KB");
    data.txData = (1 << 20) - 1;
    // One byte less than a megabyte would round to 1024 KB, so the next unit is used.
    EXPECT_EQ(data.getUploadDataString(), "1.0 MB");
    // The ll suffix makes this a 64-bit shift; the result, 1.5 times 2 to the 30th, fits an int
    // but not much more would.
    data.txData = 3ll << 29;
    EXPECT_EQ(data.getUploadDataString(), "1.50 GB");

    // Each step hangs the existing chain behind a new head. The chain is moved into the new node
    // first, because the assignment after it replaces the pointer. The whole length is released
    // when data goes out of scope at the end of the test.
    for (int i = 0; i < 300'000; ++i) { // released without recursion
        auto next = std::make_shared<TunnelTransferredData>();
        next->initialInterfaceTransferredData = std::move(data.initialInterfaceTransferredData);
        data.initialInterfaceTransferredData = std::move(next);
    }
}
