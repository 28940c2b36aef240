/*
 * These tests run a keychain item through its life and check who may read it. The first test adds,
 * changes and removes one item, and uses its persistent reference to tell a change in place from a
 * new entry. The second uses a credentials type that can be written but not parsed, so that access
 * rights and the parse failure are checked on a stored item. The last needs no keychain: it checks
 * what the credentials refuse by themselves.
 */
#include "KRSecurity/KRKeychainPasswordItem.h"

#include "KRSecurity/KRSecurityAccess.h"

#include <gtest/gtest.h>

using namespace kestovane;
using platform::Bytes;
using platform::Result;
using platform::store::Keychain;

namespace {

constexpr auto accessibility = KRKeychainItemAccessibility::whenUnlocked;

// Gives nullopt both for a success and for an error of another type, so one comparison checks that
// the call failed and why.
template <class Detail, class T>
std::optional<Detail> detailOf(const Result<T>& result) {
    const auto* detail = result ? nullptr : result.error().template as<Detail>();
    return detail ? std::optional(*detail) : std::nullopt;
}

/// Names the programs that may read it, and can't be read back.
struct SharedCredentials {
    std::string account;
    static Result<SharedCredentials> from(const std::string&, const Bytes&) { return platform::fail("unreadable"); }
    Result<Bytes> encodedSecret() const { return Bytes{0xff}; }
    std::vector<std::optional<std::filesystem::path>> trustedApplicationsPaths() const {
        return {std::nullopt, "/opt/agent/bin"};
    }
};

} // namespace

TEST(KeychainPasswordItemTest, IsAddedThenChangedInPlace) {
    const KRKeychainPasswordItem<KRPasswordItemCredentials> item("label", "service", accessibility);
    EXPECT_EQ(detailOf<KRSecurityError>(item.credentials()), KRSecurityError::itemNotFound);
    EXPECT_EQ(detailOf<KRSecurityError>(item.remove()), KRSecurityError::itemNotFound);

    ASSERT_TRUE(item.setCredentials({"alice", "first"}));
    const auto reference = item.persistentReference().value();
    // The first round changes the secret alone, the second the account alone. The reference must
    // outlive both.
    for (const KRPasswordItemCredentials& next : {KRPasswordItemCredentials{"alice", "second"}, {"bob", "second"}}) {
        ASSERT_TRUE(item.setCredentials(next));
        EXPECT_EQ(item.credentials().value(), next);
        EXPECT_EQ(item.persistentReference().value(), reference);
    }
    EXPECT_EQ(item.account().value(), "bob");
    EXPECT_FALSE(item.isAccessAllowed("/"));

    // Under another label, the same account is another item's.
    const KRKeychainPasswordItem<KRPasswordItemCredentials> other("other", "service", accessibility);
    // Tried twice because the paths differ: here the other item has no entry yet, while below it
    // would have to rename carol to bob. Neither may touch the first item's secret.
    EXPECT_FALSE(other.setCredentials({"bob", "third"}));
    ASSERT_TRUE(other.setCredentials({"carol", "third"}));
    EXPECT_FALSE(other.setCredentials({"bob", "third"}));
    EXPECT_EQ(item.credentials().value(), (KRPasswordItemCredentials{"bob", "second"}));

    ASSERT_TRUE(item.remove());
    EXPECT_EQ(detailOf<KRSecurityError>(item.secretData()), KRSecurityError::itemNotFound);
}

TEST(KeychainPasswordItemTest, KeepsWhoMayReadIt) {
    const KRKeychainPasswordItem<SharedCredentials> item("label", "shared", accessibility);
    ASSERT_TRUE(item.setCredentials({"alice"}));
    // The question is about a folder, while the trusted path is a program inside it.
    EXPECT_TRUE(item.isAccessAllowed("/opt/agent"));
    EXPECT_TRUE(item.isAccessAllowed(std::filesystem::read_symlink("/proc/self/exe")));
    EXPECT_FALSE(item.isAccessAllowedForNEAgent());
    EXPECT_EQ(detailOf<KRSecurityError>(item.credentials()), KRSecurityError::credentialsInitError);
}

TEST(PasswordItemCredentialsTest, RefuseWhatIsEmpty) {
    using Credentials = KRPasswordItemCredentials;
    using enum Credentials::Error;
    EXPECT_EQ(detailOf<Credentials::Error>(Credentials::create("", {})), accountIsEmpty);
    EXPECT_EQ(detailOf<Credentials::Error>(Credentials::create("a", {})), passswordIsEmpty);
    // The byte 0xff can't occur in UTF-8, and such a secret is reported like an empty one.
    EXPECT_EQ(detailOf<Credentials::Error>(Credentials::from("a", {0xff})), passswordIsEmpty);
}
