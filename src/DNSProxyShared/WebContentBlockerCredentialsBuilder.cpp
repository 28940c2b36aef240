/*
 * Follows the reference in the profile's configuration to a keychain item and joins its key and
 * value with a colon; a step that fails is logged and ends in nullopt.
 */
#include "DNSProxyShared/WebContentBlockerCredentialsBuilder.h"

#include "KRLog/DiagLog.h"
#include "KRModels/connection/VpnSettingsKey.h"

namespace kestovane {

std::optional<std::string> WebContentBlockerCredentialsBuilder::getCredentials(
    const std::optional<platform::tunnel::ProviderProtocol>& from) const {
    auto missing = [](const char* what) {
        DiagLog::shared()->logInfo(what);
        return std::nullopt;
    };
    if (!from || !from->providerConfiguration) return missing("WCB providerConfiguration is empty");
    const auto found = from->providerConfiguration->find(VpnSettingsKey::webContentBlockerCredentialsRef);
    // Null if the entry is absent or holds something other than bytes; both are reported as an
    // empty reference.
    const auto* reference = found == from->providerConfiguration->end() ? nullptr : found->second.as<platform::Bytes>();
    if (!reference) return missing("WCB credentials reference is empty");
    const auto item = keychainManager_->getKeychainItem(*reference);
    if (!item) return missing("WCB cannot open credentials from reference");
    // A colon within the key is not escaped.
    return item->key + ":" + item->value;
}

} // namespace kestovane
