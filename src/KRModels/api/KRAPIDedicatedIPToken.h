#pragma once
// What the API tells of dedicated IPs.

#include "KRModels/locations/KRAPICluster.h"
#include "coding/IsoDate.h"
#include "coding/RawJson.h"

namespace kestovane {

/// Grants the user a server with an address of its own.
struct KRAPIDedicatedIPToken {
    std::string token;
    KRAPICluster cluster;
    std::optional<platform::Uuid> userId;
    coding::IsoDate validTill;
    CODING_RECORD(KRAPIDedicatedIPToken, token, cluster, userId, validTill)
};

struct KRAPIDedicatedIPVPNCredentials {
    std::string userName;
    std::string password;
    CODING_RECORD(KRAPIDedicatedIPVPNCredentials, userName, password)
};

/// A country where a dedicated IP is to be had.
using KRAPIDedicatedIPAvailableCountry = coding::RawJson;

} // namespace kestovane
