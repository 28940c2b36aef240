#include "KRModels/Settings/SettingsAPI.h"
#include "KRModels/Settings/SettingsApplication.h"
#include "KRModels/Settings/SettingsUI.h"
#include "KRModels/Settings/SettingsUpdates.h"
#include "KRModels/Settings/SettingsVPN.h"
#include "KRModels/Settings/SettingsVPNStats.h"
#include "ListedLog.h"
#include "TemporaryFolder.h"
#include "platform/Channel.h"
#include "platform/Queue.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Bytes;
using platform::Property;

namespace {

Bytes json(std::string_view text) { return Bytes(text.begin(), text.end()); }

struct SettingsTest : testing::Test {
    TemporaryFolder folder;
    UserDefaults store = platform::store::Preferences::open(folder.path() / "preferences.db").value();

    /// What a setting of type T with this default reads when `stored` is there.
    template <class T>
    T read(const Property& stored, T defaultValue = {}) {
        store->set("key", stored);
        return Setting<T>(store, "key", defaultValue).get();
    }
};

} // namespace

TEST_F(SettingsTest, ReadForgivinglyAndFallBackToTheirDefault) {
    EXPECT_EQ(read<bool>("YES"), true);
    EXPECT_EQ(read<bool>("0", true), false);
    EXPECT_EQ(read<bool>("maybe", true), true);
    EXPECT_EQ(read<bool>(2), true);
    EXPECT_EQ(read<std::int64_t>("+42"), 42);
    EXPECT_EQ(read<std::int64_t>("4.2", 7), 7);
    EXPECT_EQ(read<std::int64_t>(4.9), 4);
    EXPECT_EQ(read<double>("1.5"), 1.5);
    EXPECT_EQ(read<double>(" 1.5", 9), 9);
    EXPECT_EQ(read<std::string>(42), "42");
    EXPECT_EQ(read<std::optional<platform::Date>>("1970"), std::nullopt);
    EXPECT_EQ(read<SettingListType>(2), SettingListType::help);
    EXPECT_EQ(read<SettingListType>(3, SettingListType::account), SettingListType::account);
    EXPECT_EQ((read<std::vector<std::string>>(json(R"(["a","b"])"))), (std::vector<std::string>{"a", "b"}));
    EXPECT_EQ((read<std::vector<std::string>>(platform::PropertyList{"a"}, {"default"})),
              std::vector<std::string>{"default"});
    Setting<std::set<SettingListType>> sections(store, "key");
    sections.set({SettingListType::help});
    EXPECT_EQ(sections.get(), std::set{SettingListType::help});
    EXPECT_EQ((read<std::set<std::string>>(json(R"(["b","a","b"])"))), (std::set<std::string>{"a", "b"}));
}

TEST_F(SettingsTest, ReportTheirChanges) {
    Setting<std::optional<std::int64_t>> number(store, "number");
    number.set(1);
    platform::Channel<std::optional<std::int64_t>> seen(10), changed(10);
    auto observer = number.observe([&](const auto& value) {
        EXPECT_TRUE(platform::Queue::main().isCurrent());
        seen.tryPut(value);
    });
    ObservedSetting<std::optional<std::int64_t>> observed(number, [&](const auto& value) { changed.tryPut(value); });
    EXPECT_EQ(seen.take(), 1);
    number.set(1);
    EXPECT_EQ(seen.take(), 1);
    number.set(std::nullopt);
    EXPECT_EQ(seen.take().value(), std::nullopt);
    EXPECT_EQ(changed.take().value(), std::nullopt);
    EXPECT_EQ(store->get("number"), std::nullopt);
    EXPECT_EQ(observed.value(), std::nullopt);
}

namespace {

std::shared_ptr<void> observer;

/// Whoever reads it loses the observer meanwhile.
template <class T>
struct Distracting : StoredForm<T> {
    static std::optional<T> load(const Property& stored) {
        observer.reset();
        return StoredForm<T>::load(stored);
    }
};

} // namespace

TEST_F(SettingsTest, TellNobodyWhoHasGone) {
    store->set("number", 1);
    platform::Queue& queue = platform::Queue::main();
    queue.sync(
        [&] { observer = Setting<std::int64_t, Distracting>(store, "number").observe([](auto) { ADD_FAILURE(); }); });
    queue.sync([] {});
    EXPECT_EQ(observer, nullptr);
}

