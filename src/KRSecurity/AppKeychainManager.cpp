/*
 * Keeps the tokens and credentials in keychain stores, one per service, under one access group.
 * Each method that touches a store opens it afresh through `store`, so nothing is cached here and
 * the manager pointer is the only state. Reads go either through `itemIn`, which turns a missing
 * item into an absent value, or through `passwordIn`, which turns it into an error. `textOf` and
 * `referenceOf` then pick the part of the item that the caller wants and hand an earlier error on
 * unchanged.
 */
#include "KRSecurity/AppKeychainManager.h"

#include "KRLog/DiagLog.h"
#include "KRModels/AppFoundation/StringHelpers.h"
#include "coding/Json.h"

namespace kestovane {

using platform::Bytes;
using platform::fail;
using platform::Result;
using enum AppKeychainError;
namespace keychain = platform::store;

namespace {

// Returns the bare failure, which converts to a Result of any type, so functions with different
// results can share it. The text reads like "AppKeychainError.tokensIsBlank".
auto failure(AppKeychainError error) {
    return fail(platform::Error::with(error, "AppKeychainError." + std::string(coding::caseName(error))));
}

/// Absent when there is no such item.
Result<std::optional<keychain::KeychainItem>> itemIn(const KeychainHandle& store, const std::string& account) {
    auto item = store.item(account);
    if (item) return *item;
    // Only this one code counts as absence. Any other failure stays an error, so that callers can
    // tell "nothing stored" from "could not look".
    if (item.error().is(keychain::keychainError(keychain::keychainItemNotFound))) return std::nullopt;
    return fail(item.error());
}

/// The item of a password that can be used.
Result<keychain::KeychainItem> passwordIn(const KeychainHandle& store, const std::string& account) {
    auto item = store.item(account);
    // Whatever made the read fail, the caller sees `passwordStringIsNotFound`; a value that is not
    // UTF-8 counts as not found too. The failed read must be tested first, since it has no value
    // to look at.
    if (!item || !coding::isUtf8(item->value)) return failure(passwordStringIsNotFound);
    // This also guards the callers that only want the reference: they get no reference to a blank
    // password.
    if (isBlank(platform::textOf(item->value))) return failure(passwordRefIsBlank);
    return item;
}
/// Of the user who has signed in last.
Result<keychain::KeychainItem> currentPasswordIn(const KeychainHandle& store) {
    // Relies on `accounts()` listing the newest account last. The test for an empty list has to
    // come before `back()`, which is undefined on an empty one.
    const auto accounts = store.accounts();
    return accounts.empty() ? failure(passwordStringIsNotFound) : passwordIn(store, accounts.back());
}

Result<std::string> textOf(const Result<keychain::KeychainItem>& item) {
    if (!item) return fail(item.error());
    return std::string(platform::textOf(item->value));
}
Result<Bytes> referenceOf(const Result<keychain::KeychainItem>& item) {
    if (!item) return fail(item.error());
    return item->persistentReference;
}

// Reduces the reference that `set` returns to plain success or failure.
Result<> saved(const Result<Bytes>& reference) {
    if (!reference) return fail(reference.error());
    return {};
}

} // namespace

KeychainHandle AppKeychainManager::store(const Service& service) const {
    return keychainManager_->createKeychain(service.name, AccessGroups::applicationGroup());
}

// MARK: tokens

Result<KRAPITokens> AppKeychainManager::getTokens() const {
    auto item = itemIn(store(Service::tokensKey()), KeychainItem::tokensKey().key);
    if (!item) return fail(item.error());
    // `item` has two layers: the Result was tested above, and this tests the optional inside it.
    if (!*item) return failure(tokensItemNotFound);
    // A view into `item`, which therefore has to live until the parsing is done.
    const std::string_view text = platform::textOf((*item)->value);
    if (!coding::isUtf8((*item)->value)) {
        DiagLog::shared()->logInfo("[AppKeychainManager] create json data error");
        return failure(createTokensJsonDataError);
    }
    if (isBlank(text)) {
        DiagLog::shared()->logInfo("[AppKeychainManager] apiTokens is blank");
        return failure(tokensIsBlank);
    }
    return coding::fromJson<KRAPITokens>(text);
}

Result<> AppKeychainManager::saveTokens(const KRAPITokens& tokens) const {
    return saved(store(Service::tokensKey()).set(KeychainItem::tokensKey().key, coding::toJson(tokens)));
}

// After this `getTokens` fails with `tokensIsBlank`, but after `removeTokens` with
// `tokensItemNotFound`.
void AppKeychainManager::cleanTokens() const { keychainManager_->clean(store(Service::tokensKey())); }
Result<> AppKeychainManager::removeTokens() const { return store(Service::tokensKey()).removeAll(); }

Result<std::optional<KRAPITokens>> AppKeychainManager::getOldTokens() const {
    // The old pair is under `tokens()`, the current one under `tokensKey()`; mixing them up would
    // read or replace the wrong pair.
    auto item = itemIn(store(Service::tokens()), KeychainItem::tokens().key);
    if (!item) return fail(item.error());
    // More lenient than `getTokens`: a missing, undecodable or blank item is simply no old pair.
    // The order matters, as each test needs the one before it to have passed.
    if (!*item || !coding::isUtf8((*item)->value) || isBlank(platform::textOf((*item)->value))) return std::nullopt;
    return coding::fromJson<KRAPITokens>(platform::textOf((*item)->value));
}

Result<> AppKeychainManager::saveOldTokens(const KRAPITokens& tokens) const {
    auto done = saved(store(Service::tokens()).set(KeychainItem::tokens().key, coding::toJson(tokens)));
    if (done) DiagLog::shared()->logInfo("🪵 saved old token item to blank");
    return done;
}

// MARK: the VPN's credentials

Result<std::string> AppKeychainManager::getVpnServicePassword() const {
    return textOf(currentPasswordIn(store(Service::vpnCrediantials())));
}

Result<Bytes> AppKeychainManager::getVpnServicePswRef() const {
    return referenceOf(currentPasswordIn(store(Service::vpnCrediantials())));
}

Result<std::optional<Bytes>> AppKeychainManager::getVpnServiceAccountRef() const {
    // One handle serves both the listing and the lookup below.
    const KeychainHandle credentials = store(Service::vpnCrediantials());
    const auto accounts = credentials.accounts();
    if (accounts.empty()) return failure(accountIsNotFound);
    // Tests the account's name, not its secret. Unlike `getVpnServicePswRef`, this method hands
    // out the reference of an item whose password is blank.
    if (isBlank(accounts.back())) return failure(accountRefIsBlank);
    auto item = itemIn(credentials, accounts.back());
    if (!item) return fail(item.error());
    return *item ? std::optional((*item)->persistentReference) : std::nullopt;
}

std::optional<KeychainManager::AccountValue> AppKeychainManager::getVpnServiceAccount() const {
    auto reference = getVpnServiceAccountRef();
    // The first test is for an error, the second for an item that is gone; only then may
    // `**reference` be taken. All failures end in the same log line and an absent result.
    if (reference && *reference)
        if (auto account = keychainManager_->getKeychainItem(**reference)) return account;
    DiagLog::shared()->logInfo("[AppKeychainManager] vpn service item key not exist");
    return std::nullopt;
}

std::optional<std::string> AppKeychainManager::getVpnServiceAccountUsername() const {
    // Only lists the names and reads no item, so it answers even when the password is blank.
    const auto accounts = store(Service::vpnCrediantials()).accounts();
    if (!accounts.empty()) return accounts.back();
    DiagLog::shared()->logInfo("[AppKeychainManager] vpn service item key not exist");
    return std::nullopt;
}

void AppKeychainManager::cleanVpnService() const { keychainManager_->clean(store(Service::vpnCrediantials())); }

// MARK: dedicated IPs

Result<> AppKeychainManager::save(const KRAPIDedicatedIPVPNCredentials& credentials) const {
    // The user name becomes the account, so it is also the key that the two getters below expect.
    return saved(store(Service::dedicatedIpCredentials()).set(credentials.userName, credentials.password));
}

Result<std::string> AppKeychainManager::getDedicatedIpCredentialsPassword(const std::string& account) const {
    return textOf(passwordIn(store(Service::dedicatedIpCredentials()), account));
}

Result<Bytes> AppKeychainManager::getDedicatedIpCredentialsPswRef(const std::string& account) const {
    return referenceOf(passwordIn(store(Service::dedicatedIpCredentials()), account));
}

void AppKeychainManager::cleanDedicatedIpCredentials() const {
    keychainManager_->clean(store(Service::dedicatedIpCredentials()));
}
void AppKeychainManager::removeDedicatedIpVpnCredentials() const {
    keychainManager_->remove(store(Service::dedicatedIpCredentials()));
}

// MARK: the user's credentials

void AppKeychainManager::cleanUserCredentials() const { keychainManager_->clean(store(Service::userCredentials())); }
void AppKeychainManager::removeUserCredentials() const { keychainManager_->remove(store(Service::userCredentials())); }

} // namespace kestovane
