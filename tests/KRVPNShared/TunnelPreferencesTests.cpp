/*
 * These tests check typed preferences on top of a key-value store: defaults, values of the wrong
 * kind, unreadable data and the move from an older store. Most steps write through one side and
 * read through the other, raw store or typed property, so both the key and the stored form are
 * pinned down. The migration test also swaps the process's main bundle, on which the choice of the
 * standard store depends.
 */
#include "KRVPNShared/TunnelPreferences.h"

#include "KRModels/Settings/KRSettings.h"
#include "TemporaryFolder.h"
#include "platform/Bundle.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Bytes;
using platform::Property;

namespace {

struct TunnelPreferencesTest : testing::Test {
    TemporaryFolder folder;
    // The members build on each other from top to bottom. They are destroyed in reverse, so the
    // folder goes last.
    UserDefaults store = platform::store::Preferences::open(folder.path() / "preferences.db").value();
    TunnelPreferences preferences{store};
};

Bytes bytes(std::string_view text) { return Bytes(text.begin(), text.end()); }

} // namespace

TEST_F(TunnelPreferencesTest, ReadDefaultsUnlessAValueOfTheirKindIsStored) {
    EXPECT_EQ(preferences.isWebsiteBlockedNotificationEnabled.get(), true);
    EXPECT_EQ(preferences.isAutoConnectEnabled.get(), false);
    EXPECT_EQ(preferences.isVpnPaused.get(), std::nullopt);
    EXPECT_EQ(preferences.webContentBlockerFilterApiIps.get(), std::vector<std::string>());

    // A string where a boolean belongs, a name that is no known transport and a number too large
    // for an MTU must all read as if nothing were stored, not be converted or cut down.
    store->set("isVpnPaused", "yes");
    store->set("isAutoConnectEnabled", "yes");
    store->set("lastUsedTellunControlTransport", "udp");
    store->set("lastDiscoveredLinkMTU", std::int64_t(1) << 40);
    EXPECT_EQ(preferences.isVpnPaused.get(), std::nullopt);
    EXPECT_EQ(preferences.isAutoConnectEnabled.get(), false);
    EXPECT_EQ(preferences.lastUsedTellunControlTransport.get(), std::nullopt);
    EXPECT_EQ(preferences.lastDiscoveredLinkMTU.get(), std::nullopt);

    preferences.lastUsedTellunControlTransport.set(ControlTransportPreference::quic);
    preferences.isWebContentBlockerIpv6NetworkDetected.set(false);
    preferences.webContentBlockerFilterApiIps.set({"192.0.2.1", "192.0.2.2"});
    // Setting nullopt removes the key, including the unusable "yes" stored above.
    preferences.isVpnPaused.set(std::nullopt);
    EXPECT_EQ(store->get("lastUsedTellunControlTransport"), Property("quic"));
    // The stored key is shorter than the property's name. Values already saved are found by this
    // key, so it can't simply follow a renaming.
    EXPECT_EQ(store->get("isWebContentBlockerIpv6Network"), Property(false));
    EXPECT_EQ(store->get("isVpnPaused"), std::nullopt);
    EXPECT_EQ(TunnelPreferences(store).webContentBlockerFilterApiIps.get().back(), "192.0.2.2");
}

TEST_F(TunnelPreferencesTest, UnreadableDataIsRemovedAsFarAsItMayGo) {
    auto session =
        std::make_shared<VpnSessionInfo>("id", KRVPNProtocol::tellun, TransportProtocol::udp, false, DARESettings{});
    // Taken before the value is set, so that the promise sees this change.
    auto change = preferences.vpnSessionInfoChangePromise();
    preferences.vpnSessionInfo.set(session);
    EXPECT_EQ(change.wait().value()->id(), "id");
    preferences.updateVpnSessionInfo([](VpnSessionInfo& info) { info.startTunnelCount = 5; });
    EXPECT_EQ(preferences.vpnSessionInfo.get()->startTunnelCount, 5);

    // A lone brace is incomplete JSON, so both reads give nothing. The events are deleted at once,
    // whereas the tokens stay in the store.
    store->set("ipChangeEvents", bytes("{"));
    store->set("apiTokens", bytes("{"));
    EXPECT_EQ(preferences.ipChangeEvents.get().has_value(), false);
    EXPECT_EQ(preferences.apiTokens.get().has_value(), false);
    EXPECT_EQ(store->get("ipChangeEvents"), std::nullopt);
    EXPECT_NE(store->get("apiTokens"), std::nullopt);
    EXPECT_NE(store->get("vpnSessionInfo"), std::nullopt);

    // This is valid JSON but of the wrong shape. Here the session info is dropped along with the
    // data, though the unreadable events above left it in place.
    store->set("sessionTransferredData", bytes("[]"));
    EXPECT_EQ(preferences.sessionTransferredData.get().has_value(), false);
    EXPECT_EQ(store->get("sessionTransferredData"), std::nullopt);
    EXPECT_EQ(store->get("vpnSessionInfo"), std::nullopt);
    // With no session stored there is nothing to update, so the callback must not run.
    preferences.updateVpnSessionInfo([](VpnSessionInfo&) { FAIL(); });
}

TEST_F(TunnelPreferencesTest, MigrationMovesAndLosesNothing) {
    const platform::Bundle extension = platform::Bundle::main();
    const UserDefaults old = platform::store::Preferences::standard();
    old->set("isVpnPaused", true);
    // The test process starts out as the extension, for which migrate must leave the old store
    // alone.
    preferences.migrate(); // a tunnel leaves it where it is
    EXPECT_EQ(old->get("isVpnPaused"), Property(true));

    platform::Bundle application = extension;
    application.identifier = "com.kestovane.vpn.direct";
    platform::Bundle::setMain(application);
    // Asked for again after the bundle was changed, because the standard store now belongs to the
    // application.
    const UserDefaults own = platform::store::Preferences::standard();
    own->set("isVpnPaused", true);
    own->set("clientKeyID", 7); // of another kind
    preferences.migrate();
    EXPECT_EQ(own->get("isVpnPaused"), std::nullopt);
    // A key whose value is of another kind is cleared from the old store as well.
    EXPECT_EQ(own->get("clientKeyID"), std::nullopt);
    EXPECT_EQ(KRSettings::standard().userDefaults->get("isVpnPaused"), Property(true));
    // Preferences made without a store must read from the place the migration wrote to.
    EXPECT_EQ(TunnelPreferences().isVpnPaused.get(), true);
    // The main bundle is shared by the whole process, so it is put back for the tests that run
    // afterwards.
    platform::Bundle::setMain(extension);
}