namespace {

/// What a full clean leaves alone.
const std::set<std::string> keptByAFullClean = {
    "api_lastOrvIdNumberUpdateDate",
    "api_lastOrvantaIdUpdateDate",
    "api_orvIdNumberHasBeenOpened",
    "api_quickConnectWidgetCluster",
    "api_shouldUpdateUserCountryCode",
    "api_thirdPartyConsentGiven",
    "debug_forceResetFlow",
    "isFirstScanStartedFromAntivirusSection",
    "isNeedToRemoveOrvIDTokensFromCore",
    "isPhoneFeatureEnabled",
    "newMessageAnalyticEventsToSend",
    "ui_addToTrustedNetworkAlertShownNetworkNames",
    "ui_appRatingDelay",
    "ui_canConnectFromWidget",
    "ui_continueAntivirusSetup",
    "ui_debug_forceAppRating",
    "ui_debug_forceDisableUpdate",
    "ui_debug_forceDisabledSDNNotifications",
    "ui_debug_forceUpdateFound",
    "ui_debug_mutualExclusionDurationMinutes",
    "ui_debug_ratingPromptTriggerEvent",
    "ui_debug_ratingPromptTriggerEventCount",
    "ui_debug_ratingPromptTriggerEventDelay",
    "ui_debug_resetPushPermissionOnLaunch",
    "ui_debug_reviewPromptFailDelay",
    "ui_debug_reviewPromptSuccessDelay",
    "ui_debug_reviewPromptTriggerEvent",
    "ui_debug_reviewPromptTriggerEventCount",
    "ui_debug_reviewPromptType",
    "ui_debug_sdnSimulatedFailuresBeforeSuccess",
    "ui_debug_showRatingPromptNotification",
    "ui_dedicatedIpTabWasVisited",
    "ui_deliveredNotificationMessageIds",
    "ui_hasSeenHomeOnboarding",
    "ui_isAutoConnectPreferencesScreenShownFirstTime",
    "ui_isHideOnLaunch",
    "ui_isInitialWebContentBlockerSetup",
    "ui_isRestrictedMode",
    "ui_isUnsupportedOSAlertShown",
    "ui_lastAppRatingShownDate",
    "ui_lastCollisionPreventionEventDate",
    "ui_lastCompletedScan",
    "ui_lastRatingPromptAttemptDate",
    "ui_lastReviewPromptAttemptDate",
    "ui_lastReviewPromptFailDate",
    "ui_lastReviewPromptSuccessDate",
    "ui_lastTimeConnectionRatingGiven",
    "ui_lastTimeRealtimeFeedbackAsked",
    "ui_locationListExpandedRegionCodes",
    "ui_needToSendScanDataToWebApp",
    "ui_numberOfAutoConnectOnboardingSkips",
    "ui_orvIDLastSelectedSegmentID",
    "ui_orvantaIdWasVisited",
    "ui_ratingPromptConfigHash",
    "ui_ratingPromptTriggerEventCount",
    "ui_realTimePauseEndTime",
    "ui_recentClusters",
    "ui_removeTrustedNetworkAlertShownNetworkNames",
    "ui_reviewPromptConfigHash",
    "ui_reviewPromptTriggerEventCount",
    "ui_showAutoConnectNotification",
    "ui_showAutoDisconnectNotification",
    "ui_showHomeVpnAutoConnectBanner",
    "ui_threatFoundDate",
    "ui_webContentBlockerIPV6Error",
    "ui_widgetCurrentClusterID",
    "ui_widgetStatus",
    "ui_widgetToggleTriggeredStatus",
    "vpnStats_postQuantumSecurity",
    "vpn_clusterSelectionStorable",
    "vpn_connectionResumingFromPause",
    "vpn_connectionTimeDateBeforePause",
    "vpn_isAutomaticProtocolEnabledBeforeCustomLocation",
    "vpn_isMobileNetworkAutoConnectionTrusted",
    "vpn_isTemporaryUntrustedCellular",
    "vpn_lastIntentionalDisconnect",
    "vpn_lastVPNStatus",
    "vpn_protocolBeforeCustomLocation",
    "vpn_temporaryUntrustedSSIDs",
    "vpn_wgPeer2PubKey",
    "vpn_widgetTriggeredPauseDuration",
    "wasSearchUsed",
};

std::vector<const SettingsNamespace*> namespaces(const KRSettings& s) {
    return {&s,
            &s.api,
            &s.ui,
            &s.vpn,
            &s.vpnStats,
            &s.updates,
            &s.dataCollection,
            &s.antivirusSystemExtension,
            &s.onboarding,
            &s.orvId,
            &s.quit};
}

} // namespace

