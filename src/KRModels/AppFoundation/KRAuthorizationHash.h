#pragma once

#include "KRModels/api/KRAPITokens.h"

namespace kestovane {

/// The hash by which the user's web pages know who comes from the application.
struct KRAuthorizationHash {
    std::optional<std::string> tokenHash;
    explicit KRAuthorizationHash(const KRAPIAuthorizationHash& record) : tokenHash(record.hash) {}
    friend bool operator==(const KRAuthorizationHash&, const KRAuthorizationHash&) = default;
};

} // namespace kestovane
