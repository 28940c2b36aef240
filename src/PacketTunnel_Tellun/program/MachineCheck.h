#pragma once

namespace kestovane {

/// Prints what this machine offers the tunnel. False when something is missing.
bool checkMachine();

} // namespace kestovane
