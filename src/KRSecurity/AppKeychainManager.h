#pragma once

#include "KRModels/api/KRAPIDedicatedIPToken.h"
#include "KRModels/api/KRAPITokens.h"
#include "KRSecurity/KeychainManager.h"
#include "coding/Enum.h"

namespace kestovane {

/// The detail of this manager's errors. A blank value is one that was cleaned.
CODING_ENUM_NAMES(AppKeychainError, tokensIsBlank, tokensItemNotFound, refreshTokenIsBlank, protectedDataIsNotAvailable,
                  createTokensJsonDataError, tokenNotFound, passwordStringIsNotFound, passwordRefIsNotFound,
                  passwordRefIsBlank, accountIsNotFound, accountRefIsBlank)

/// The secrets of the signed-in user: the API's tokens, and the credentials that the tunnels get by reference. To
/// clean is to overwrite with a blank, to remove leaves nothing; where these have no result, a failure stands in the
/// log. Blocking; safe from any thread.
class AppKeychainManager {
public:
    explicit AppKeychainManager(std::shared_ptr<KeychainManager> keychainManager)
        : keychainManager_(std::move(keychainManager)) {}

    platform::Result<KRAPITokens> getTokens() const;
    platform::Result<> saveTokens(const KRAPITokens&) const;
    void cleanTokens() const;
    platform::Result<> removeTokens() const;
    /// The pair before the current one; absent when there is none.
    platform::Result<std::optional<KRAPITokens>> getOldTokens() const;
    platform::Result<> saveOldTokens(const KRAPITokens&) const;

    // The VPN's credentials: the account that was stored last.
    platform::Result<std::string> getVpnServicePassword() const;
    platform::Result<platform::Bytes> getVpnServicePswRef() const;
    std::optional<KeychainManager::AccountValue> getVpnServiceAccount() const;
    std::optional<std::string> getVpnServiceAccountUsername() const;
    /// Absent when the item has gone meanwhile.
    platform::Result<std::optional<platform::Bytes>> getVpnServiceAccountRef() const;
    void cleanVpnService() const;

    // Those of the user's dedicated IPs: an account for each.
    platform::Result<> save(const KRAPIDedicatedIPVPNCredentials& dedicatedIpVpnCredentials) const;
    platform::Result<std::string> getDedicatedIpCredentialsPassword(const std::string& account) const;
    platform::Result<platform::Bytes> getDedicatedIpCredentialsPswRef(const std::string& account) const;
    void cleanDedicatedIpCredentials() const;
    void removeDedicatedIpVpnCredentials() const;

    void cleanUserCredentials() const;
    void removeUserCredentials() const;

private:
    KeychainHandle store(const Service& service) const;

    std::shared_ptr<KeychainManager> keychainManager_;
};

} // namespace kestovane
