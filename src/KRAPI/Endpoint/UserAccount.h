/*
 * Declares the operations on a user's account, services and public keys, and on the technologies
 * that the account may use. Each function returns an `Operation`, which a `KRAPIManager` carries
 * out; its template argument is the record that the answer is decoded into, and without one the
 * answer's body is ignored.
 */
#pragma once
// The user's account.

#include "KRAPI/Endpoint/Endpointable.h"
#include "KRAPI/Endpoint/Header.h"
#include "KRModels/api/KRAPIPublicKey.h"
#include "KRModels/api/KRAPIUser.h"

namespace kestovane {

namespace Endpoint {

namespace UserAccount {

struct Credentials {
    std::string email;
    std::string password;
    // The password is among the coded fields, so logs need `description()` and not the encoded
    // record.
    CODING_RECORD(Credentials, email, password)
    std::string description() const; // for logs, without the password
};

Operation<KRAPIUser> getInfo(CachePolicy cachePolicy);
Operation<> create(const Credentials& with);
// `KRAPIRequest::Account::User::create` chooses this over `create` only when both tracking
// identifiers are known.
Operation<> createWithId(const Credentials& with, const std::optional<TrackingData>& trackingData);
Operation<KRAPIUser> updateNewsletterSubscription(KRUser::NewsletterSubscriptionType type);
Operation<> changePassword(const std::string& old, const std::string& new_, const std::string& confirm);

namespace Services {
// `KRAPIManager::send` hands `Bytes` on undecoded, so parsing is up to the caller.
Operation<platform::Bytes> getServices(const platform::Uuid& user);
Operation<platform::Bytes> getServiceCredentials(const platform::Uuid& user);
} // namespace Services

namespace PublicKeys {
Operation<KRAPIPublicKey> submit(const std::string& key);
Operation<KRAPIPublicKey> validate(const std::string& key);
} // namespace PublicKeys

} // namespace UserAccount

namespace AccountTechnology {
Operation<std::vector<KRAPITechnologyEligibility>> eligibility();
}

} // namespace Endpoint

namespace UserPublicKeys = Endpoint::UserAccount::PublicKeys;

} // namespace kestovane
