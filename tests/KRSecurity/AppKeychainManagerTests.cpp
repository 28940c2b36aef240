#include "KRSecurity/AppKeychainManager.h"

#include <gtest/gtest.h>

using namespace kestovane;
using enum AppKeychainError;
using platform::store::Keychain;

namespace {

class AppKeychainManagerTest : public testing::Test {
protected:
    static KeychainHandle store(const Service& service) {
        return KeychainHandle(service.name, AccessGroups::applicationGroup());
    }
    template <class T>
    static std::optional<AppKeychainError> errorOf(const platform::Result<T>& result) {
        const auto* error = result ? nullptr : result.error().template as<AppKeychainError>();
        return error ? std::optional(*error) : std::nullopt;
    }

    const AppKeychainManager manager{std::make_shared<KeychainManager>()};
};

} // namespace

TEST_F(AppKeychainManagerTest, Tokens) {
    const KRAPITokens first{"a", "b"}, second{"c", "d"};
    EXPECT_EQ(errorOf(manager.getTokens()), tokensItemNotFound);
    EXPECT_EQ(manager.getOldTokens().value(), std::nullopt);
    ASSERT_TRUE(manager.saveTokens(second));
    ASSERT_TRUE(manager.saveOldTokens(first));
    EXPECT_EQ(manager.getTokens().value(), second);
    EXPECT_EQ(manager.getOldTokens().value(), first);

    manager.cleanTokens();
    EXPECT_EQ(errorOf(manager.getTokens()), tokensIsBlank);
    EXPECT_EQ(manager.getOldTokens().value(), first);
    ASSERT_TRUE(store(Service::tokens()).set("Tokens", std::string(" ")));
    EXPECT_EQ(manager.getOldTokens().value(), std::nullopt);
    ASSERT_TRUE(store(Service::tokensKey()).set("TokensKey", std::string("none")));
    EXPECT_FALSE(manager.getTokens());
    ASSERT_TRUE(manager.removeTokens());
    EXPECT_EQ(errorOf(manager.getTokens()), tokensItemNotFound);
}

TEST_F(AppKeychainManagerTest, VpnCredentials) {
    EXPECT_EQ(errorOf(manager.getVpnServicePassword()), passwordStringIsNotFound);
    EXPECT_EQ(errorOf(manager.getVpnServiceAccountRef()), accountIsNotFound);
    EXPECT_EQ(manager.getVpnServiceAccountUsername(), std::nullopt);

    auto reference = store(Service::vpnCrediantials()).set("alice", std::string("secret"));
    EXPECT_EQ(manager.getVpnServicePassword().value(), "secret");
    EXPECT_EQ(manager.getVpnServicePswRef().value(), reference.value());
    EXPECT_EQ(manager.getVpnServiceAccountRef().value(), reference.value());
    auto account = manager.getVpnServiceAccount();
    ASSERT_TRUE(account);
    EXPECT_EQ(account->key + ":" + account->value, "alice:secret");

    // The next user, and the first one again.
    ASSERT_TRUE(store(Service::vpnCrediantials()).set("bob", std::string("other")));
    EXPECT_EQ(manager.getVpnServiceAccountUsername(), "bob");
    EXPECT_EQ(manager.getVpnServicePassword().value(), "other");
    EXPECT_EQ(store(Service::vpnCrediantials()).set("alice", std::string("new")).value(), reference.value());
    EXPECT_EQ(manager.getVpnServicePswRef().value(), reference.value());
    EXPECT_EQ(manager.getVpnServiceAccount()->value, "new");

    manager.cleanVpnService();
    EXPECT_EQ(errorOf(manager.getVpnServicePassword()), passwordRefIsBlank);
    EXPECT_EQ(errorOf(manager.getVpnServicePswRef()), passwordRefIsBlank);
    EXPECT_EQ(manager.getVpnServiceAccountUsername(), "alice");
}

TEST_F(AppKeychainManagerTest, DedicatedIpCredentials) {
    ASSERT_TRUE(manager.save({"one", "first"}));
    ASSERT_TRUE(manager.save({"two", "second"}));
    EXPECT_EQ(manager.getDedicatedIpCredentialsPassword("two").value(), "second");
    auto items =
        Keychain::standard()->find({.persistentReference = manager.getDedicatedIpCredentialsPswRef("two").value()});
    EXPECT_EQ(items->front().account, "two");
    EXPECT_EQ(errorOf(manager.getDedicatedIpCredentialsPassword("three")), passwordStringIsNotFound);
    manager.removeDedicatedIpVpnCredentials();
    EXPECT_EQ(errorOf(manager.getDedicatedIpCredentialsPassword("two")), passwordStringIsNotFound);
}
