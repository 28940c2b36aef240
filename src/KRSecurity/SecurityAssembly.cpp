/*
 * Registers the keychain services in a container as factories. The two managers that need a
 * `KeychainManager` resolve it from the container instead of making one, so changing that
 * registration changes what both work on.
 */
#include "KRSecurity/SecurityAssembly.h"

#include "KRSecurity/AppKeychainManager.h"
#include "KRSecurity/PrivateKeychain.h"

namespace kestovane {

void SecurityAssembly::assemble(Container& container) {
    container.add<KeychainManager>(Lifetime::container, [](Container&) { return std::make_shared<KeychainManager>(); });
    container.add<AppKeychainManager>(Lifetime::container, [](Container& services) {
        return std::make_shared<AppKeychainManager>(services.resolve<KeychainManager>());
    });
    container.add<CustomLocationKeychainManager>(Lifetime::container, [](Container& services) {
        return std::make_shared<CustomLocationKeychainManager>(services.resolve<KeychainManager>());
    });
    // Registered under the abstract type: resolve `MTLSKeychain`, not `PrivateKeychain`.
    container.add<MTLSKeychain>(
        Lifetime::container, [](Container&) { return std::make_shared<PrivateKeychain>(Constants::mTLSKeychainName); });
}

} // namespace kestovane
