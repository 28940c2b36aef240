#pragma once

#include "VantoDI/DI.h"

namespace kestovane {

/// The services that keep the application's secrets: `KeychainManager`, `AppKeychainManager`,
/// `CustomLocationKeychainManager` and `MTLSKeychain`.
class SecurityAssembly final : public Assembly {
public:
    void assemble(Container&) override;
};

} // namespace kestovane
