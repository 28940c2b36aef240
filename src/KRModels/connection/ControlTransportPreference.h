#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The road to a server's control plane: the one that a profile prefers, or that a connection took. In the order
/// of the engine's numbers 1, 2 and 3.
CODING_ENUM_NAMES(ControlTransportPreference, tcp17000, tcp443, quic)

} // namespace kestovane
