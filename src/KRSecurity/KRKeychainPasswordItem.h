/*
 * Puts typed credentials on top of a plain keychain item. On the way in, the credentials encode
 * their secret and `save` stores it; on the way out, `find` gets the item and `Credentials::from`
 * rebuilds them. The concepts state what a credentials type must offer for this, and
 * `KRPasswordItemCredentials` is such a type, with the password's bytes as the secret.
 */
#pragma once

#include "KRSecurity/KRKeychainItem.h"
#include "KRSecurity/KRSecurityError.h"

namespace kestovane {

/// An account with its secret.
template <class C>
concept KRCredentialsProtocol =
    requires(const C& credentials, const std::string& account, const platform::Bytes& secret) {
        { credentials.account } -> std::convertible_to<std::string>;
        { C::from(account, secret) } -> std::same_as<platform::Result<C>>;
        { credentials.encodedSecret() } -> std::same_as<platform::Result<platform::Bytes>>;
    /// The programs that may read the secret; an absent path is the running one.
        { credentials.trustedApplicationsPaths() } -> std::same_as<std::vector<std::optional<std::filesystem::path>>>;
    };

template <class C>
concept KRPasswordItemCredentialsProtocol = KRCredentialsProtocol<C> && requires(const C& credentials) {
    { credentials.password } -> std::convertible_to<std::string>;
};

// An aggregate, so it can also be filled in directly, which skips the checks of `create`.
struct KRPasswordItemCredentials {
    /// The detail of `create`'s errors.
    CODING_NESTED_ENUM_NAMES(Error, accountIsEmpty, passswordIsEmpty)

    std::string account;
    std::string password;
    friend bool operator==(const KRPasswordItemCredentials&, const KRPasswordItemCredentials&) = default;

    /// Refuses what is absent or empty.
    static platform::Result<KRPasswordItemCredentials> create(const std::optional<std::string>& account,
                                                              const std::optional<std::string>& password);
    static platform::Result<KRPasswordItemCredentials> from(const std::string& account, const platform::Bytes& secret);
    // Has no way to fail; the Result is there for the concept. The bytes carry no closing zero:
    // "abc" gives three.
    platform::Result<platform::Bytes> encodedSecret() const {
        return platform::Bytes(password.begin(), password.end());
    }
    // Names no program, not even the running one, which would be an absent path in the list.
    std::vector<std::optional<std::filesystem::path>> trustedApplicationsPaths() const { return {}; }
};
// Makes a mismatch with the concept show up here rather than where the template is used.
static_assert(KRPasswordItemCredentialsProtocol<KRPasswordItemCredentials>);

/// Credentials in the keychain, one account at a time.
template <KRCredentialsProtocol Credentials>
class KRKeychainPasswordItem : public KRKeychainItem {
    using Here = std::source_location;

public:
    using KRKeychainItem::KRKeychainItem;

    // The default for `site` is evaluated at the call, so the log names the caller's place.
    platform::Result<> setCredentials(const Credentials& credentials, CallSite site = Here::current()) const {
        auto secret = credentials.encodedSecret();
        // Encoding comes before the keychain is touched, so a failure here leaves the stored item
        // as it was.
        if (!secret) return refused(KRSecurityError::credentialsFetchEncodedSecret, secret.error(), site);
        return save(credentials.account, *secret, credentials.trustedApplicationsPaths(), site);
    }

    // With `logItemNotFound` false a missing item is still an error, just not a logged one.
    platform::Result<Credentials> credentials(bool logItemNotFound = true, CallSite site = Here::current()) const {
        auto item = find(logItemNotFound ? Missing::isLogged : Missing::isNotLogged, site);
        if (!item) return platform::fail(item.error());
        auto credentials = Credentials::from(item->account, item->value);
        // The item exists but can't be used, for example because its value is empty; this differs
        // from a missing one.
        if (!credentials) return refused(KRSecurityError::credentialsInitError, credentials.error(), site);
        return credentials;
    }

private:
    /// The cause stays out of the log: it may quote the secret.
    static std::unexpected<platform::Error> refused(KRSecurityError error, const platform::Error& cause,
                                                    const CallSite& site) {
        securityLogger().error(std::string(coding::caseName(error)), {.async = false}, site);
        // The caller does get the cause, together with the error.
        return platform::fail(securityError(error, cause));
    }
};

} // namespace kestovane