TEST_F(SettingsTest, CleaningTouchesTheRightKeys) {
    const KRSettings settings(nullptr, store);
    std::set<std::string> all;
    for (const SettingsNamespace* each : namespaces(settings))
        for (const auto* keys : {&each->allKeys(), &each->keptKeys()})
            for (const std::string& key : *keys) EXPECT_TRUE(all.insert(key).second) << key << " stands twice";
    EXPECT_EQ(all.size(), 363u); // the updater's four keys are its own
    EXPECT_EQ(settings.ui.allKeys().front(), "ui_isOnboardingShownForFirstTime");
    EXPECT_EQ(settings.ui.allKeys().back(), "ui_showVpnAutoConnectedNotification");

    const Property before("before");
    auto changed = [&](auto clean) {
        std::vector<std::pair<std::string, std::optional<Property>>> values;
        for (const std::string& key : all) values.emplace_back(key, before);
        store->set(values);
        clean();
        std::map<std::string, std::optional<Property>> keys;
        for (const std::string& key : all)
            if (auto now = store->get(key); now != before) keys[key] = now;
        return keys;
    };
    const std::map<std::string, std::optional<Property>> reset = {
        {"selectedClusterID", std::nullopt},
        {"vpn_connectOnDemandOption", 0u},
        {"vpn_isKillSwitchOn", false},
        {"ui_clusterListFilter", "locations"},
        {"vpn_overallConnectionTime", 0},
        {"api_lastAntivirusUpdateDate", std::nullopt},
        {"ui_orvantaIDPhoneSetupWasStarted", false},
        {"api_orvantaIdTokensSynchronised", false},
        {"ui_shouldRefetchOrvIdConversationList", false},
        {"newMessageAnalyticEventsToSend", json("[]")},
        {"ui_hasDismissedDedicatedIpPromo", false},
    };
    EXPECT_EQ(changed([&] { settings.clean(); }), reset);
    std::set<std::string> removed;
    for (const auto& [key, now] : changed([&] { settings.fullClean(); })) {
        EXPECT_EQ(now, std::nullopt) << key;
        removed.insert(key);
    }
    for (const std::string& key : all) EXPECT_NE(removed.contains(key), keptByAFullClean.contains(key)) << key;
    EXPECT_EQ(changed([&] { settings.uiKeysClean(); }).size(), settings.ui.allKeys().size());
}

TEST_F(SettingsTest, AFreshStoreGivesEveryDefault) {
    const KRSettings settings(nullptr, store);
    // Those that aren't false, 0, empty or absent.
    EXPECT_EQ(settings.vpn.vpnProtocol.get(), KRVPNProtocol::ike);
    EXPECT_EQ(settings.vpn.port.get(), (KRVPNTransportLayerPort{4500, false}));
    EXPECT_EQ(settings.vpn.automaticProtocol.get(), AutomaticProtocol());
    EXPECT_EQ(settings.vpn.defaultWifiNetworkConnectionType.get(), WiFiNetworkConnectionType::ignore);
    EXPECT_EQ(settings.ui.clusterListSortOption.get(), ClusterListSortOption::byLoadAscending);
    EXPECT_EQ(settings.ui.appearanceTheme.get(), AppAppearanceTheme::followSystem);
    EXPECT_EQ(settings.ui.widgetStatus.get(), WidgetConnectionStatus::disconnected);
    EXPECT_EQ(settings.ui.selectedAppSection.get(), AppSection::home);
    EXPECT_EQ(settings.ui.currentLanguage.get(), "en_us");
    EXPECT_EQ(settings.ui.lastFullScanTime.get(), 4800);
    EXPECT_EQ(settings.ui.lastSentNotificationDate.get(), distantPast());
    EXPECT_NEAR(settings.ui.pushPermissionDate.get() - platform::Clock::system().date(), 0, 5);
    EXPECT_EQ(settings.updates.updateCheckInterval.get(), UpdateInterval::weekly);
    EXPECT_FALSE(settings.updates.isReleaseChannelSet());
    const Setting<bool>* on[] = {&settings.isFirstRun,
                                 &settings.loggingEnabledByDefault,
                                 &settings.quit.stayConnectedOnUserSwitch,
                                 &settings.api.isOltremarkEnabled,
                                 &settings.api.shouldUpdateUserCountryCode,
                                 &settings.vpn.isAutomaticProtocolEnabled,
                                 &settings.vpnStats.vpnSessionFinished,
                                 &settings.dataCollection.isCrashReportsAllowed,
                                 &settings.dataCollection.isAnalyticsCollectionAllowed,
                                 &settings.orvId.isPhoneFeatureEnabled,
                                 &settings.ui.isSideBarVisible,
                                 &settings.ui.canConnectFromWidget,
                                 &settings.updates.automaticallyChecksForUpdates};
    for (const auto* setting : on) EXPECT_TRUE(setting->get()) << setting->key();
}

