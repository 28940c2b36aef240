/*
 * Makes password credentials from given values or from a stored secret, with the same checks for
 * both, since `from` ends in `create`.
 */
#include "KRSecurity/KRKeychainPasswordItem.h"

#include "coding/Text.h"

namespace kestovane {

using Credentials = KRPasswordItemCredentials;
using platform::Result;

namespace {

auto refused(Credentials::Error error) {
    return platform::fail(
        platform::Error::with(error, "KRPasswordItemCredentials." + std::string(coding::caseName(error))));
}

} // namespace

Result<Credentials> Credentials::create(const std::optional<std::string>& account,
                                        const std::optional<std::string>& password) {
    // Comes first, so when both are empty the account is the one reported.
    if (!account || account->empty()) return refused(Error::accountIsEmpty);
    if (!password || password->empty()) return refused(Error::passswordIsEmpty);
    return Credentials{*account, *password};
}

Result<Credentials> Credentials::from(const std::string& account, const platform::Bytes& secret) {
    // A secret that isn't UTF-8 is passed on as absent and so fails with `passswordIsEmpty`.
    return create(account,
                  coding::isUtf8(secret) ? std::optional<std::string>(platform::textOf(secret)) : std::nullopt);
}

} // namespace kestovane
