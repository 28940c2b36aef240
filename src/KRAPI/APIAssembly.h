#pragma once

#include "VantoDI/DI.h"

namespace kestovane {

/// Registers the hosts of the API's SDK. They begin with the one that the `APIHostManager` has, if there is one.
class APIAssembly final : public Assembly {
public:
    void assemble(Container& container) override;
};

} // namespace kestovane
