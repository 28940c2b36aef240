/*
 * Carries the account's details and, separately, its eligibility for a single technology. Parts
 * held as RawJson have no structure declared here, so whoever uses them must interpret them.
 */
#pragma once

#include "KRModels/api/KRUser.h"
#include "coding/RawJson.h"

#include <optional>

namespace kestovane {

/// The account, as the API describes it.
struct KRAPIUser {
    platform::Uuid id;
    std::string email;
    KRUser::NewsletterSubscriptionType allowPromotion;
    std::optional<coding::RawJson> serviceCredentials;
    std::optional<bool> twoFactorAuth;
    std::optional<std::int64_t> daysAfterSignup;
    std::optional<coding::RawJson> technologies;
    std::optional<std::string> externalId;
    std::optional<coding::RawJson> roles;
    CODING_RECORD(KRAPIUser, id, email, allowPromotion, serviceCredentials, twoFactorAuth, daysAfterSignup,
                  technologies, externalId, roles)
};
// Stops the build if id is removed or no longer converts to a Uuid, which code written against the
// concept relies on.
static_assert(KRUserProtocol<KRAPIUser>);

/// Whether the account may use a technology.
struct KRAPITechnologyEligibility {
    std::string technology;
    bool eligible = false;
    CODING_RECORD(KRAPITechnologyEligibility, technology, eligible)
};

} // namespace kestovane
