/*
 * Maps a `KeychainItem`, which describes a kind of secret, to a `KeychainHandle` for its service
 * and access group, and runs the operation on that handle. Handles are made per call, so the
 * manager holds no state. Failed writes and removals without a result go to the diagnostic log,
 * getters reduce a failure to an empty optional, and `contains` and `setData` return the error.
 * Custom locations are a thin layer on top, with one service per location name.
 */
#include "KRSecurity/KeychainManager.h"

#include "BundleUtils/BundleUtils.h"
#include "KRLog/DiagLog.h"
#include "coding/Text.h"

namespace kestovane {

using platform::Bytes;
using platform::fail;
using platform::Result;

namespace {

/// A secret that was not stored, or not wiped, must not look like one that was.
template <class T>
void reportFailure(const char* what, const std::string& service, const Result<T>& result,
                   CallSite site = std::source_location::current()) {
    // The default `site` is evaluated where this helper is called, so the log points at the
    // operation that failed. The message names the service, not the account or the value.
    if (!result)
        DiagLog::shared()->logTunnelEvent("Failed to " + std::string(what) + " keychain item of " + service,
                                          DiagLogFlag::error, result.error(), site);
}

} // namespace

const std::string& AccessGroups::applicationGroup() {
    static const std::string group = BundleUtils::teamIdentifierPrefix() + BundleUtils::applicationGroup();
    return group;
}

// The suffix brings its own dot: the identifier "a.b" and ".tokens" give "a.b.tokens".
Service Service::of(const std::string& suffix) { return {BundleUtils::mainAppBundleIdentifier() + suffix}; }

KeychainHandle KeychainManager::createKeychain(const KeychainItem& item) const {
    // `manualConnectionInfo` clears `isShared`, so its handle has no access group. Changing the
    // flag for a kind also changes the query that looks for items already stored.
    return createKeychain(item.service, item.isShared ? std::optional(AccessGroups::applicationGroup()) : std::nullopt);
}

KeychainHandle KeychainManager::createKeychain(const std::string& service,
                                               const std::optional<std::string>& accessGroup) const {
    return KeychainHandle(service, accessGroup);
}

Result<bool> KeychainManager::contains(const KeychainItem& item) const {
    return createKeychain(item).contains(item.key);
}

void KeychainManager::setString(const std::string& value, const KeychainItem& item) const {
    reportFailure("save", item.service, createKeychain(item).set(item.key, value));
}

Result<> KeychainManager::setData(const Bytes& value, const KeychainItem& item) const {
    auto saved = createKeychain(item).set(item.key, value);
    // The persistent reference that `set` returns is dropped here; `persistentRef` fetches it when
    // needed.
    if (!saved) return fail(saved.error());
    return {};
}

std::optional<std::string> KeychainManager::getString(const KeychainItem& item) const {
    return createKeychain(item).text(item.key);
}

std::optional<Bytes> KeychainManager::getData(const KeychainItem& item) const {
    auto found = createKeychain(item).item(item.key);
    return found ? std::optional(found->value) : std::nullopt;
}

std::optional<Bytes> KeychainManager::persistentRef(const KeychainItem& item) const {
    auto found = createKeychain(item).item(item.key);
    return found ? std::optional(found->persistentReference) : std::nullopt;
}

void KeychainManager::removeValue(const KeychainItem& item) const {
    reportFailure("remove", item.service, createKeychain(item).remove(item.key));
}

std::optional<KeychainManager::AccountValue> KeychainManager::getKeychainItem(const Bytes& persistentReference) const {
    // The reference is the sole criterion: no service, account or group is given, so the search
    // bypasses `createKeychain`.
    auto items = platform::store::Keychain::standard()->find({.persistentReference = persistentReference});
    if (!items || !coding::isUtf8(items->front().value)) return std::nullopt;
    return AccountValue{items->front().account, std::string(platform::textOf(items->front().value))};
}

void KeychainManager::clean(const KeychainHandle& handle) const {
    const auto accounts = handle.accounts();
    // The first failed write ends the loop and removes all of the handle's items. With accounts a,
    // b and c and a failure at b, the blanked a and the untouched c go too.
    for (const std::string& account : accounts)
        if (!handle.set(account, std::string(" "))) return remove(handle);
    // An empty list can also mean that the keychain couldn't be read, so removal is tried then as
    // well, and its failure is logged.
    if (accounts.empty()) remove(handle);
}

void KeychainManager::remove(const KeychainHandle& handle) const {
    reportFailure("remove", handle.service(), handle.removeAll());
}

void CustomLocationKeychainManager::saveCustomLocation(const std::string& name,
                                                       const std::string& configuration) const {
    keychainManager_->setString(configuration, KeychainItem::customLocation(name));
}

void CustomLocationKeychainManager::removeCustomLocation(const std::string& name) const {
    // The location has a service to itself, so removing everything under the handle touches no
    // other location.
    keychainManager_->remove(keychainManager_->createKeychain(KeychainItem::customLocation(name)));
}

std::optional<std::string> CustomLocationKeychainManager::getCustomLocationConfig(const std::string& name) const {
    return keychainManager_->getString(KeychainItem::customLocation(name));
}

} // namespace kestovane
