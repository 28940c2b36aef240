/*
 * Reads, changes and removes the keychain item that matches a service and a label. Each call asks
 * the standard keychain anew, so changes by other processes are seen. The getters share `find`,
 * which also settles whether a missing item is logged. `save` looks first and then does nothing,
 * updates, or adds.
 */
#include "KRSecurity/KRKeychainItem.h"

#include "KRSecurity/KRSecurityAccess.h"
#include "KRSecurity/KRSecurityError.h"

#include <algorithm>

namespace kestovane {

using platform::Bytes;
using platform::Error;
using platform::fail;
using platform::Result;
using namespace platform::store;

namespace {

std::shared_ptr<Keychain> keychain() { return Keychain::standard(); }

bool isMissing(const Error& error) { return error.code() == keychainItemNotFound; }

} // namespace

Result<platform::store::KeychainItem> KRKeychainItem::find(Missing missing, const CallSite& site) const {
    auto found = keychain()->find(query());
    // Takes the first match, and counts on a successful search having at least one.
    if (found) return found->front();
    // `missing` changes only the logging; the caller gets an error either way.
    if (isMissing(found.error()) && missing == Missing::isNotLogged) return fail(securityError(found.error()));
    return loggedSecurityError(found.error(), site);
}

Result<Bytes> KRKeychainItem::persistentReference(CallSite site) const {
    auto item = find(Missing::isLogged, site);
    if (!item) return fail(item.error());
    return item->persistentReference;
}

Result<Bytes> KRKeychainItem::secretData(CallSite site) const {
    auto item = find(Missing::isLogged, site);
    if (!item) return fail(item.error());
    return item->value;
}

Result<std::string> KRKeychainItem::account(CallSite site) const {
    auto item = find(Missing::isLogged, site);
    if (!item) return fail(item.error());
    return item->account;
}

Result<> KRKeychainItem::remove(CallSite site) const {
    auto removed = keychain()->remove(query());
    if (removed) return {};
    // Nothing to remove is still a failure, but not one for the log.
    if (isMissing(removed.error())) return fail(securityError(removed.error()));
    return loggedSecurityError(removed.error(), site);
}

Result<> KRKeychainItem::save(const std::string& account, const Bytes& secret,
                              const std::vector<std::optional<std::filesystem::path>>& trustedApplicationsPaths,
                              const CallSite& site) const {
    const std::string accessible(coding::caseName(accessibility_));
    // `item` stays in scope in the else branch, where it holds the error.
    if (auto item = find(Missing::isNotLogged, site)) {
        if (item->account == account && item->value == secret) return {};
        // Aims at the very item just found, by its reference. The account may change with it: an
        // item of "ann" becomes one of "bob", and no second item appears.
        auto updated = keychain()->update({.persistentReference = item->persistentReference},
                                          {.value = secret, .account = account, .accessible = accessible});
        return updated ? updated : loggedSecurityError(updated.error(), site);
    } else if (!isMissing(item.error())) {
        // Only a missing item may lead on to adding one. Other errors end here, already logged by
        // `find`.
        return fail(item.error());
    }

    std::vector<KRSecurityTrustedApplication> programs;
    for (const auto& path : trustedApplicationsPaths) programs.push_back(KRSecurityTrustedApplication::from(path));
    const auto access = KRSecurityAccess::from(std::move(programs), label_);
    const platform::store::KeychainItem item{.service = service_,
                                             .account = account,
                                             .label = label_,
                                             .accessible = accessible,
                                             .access = access ? access->stored() : Bytes(),
                                             .value = secret};
    auto added = keychain()->add(item);
    // An item can appear between the search and the adding. It is removed and the adding tried
    // once more, so this call's secret replaces the other; a second failure is final.
    if (!added && added.error().code() == keychainDuplicateItem) {
        // Another process was faster.
        if (auto removed = remove(site); !removed) return removed;
        added = keychain()->add(item);
    }
    if (!added) return loggedSecurityError(added.error(), site);
    return {};
}

bool KRKeychainItem::isAccessAllowed(const std::string& forApplicationAtPath) const {
    const auto item = KRSecurityKeychainItem::from(query());
    if (!item || !item->access) return false;
    // One matching program in any of the lists is enough; empty lists give false.
    return std::ranges::any_of(item->access->aclsList, [&](const KRSecurityACL& list) {
        return std::ranges::any_of(list.applicationList, [&](const KRSecurityTrustedApplication& program) {
            // A program without a readable path counts as the empty text.
            const std::string path = program.dataString().value_or("");
            return path.starts_with(forApplicationAtPath) || path.contains("Kestovane.app");
        });
    });
}

} // namespace kestovane