TEST_F(SettingsTest, TheVpnsOptionsKeepToWhatIsPossible) {
    const KRSettings settings(nullptr, store);
    settings.vpn.vpnProtocol.set(KRVPNProtocol::openVPN);
    EXPECT_EQ(settings.vpn.vpnProtocol.get(), KRVPNProtocol::ike) << "this flavour has none";
    const auto waitForReports = [] { platform::Queue::main().sync([] {}); };
    settings.vpn.vpnProtocol.set(KRVPNProtocol::wireGuard);
    ObservedSetting<KRVPNProtocol> protocol(settings.vpn.vpnProtocol, [](KRVPNProtocol) {});
    settings.vpn.vpnProtocol.set(KRVPNProtocol::openVPN);
    std::vector<KRVPNTransportLayerPort> ports;
    auto observer = settings.vpn.port.observe([&](const auto& port) { ports.push_back(port); });
    waitForReports();
    EXPECT_EQ(protocol.value(), KRVPNProtocol::ike);
    settings.vpn.isPortObfuscated.set(true);
    waitForReports();
    settings.vpn.port.set({443, true});
    waitForReports();
    EXPECT_EQ(ports, (std::vector<KRVPNTransportLayerPort>{{4500, false}, {4500, true}, {443, true}}));
    store->remove("vpn_portValue");
    waitForReports();
    EXPECT_EQ(ports.size(), 3u);
    store->set("vpn_portValue", 70'000);
    EXPECT_EQ(settings.vpn.port.get().port, 4500);
    settings.vpn.trustedWifiNames.set({"home", "a\nb", "  "});
    EXPECT_EQ(settings.vpn.trustedWifiNames.get(), (std::vector<std::string>{"home", "  "}));
    EXPECT_EQ(settings.vpn.trustedWifiSSIDs(), std::vector<std::string>{"home"});

    // Removed while somebody watches: a VPN option keeps its last value, others return to their default.
    settings.vpn.isKillSwitchOn.set(true);
    settings.dataCollection.isCrashReportsAllowed.set(false);
    ObservedSetting<bool> killSwitch(settings.vpn.isKillSwitchOn, [](bool) {});
    ObservedSetting<bool> crashReports(settings.dataCollection.isCrashReportsAllowed, [](bool) {});
    waitForReports();
    store->remove("vpn_isKillSwitchOn");
    store->remove("dataCollection_isCrashReportsAllowed");
    waitForReports();
    EXPECT_TRUE(killSwitch.value());
    EXPECT_TRUE(crashReports.value());
}

TEST_F(SettingsTest, WhatCanNotBeWrittenLeavesTheOldValue) {
    ListedLog log;
    using Numbers = std::vector<double>;
    const Setting<Numbers> numbers(store, "numbers");
    numbers.set({1.5});
    numbers.set({std::numeric_limits<double>::infinity()});
    EXPECT_EQ(numbers.get(), Numbers{1.5});
    const Setting<std::vector<std::string>> names(store, "names");
    names.set({"home"});
    names.set({"caf\xe9"});
    EXPECT_EQ(names.get(), std::vector<std::string>{"home"});

    (*platform::store::Database::open(folder.path() / "preferences.db", ""))->run("DROP TABLE preferences");
    numbers.set({2});
    EXPECT_EQ(log.messages(), std::vector<std::string>(3, "Failed to keep a setting"));
}
