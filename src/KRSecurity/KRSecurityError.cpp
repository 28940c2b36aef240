/*
 * Turns keychain errors into errors whose detail is a `KRSecurityError`, with the original kept as
 * the cause. `loggedSecurityError` writes the original's text to the module's log, then returns
 * the translation as a failed result.
 */
#include "KRSecurity/KRSecurityError.h"

#include "BundleUtils/BundleUtils.h"
#include "platform/store/Keychain.h"

namespace kestovane {

platform::Error securityError(const platform::Error& keychainError) {
    using namespace platform::store;
    // Codes other than these two become `unhandledError`; the attached cause still tells them
    // apart.
    const auto kind = keychainError.code() == keychainItemNotFound           ? KRSecurityError::itemNotFound
                      : keychainError.code() == keychainAuthenticationFailed ? KRSecurityError::authenticationFailed
                                                                             : KRSecurityError::unhandledError;
    return securityError(kind, keychainError);
}

platform::Error securityError(KRSecurityError kind, const platform::Error& cause) {
    return platform::Error::with(kind, cause.text(), {cause});
}

std::unexpected<platform::Error> loggedSecurityError(const platform::Error& keychainError, const CallSite& site) {
    securityLogger().error(keychainError.text(), {.async = false}, site);
    return platform::fail(securityError(keychainError));
}

const KRLogger& securityLogger() {
    // Allocated on first use and never deleted, so code that logs during static destruction still
    // finds it.
    static const auto* logger = new KRLogger(BundleUtils::framework("KRSecurity"));
    return *logger;
}

} // namespace kestovane
