#pragma once

#include "coding/Enum.h"

namespace kestovane {

/// The tabs of the location picker.
CODING_ENUM(KRClusterListFilter, std::string_view, (physical, "physical"), (virtual_, "virtual"),
            (obfuscated, "obfuscated"), (staticIP, "static_ip"), (p2p, "p2p"), (multiHop, "multiHop"),
            (locations, "locations"), (all, "all"), (menuPopUp, "menu_popup"), (spotlight, "spotlight"))

} // namespace kestovane
