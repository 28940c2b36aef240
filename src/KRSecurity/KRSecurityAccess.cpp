/*
 * Converts between lists of programs and the JSON bytes that a keychain item carries in `access`.
 * One path builds an access value from programs, and `stored` turns it into bytes; the other
 * parses those bytes, and the lookup by query pairs them with the item found. A missing list is a
 * success with an empty optional, an unreadable one an error.
 */
#include "KRSecurity/KRSecurityAccess.h"

#include "KRSecurity/KRSecurityError.h"
#include "coding/Json.h"
#include "coding/Text.h"

namespace kestovane {

using platform::Bytes;
using platform::fail;
using platform::Result;

namespace {

Bytes bytesOf(const std::string& text) { return {text.begin(), text.end()}; }

} // namespace

KRSecurityTrustedApplication KRSecurityTrustedApplication::from(const std::optional<std::filesystem::path>& appPath) {
    std::error_code ignored;
    // The error code overload doesn't throw: if the link can't be read, the path is empty and so
    // is the data.
    return {bytesOf(appPath ? appPath->string() : std::filesystem::read_symlink("/proc/self/exe", ignored).string())};
}

std::optional<std::string> KRSecurityTrustedApplication::dataString() const {
    return coding::isUtf8(data) ? std::optional<std::string>(platform::textOf(data)) : std::nullopt;
}

std::optional<KRSecurityAccess> KRSecurityAccess::from(std::vector<KRSecurityTrustedApplication> trustedApplications,
                                                       const std::string& keychainItemDescriptor) {
    if (trustedApplications.empty()) return std::nullopt;
    // Two programs give one ACL that lists both, with "decrypt" as its sole authorization.
    return KRSecurityAccess{{{keychainItemDescriptor, std::move(trustedApplications), {"decrypt"}}}};
}

Result<std::optional<KRSecurityAccess>> KRSecurityAccess::from(const platform::store::KeychainItem& item) {
    if (item.access.empty()) return std::nullopt;
    auto access = coding::fromJson<KRSecurityAccess>(platform::textOf(item.access));
    if (!access) return fail(access.error());
    return *access;
}

Bytes KRSecurityAccess::stored() const { return bytesOf(coding::toJson(*this)); }

Result<KRSecurityKeychainItem> KRSecurityKeychainItem::from(const platform::store::KeychainQuery& baseQuery) {
    auto found = platform::store::Keychain::standard()->find(baseQuery);
    if (!found) return loggedSecurityError(found.error());
    auto access = KRSecurityAccess::from(found->front());
    if (!access) return fail(access.error());
    // The item is moved out only now, after its access bytes have been parsed.
    return KRSecurityKeychainItem{std::move(found->front()), std::move(*access)};
}

} // namespace kestovane
