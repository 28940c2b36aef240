#pragma once

#include "VantoDI/DI.h"

namespace kestovane {

class TellunTunnelProvider;

/// Every service of the tunnel, with what it needs.
class TellunAssembly final : public Assembly {
public:
    explicit TellunAssembly(std::weak_ptr<TellunTunnelProvider> tunnelProvider)
        : tunnelProvider_(std::move(tunnelProvider)) {}
    void assemble(Container& container) override;

private:
    std::weak_ptr<TellunTunnelProvider> tunnelProvider_;
};

} // namespace kestovane
