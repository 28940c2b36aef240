/*
 * Builds the configurations of the object databases and opens them: one shared by the app and one
 * for each user. Both go through configuration(), which sets the file, the key for properties, the
 * schema version, the stored classes and the migration; the user's variant then adds a key of its
 * own. All keys are derived from one installation secret and are never stored here, so they must
 * come out the same each time. A failure at any step is returned as an error before a file is
 * opened.
 */
#include "KRModels/AppFoundation/AppRealm.h"

#include "KRModels/AppFoundation/Constants.h"
#include "KRModels/AppFoundation/DBNetworkProfile.h"
#include "KRModels/app/NotificationCenterEvent.h"
#include "KRModels/app/NotificationCenterMessage.h"
#include "KRModels/app/Sha512Util.h"
#include "KRModels/connection/WebContentBlockerDeviceConfig.h"
#include "KRModels/features/BreachAlerts.h"
#include "KRModels/features/OrvantaIDConversationDBO.h"
#include "KRModels/features/OrvantaIDNumber.h"
#include "KRModels/features/OrvantaIDProfile.h"
#include "KRModels/locations/DedicatedIPToken.h"
#include "platform/store/InstallationSecret.h"
#include "platform/store/SealedFiles.h"

#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

namespace kestovane {

using platform::fail;
using platform::Result;
using platform::SecretBytes;
using platform::store::Migration;
using platform::store::objectClass;

namespace {

/// What every object of an older file needs, step by step from its version on.
Result<> migrate(Migration& file) {
    Result<> done;
    // A step applies to files up to and including lastVersion. A file of version 18 skips both
    // steps for 17 and gets those for 20 and 25. After a failure the remaining steps do nothing,
    // so the first error is the one returned.
    auto set = [&](std::uint64_t lastVersion, std::string_view className, std::string_view property,
                   const platform::store::Value& value) {
        if (done && file.oldVersion() <= lastVersion) done = file.set(className, property, value);
    };
    // Profiles from these versions are deleted, not converted. This step runs first and needs no
    // check of an earlier result.
    if (file.oldVersion() <= 11) done = file.removeAll(OrvantaIDProfile::storedClass);
    set(17, OrvantaIDConversationDBO::storedClass, "lastMessageId", std::string());
    set(17, LocationCluster::storedClass, "isAvailable", std::int64_t(true));
    set(20, OrvantaIDNumber::storedClass, "providerName", std::string("KestovaneMobile1"));
    for (std::string_view alerts :
         {AlertEmailDBO::storedClass, AlertCreditCardDBO::storedClass, AlertSsnDBO::storedClass})
        set(25, alerts, "totalLeaks", std::int64_t(0));
    return done;
}

/// HKDF with SHA-512, from the installation's secret; each purpose has a key of its own.
Result<SecretBytes> derivedKey(std::string purpose, std::size_t size) {
    // The purpose is all that separates one key from another of the same size. Changing its text,
    // or the name of the secret, gives a different key from the one that existing files were
    // written with.
    auto secret = platform::store::installationSecret("object-database", 64);
    if (!secret) return fail(secret.error());
    SecretBytes key(size);
    char digest[] = "SHA512";
    // The parameters only point to the digest name, the secret and the purpose, so all three must
    // outlive the derivation. A size of 0 for the digest means that its length is measured up to
    // the terminating zero.
    const OSSL_PARAM parameters[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, digest, 0),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_KEY, secret->data(), secret->size()),
        OSSL_PARAM_construct_octet_string(OSSL_KDF_PARAM_INFO, purpose.data(), purpose.size()),
        OSSL_PARAM_construct_end(),
    };
    const std::unique_ptr<EVP_KDF, decltype(&EVP_KDF_free)> hkdf(EVP_KDF_fetch(nullptr, "HKDF", nullptr), EVP_KDF_free);
    const std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(EVP_KDF_CTX_new(hkdf.get()),
                                                                            EVP_KDF_CTX_free);
    // If the fetch found no HKDF, creating the context from null gives null as well, so this one
    // check covers both.
    if (!context || EVP_KDF_derive(context.get(), key.data(), size, parameters) != 1) return fail("can't derive a key");
    return key;
}

