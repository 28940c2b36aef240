#pragma once
// Tokens that grant the user locations with an address of their own.

#include "KRModels/api/KRAPIDedicatedIPToken.h"
#include "KRModels/locations/LocationCluster.h"

namespace kestovane {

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
    DedicatedIPToken(const KRAPIDedicatedIPToken& apiToken, std::optional<std::string> keychainAccount)
        : token(apiToken.token), cluster(LocationCluster(apiToken.cluster, false, false, true)),
          userId(apiToken.userId), validTill(apiToken.validTill), keychainAccount(std::move(keychainAccount)) {}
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
