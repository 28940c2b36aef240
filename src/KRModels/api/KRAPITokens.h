#pragma once
// Answers to signing in.

#include "coding/RawJson.h"

#include <optional>

namespace kestovane {

/// The keychain keeps them in the same JSON.
struct KRAPITokens {
    std::string token;
    std::string renewToken;
    CODING_RECORD(KRAPITokens, token, renewToken)
};

struct KRAPIAuthorizationHash {
    std::optional<std::string> hash;
    CODING_RECORD(KRAPIAuthorizationHash, hash)
};

/// A code that lets another device sign in.
struct KRAPILoginWithCodeCredentials {
    std::string code;
    std::string hash;
    std::optional<coding::RawJson> expiresAfter;
    CODING_RECORD(KRAPILoginWithCodeCredentials, code, hash, expiresAfter)
};

} // namespace kestovane
