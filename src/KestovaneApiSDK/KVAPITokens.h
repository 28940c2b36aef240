#pragma once
// Answers to signing in with an account elsewhere.

#include "KRModels/api/KRAPITokens.h"

namespace kestovane {

using KVAPITokens = KRAPITokens;

/// The user has no account yet: what `postExternalAuthenticationSignup` needs to make one.
struct KVAPIRegistrationData {
    std::string registrationToken;
    std::string userEmail;
    std::string expiresAt;
    CODING_RECORD(KVAPIRegistrationData, registrationToken, userEmail, expiresAt)
};

} // namespace kestovane
