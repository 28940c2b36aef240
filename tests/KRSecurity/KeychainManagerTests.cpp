/*
 * These tests check where secrets are stored, what cleaning and removal leave behind, and how the
 * assembly wires the services together. Items are written through the manager and then read back
 * by another way, such as a persistent reference, a keychain handle or a second service, so a
 * wrong service name or access group shows up as a missing value.
 */
#include "KRSecurity/AppKeychainManager.h"
#include "KRSecurity/PrivateKeychain.h"
#include "KRSecurity/SecurityAssembly.h"

#include "BundleUtils/BundleUtils.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Bytes;

TEST(KeychainManagerTest, KeepsEachSecretInItsPlace) {
    const std::string bundle = BundleUtils::mainAppBundleIdentifier();
    // The default service name is built from the bundle identifier, whereas a name passed in is
    // used as it stands.
    EXPECT_EQ(KeychainItem::tokens().service, bundle + ".tokens");
    EXPECT_EQ(KeychainItem::tokens("other").service, "other");
    EXPECT_EQ(KeychainItem::customLocation("home").service, bundle + ".custom.home");

    KeychainManager manager;
    manager.setString("secret", KeychainItem::vpnCrediantials("alice"));
    manager.setString("config", KeychainItem::manualConnectionInfo("office"));
    auto reference = manager.persistentRef(KeychainItem::vpnCrediantials("alice"));
    ASSERT_TRUE(reference);
    auto found = manager.getKeychainItem(*reference);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->key + ":" + found->value, "alice:secret");

    // Searches by account alone, so the entry is found whatever group it was stored in, and its
    // group can then be checked.
    auto items = platform::store::Keychain::standard()->find({.account = "office"});
    EXPECT_EQ(items->front().accessGroup, "");
    EXPECT_EQ(manager.getString(KeychainItem::manualConnectionInfo("office")), "config");

    EXPECT_TRUE(manager.setData(Bytes{0xff}, KeychainItem::wgClientKey()));
    EXPECT_EQ(manager.getData(KeychainItem::wgClientKey()), Bytes{0xff});
    // The data is there, but 0xff is not valid UTF-8, so no item with a text value can be made of
    // it.
    EXPECT_EQ(manager.getKeychainItem(*manager.persistentRef(KeychainItem::wgClientKey())).has_value(), false);
}

TEST(KeychainManagerTest, CleaningLeavesBlanks) {
    KeychainManager manager;
    const auto handle = manager.createKeychain(Service::userCredentials().name, AccessGroups::applicationGroup());
    for (const char* user : {"one", "two"}) manager.setString("secret", KeychainItem::userCredentials(user));
    // Cleaning keeps the accounts and overwrites each secret with a single space. Only remove,
    // further down, makes the entry itself disappear.
    manager.clean(handle);
    EXPECT_EQ(handle.accounts(), (std::vector<std::string>{"one", "two"}));
    EXPECT_EQ(handle.text("one"), " ");
    manager.setString("secret", KeychainItem::userCredentials("one"));
    // Without a group, the handle must still reach the entry that was stored in the application
    // group.
    manager.clean(manager.createKeychain(Service::userCredentials().name, std::nullopt)); // in whatever group
    EXPECT_EQ(handle.text("one"), " ");
    manager.remove(handle);
    EXPECT_EQ(manager.contains(KeychainItem::userCredentials("one")).value(), false);
}

TEST(SecurityAssemblyTest, ItsServicesShareOneKeychain) {
    Container container;
    SecurityAssembly().assemble(container);
    const auto locations = container.resolve<CustomLocationKeychainManager>();
    locations->saveCustomLocation("home", "config");
    EXPECT_EQ(container.resolve<KeychainManager>()->getString(KeychainItem::customLocation("home")), "config");
    locations->removeCustomLocation("home");
    EXPECT_EQ(locations->getCustomLocationConfig("home"), std::nullopt);

    ASSERT_TRUE(container.resolve<AppKeychainManager>()->saveTokens({"a", "b"}));
    EXPECT_EQ(container.resolve<AppKeychainManager>()->getTokens()->token, "a");
    // Both calls must give the same object, as the comparison is of the pointers.
    EXPECT_EQ(container.resolve<MTLSKeychain>(), container.resolve<MTLSKeychain>());
    EXPECT_FALSE(container.resolve<MTLSKeychain>()->getIdentity(Bytes{1}));
}
