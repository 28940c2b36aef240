#pragma once
// Tokens that grant the user locations with an address of their own.

#include "KRModels/locations/LocationCluster.h"

namespace kestovane {

struct KRAPIDedicatedIPToken;

/// A token as the object database keeps it.
struct DedicatedIPToken {
    std::string token;
    platform::store::Link<LocationCluster> cluster; // that it grants
    std::optional<platform::Uuid> userId;
    platform::Date validTill;
    std::optional<std::string> keychainAccount;
    CODING_RECORD(DedicatedIPToken, token, cluster, userId, validTill, keychainAccount)
    STORED_CLASS(DedicatedIPToken, token)

    DedicatedIPToken() = default;
    DedicatedIPToken(const KRAPIDedicatedIPToken& apiToken, std::optional<std::string> keychainAccount);
};

/// What the application shows of a token.
struct DedicatedIPTokenModel {
    std::string token;
    std::optional<std::string> dedicatedServerIp;
    std::optional<std::string> countryCode;
    bool isRemovable = false;
};

CODING_ENUM_NAMES(DedicatedIPErrors, invalidToken, noInternetConnection)

} // namespace kestovane
