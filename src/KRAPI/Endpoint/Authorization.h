#pragma once
// Signing in, and letting another device sign in.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRModels/api/KRAPITokens.h"

namespace kestovane::Endpoint {

namespace Authorization {

// Their descriptions are for logs: no password, code or hash is in them.
struct Credentials {
    std::string username;
    std::string password;
    CODING_RECORD(Credentials, username, password)
    std::string description() const;
};
struct VerificationCode {
    std::string code;
    CODING_RECORD_KEYS(VerificationCode, (code, "otp"))
    std::string description() const;
};
struct LoginWithCodeHash {
    std::string hash;
    CODING_RECORD(LoginWithCodeHash, hash)
    std::string description() const;
};

Operation<KRAPITokens> getTokens(const Credentials& with);
Operation<> verifyTokensWithCode(const VerificationCode& with);
/// For a device whose code another one has assigned to the user.
Operation<KRAPITokens> remote(const LoginWithCodeHash& with);
Operation<KRAPITokens> renewTokens();

} // namespace Authorization

/// A device without a keyboard asks for a code with `create`. The user types it on a device that is signed in; that one
/// sends it with `assign`, and the first device signs in by `Authorization::remote`.
namespace AuthorizationAccount {
Operation<> assign(const std::string& code);
Operation<KRAPIAuthorizationHash> link();
Operation<KRAPILoginWithCodeCredentials> create();
} // namespace AuthorizationAccount

} // namespace kestovane::Endpoint
