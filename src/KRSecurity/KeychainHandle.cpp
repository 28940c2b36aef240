/*
 * Narrows a keychain to one service, and to an access group if one is given, by building each
 * search and removal from `query`. `contains` and `text` both read through `item` and turn a
 * missing item into an ordinary answer. `contains` and the removals pass other errors on, while
 * `text` and `accounts` reduce them to an empty result.
 */
#include "KRSecurity/KeychainHandle.h"

#include "coding/Text.h"

namespace kestovane {

using platform::Bytes;
using platform::fail;
using platform::Result;
using namespace platform::store;

namespace {

// Keeps removal repeatable: a second removal of the same account ends in success, and an error
// other than "not found" comes back unchanged.
Result<> unlessMissing(const Result<>& removed) {
    return removed || removed.error().is(keychainError(keychainItemNotFound)) ? Result<>() : removed;
}

} // namespace

// Without an account the query covers the whole service, which `accounts` and `removeAll` depend
// on.
KeychainQuery KeychainHandle::query(std::optional<std::string> account) const {
    return {.service = service_, .account = std::move(account), .accessGroup = accessGroup_};
}

std::vector<std::string> KeychainHandle::accounts() const {
    std::vector<std::string> names;
    if (auto items = keychain_->find(query()))
        for (const KeychainItem& item : *items) names.push_back(item.account);
    return names;
}

Result<KeychainItem> KeychainHandle::item(const std::string& account) const {
    auto items = keychain_->find(query(account));
    if (!items) return fail(items.error());
    return items->front();
}

Result<bool> KeychainHandle::contains(const std::string& account) const {
    auto found = item(account);
    if (found) return true;
    if (found.error().is(keychainError(keychainItemNotFound))) return false;
    return fail(found.error());
}

std::optional<std::string> KeychainHandle::text(const std::string& account) const {
    auto found = item(account);
    if (!found || !coding::isUtf8(found->value)) return std::nullopt;
    return std::string(platform::textOf(found->value));
}

Result<Bytes> KeychainHandle::set(const std::string& account, const Bytes& value) const {
    return keychain_->save(service_, accessGroup_, account, value);
}

// Stores the characters without a terminating null: "abc" becomes three bytes.
Result<Bytes> KeychainHandle::set(const std::string& account, const std::string& value) const {
    return set(account, Bytes(value.begin(), value.end()));
}

Result<> KeychainHandle::remove(const std::string& account) const {
    return unlessMissing(keychain_->remove(query(account)));
}

Result<> KeychainHandle::removeAll() const { return unlessMissing(keychain_->remove(query())); }

} // namespace kestovane