Result<Realm::Configuration> configuration(const std::optional<std::filesystem::path>& file) {
    // Checked before any key is derived, so a missing folder is reported as such and not hidden by
    // a key error.
    if (!file) return fail(error(AppRealmConfigurationError::missingRealmFilePath));
    auto propertyKey = derivedKey("properties", platform::store::Sealer::keySize);
    if (!propertyKey) return fail(propertyKey.error());
    // Each class that migrate() changes is also listed here.
    return Realm::Configuration{
        .file = *file,
        .propertyKey = std::move(*propertyKey),
        .schemaVersion = Constants::realmSchemaVersion,
        .classes = {&objectClass<LocationCluster>(), &objectClass<UnrestrictedServer>(),
                    &objectClass<DedicatedIPToken>(), &objectClass<DBNetworkProfile>(), &objectClass<AlertEmailDBO>(),
                    &objectClass<AlertCreditCardDBO>(), &objectClass<AlertSsnDBO>(), &objectClass<OrvantaIDNumber>(),
                    &objectClass<OrvantaIDProfile>(), &objectClass<OrvantaIDConversationDBO>(),
                    &objectClass<NotificationCenterMessageEntity>(), &objectClass<NotificationCenterEventEntity>(),
                    &objectClass<WebContentBlockerDeviceConfigDBO>(), &objectClass<WebContentBlockerCategoryDBO>()},
        .migrate = migrate,
    };
}

Result<std::shared_ptr<Realm>> open(const Result<Realm::Configuration>& configuration) {
    return configuration ? Realm::open(*configuration) : fail(configuration.error());
}

} // namespace

platform::Error error(AppRealmConfigurationError error) {
    return {appRealmConfigurationErrorDomain, coding::rawValue(error), "There is no folder for the database."};
}

std::optional<AppRealmConfigurationError> appRealmConfigurationError(const platform::Error& error) {
    // Codes are only unique within a domain: the same number from elsewhere must not be taken for
    // one of these errors.
    if (error.domain() != appRealmConfigurationErrorDomain) return std::nullopt;
    return coding::fromRaw<AppRealmConfigurationError>(static_cast<int>(error.code()));
}

Result<Realm::Configuration> AppRealmConfiguration::getConfig() { return configuration(Constants::appRealmUrl()); }

Result<Realm::Configuration> AppRealmConfiguration::getEncryptedConfig(const platform::Uuid& user) {
    auto file = Constants::appRealmDirectory();
    // The name is a hash of the user's identifier, so the same user always gets the same file and
    // the folder doesn't show the identifier itself. Without a folder the path stays empty, and
    // configuration() reports that.
    if (file) *file /= Sha512Util::sha512Hex(user.text()) + ".realm";
    auto result = configuration(file);
    if (!result) return result;
    // The identifier is part of the purpose, which gives every user a different key. The property
    // key, in contrast, is the same for all files of the installation.
    auto key = derivedKey("user " + user.text(), platform::store::SealedFiles::keySize);
    if (!key) return fail(key.error());
    result->key = std::move(*key);
    return result;
}

Result<std::shared_ptr<Realm>> getAppRealm() { return open(AppRealmConfiguration::getConfig()); }
Result<std::shared_ptr<Realm>> getSecureAppRealm(const platform::Uuid& user) {
    return open(AppRealmConfiguration::getEncryptedConfig(user));
}

platform::Queue& AppRealm::notificationQueue() {
    // Never destroyed, so the reference stays valid even while the process is exiting.
    static auto& queue = *new platform::Queue("AppRealm notifications");
    return queue;
}

} // namespace kestovane
