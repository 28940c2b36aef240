/*
 * Holds a pause's length in seconds; at zero, shouldResume() is true.
 */
#pragma once

#include "coding/Record.h"

#include <cstdint>

namespace kestovane {

struct PauseVpnSettings {
    std::uint64_t pauseTimeInSeconds = 0;
    CODING_RECORD(PauseVpnSettings, pauseTimeInSeconds)

    bool shouldResume() const { return pauseTimeInSeconds == 0; }
};

} // namespace kestovane
