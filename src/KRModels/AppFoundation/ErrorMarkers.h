/*
 * Turns a list of names into one struct each, holding nothing but a static `platform::Error`. The
 * preprocessor makes the struct's name and both of the error's texts from the same entry, so they
 * can't drift apart, and renaming an entry changes what is reported. The helper macros are
 * undefined at the end and don't reach the files that include this one.
 */
#pragma once
// Situations around sign-in, tokens and the keychain that the application reports to whoever collects its crashes. The
// name is the whole message:
//
//     CrashReport::log.error(CTLTokenNotFoundError::error);    // of KRLog/CrashReportLogger.h

#include "coding/ForEach.h"
#include "platform/Error.h"

#define ERROR_MARKERS(...) CODING_FOR_EACH(ERROR_MARKER, , __VA_ARGS__)
// `static inline` lets a header define the object while the program holds just one.
// CSRenewTokenExpired gets "KRModels.CSRenewTokenExpired", 0 and "CSRenewTokenExpired".
#define ERROR_MARKER(context, name)                                                                                    \
    struct name {                                                                                                      \
        static inline const platform::Error error{"KRModels." #name, 0, #name};                                        \
    };

namespace kestovane {

ERROR_MARKERS(CTLCreateTokensJsonError, CTLKechainLibError, CTLMigrateOldTokenError, CTLCryptKeyFetchFromKeychainError,
              CTLCryptKeyFetchError, CTLTokenNotFoundError, CTLTokenCryptError, CKSCryptKeySaveToKeychainError,
              LLBadRequestProtectedDataNotAvailable, UMFeatchUserError, CSUnauthorizedWithValidToken,
              CSRenewTokenExpired, CASaveTokensOnLoginError, CASaveTokensOnLoginThirdPartyError,
              CASaveTokensOnLoginWithCodeError, CASaveUserTokenError, ADProtectedDataNotAvailableMigration,
              ADTokenFetchAfterMigrationError, ADBadFirstRunDetection, ADProtectedDataOnFirstRun,
              ATPMErrorFeatchVpnCreds, VCCGetVpnServicePswRef, VCCGetVpnServiceAccount, VCCVpnServiceCredentials,
              VCCCredsIsBlank, VCCGetTokensError, RIDatabaseInitializationError, SentryTestError)

} // namespace kestovane

#undef ERROR_MARKER
#undef ERROR_MARKERS
