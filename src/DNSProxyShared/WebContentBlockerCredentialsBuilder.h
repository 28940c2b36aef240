/*
 * Declares the lookup of the web-filter credentials as an interface and its keychain
 * implementation, so that callers can depend on the interface alone.
 */
#pragma once

#include "KRSecurity/KeychainManager.h"
#include "platform/tunnel/ProviderProtocol.h"

namespace kestovane {

class WebContentBlockerCredentialsBuilderProtocol {
public:
    virtual ~WebContentBlockerCredentialsBuilderProtocol() = default;
    /// "user:password" for the web-filter service, from the keychain item that the profile names.
    virtual std::optional<std::string>
    getCredentials(const std::optional<platform::tunnel::ProviderProtocol>& from) const = 0;
};

// Holds no credentials between calls: each call reads the keychain item again.
class WebContentBlockerCredentialsBuilder final : public WebContentBlockerCredentialsBuilderProtocol {
public:
    explicit WebContentBlockerCredentialsBuilder(std::shared_ptr<KeychainManager> keychainManager)
        : keychainManager_(std::move(keychainManager)) {}
    std::optional<std::string>
    getCredentials(const std::optional<platform::tunnel::ProviderProtocol>& from) const override;

private:
    // Shared with whoever else holds it. Must not be null, as `getCredentials` uses it without a
    // check.
    std::shared_ptr<KeychainManager> keychainManager_;
};

} // namespace kestovane
