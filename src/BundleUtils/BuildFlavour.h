#pragma once

#include <atomic>

namespace kestovane {

/// True in the "direct" flavour, which is distributed outside an application store. One flag for all
/// frameworks; the process entry sets it before anything else runs.
inline std::atomic<bool> kDIRECT = true;

} // namespace kestovane
