#pragma once

#include "KRLog/KRLogger.h"
#include "coding/Enum.h"

namespace kestovane {

/// Why an operation on a keychain item failed: the detail of its error. The error's code is the keychain's status, and
/// a failure of the credentials is their own error besides. This keychain never gives what the first three stand for.
CODING_ENUM_NAMES(KRSecurityError, unexpectedQueryResultType, unexpectedPasswordData, unexpectedAccountData,
                  unhandledError, credentialsInitError, credentialsFetchEncodedSecret, itemNotFound,
                  authenticationFailed)

/// Of the keychain's errors.
platform::Error securityError(const platform::Error& keychainError);
/// The same, and a line in the log.
std::unexpected<platform::Error> loggedSecurityError(const platform::Error& keychainError,
                                                     const CallSite& site = std::source_location::current());
/// Of errors of the credentials.
platform::Error securityError(KRSecurityError, const platform::Error& cause);

/// The module's own.
const KRLogger& securityLogger();

} // namespace kestovane
