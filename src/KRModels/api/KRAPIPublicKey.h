#pragma once
// Answers to submitting and validating a public key.

#include "coding/RawJson.h"

#include <optional>

namespace kestovane {

struct KRAPIPublicKey {
    std::string id;
    std::optional<coding::RawJson> expiresAt;
    std::string pubKey;
    CODING_RECORD(KRAPIPublicKey, id, expiresAt, pubKey)
};

/// The key of a dedicated IP.
struct KRAPIDedicatedIpPublicKey {
    std::optional<coding::RawJson> expiresAt;
    std::string pubKey;
    std::string token;
    CODING_RECORD(KRAPIDedicatedIpPublicKey, expiresAt, pubKey, token)
};

} // namespace kestovane
